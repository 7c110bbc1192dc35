/* The title's name, its icon and its one achievement. */

#include <title_data.inc>

.section .resource.51454C02,"",@progbits
  .ascii "XDBF"
  .long 0x10000, 5, 5, 0, 0
  ENTRY 1, 0x58414348, achievements /* "XACH" */
  ENTRY 1, 0x58535443, language     /* "XSTC" */
  ENTRY 2, 0x8000, icon
  ENTRY 2, 1, icon
  ENTRY 3, 1, english
data:

achievements:
  .ascii "XACH"
  .long 1, 2 + 36
  .short 1
  ACHIEVEMENT 1, 1, 2, 3, 1, 10
achievements_end:

language:
  .ascii "XSTC"
  .long 1, 4, 1
language_end:

english:
  .ascii "XSTR"
  .long 1, english_end - english - 12
  .short 4
  STRING 0x8000, "Bricks"
  STRING 1, "First Brick"
  STRING 2, "You broke a brick."
  STRING 3, "Break a brick."
english_end:

icon:
  .incbin "icon.png"
icon_end:
