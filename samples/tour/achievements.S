/* The title's own data: its name, its icon, and two achievements. Sizes and places count from where the entries' data
   begin. */

.section .resource.51454C01,"",@progbits

#include <title_data.inc>

  .ascii "XDBF"
  .long 0x10000, 6, 6, 0, 0
  ENTRY 1, 0x58414348, achievements /* "XACH" */
  ENTRY 1, 0x58535443, language     /* "XSTC" */
  ENTRY 2, 0x8000, icon
  ENTRY 2, 1, start_icon
  ENTRY 2, 2, end_icon
  ENTRY 3, 1, english
data:

achievements:
  .ascii "XACH"
  .long 1, 2 + 2 * 36
  .short 2
  ACHIEVEMENT 1, 1, 2, 3, 1, 10
  ACHIEVEMENT 2, 4, 5, 6, 2, 25
achievements_end:

language:
  .ascii "XSTC"
  .long 1, 4, 1
language_end:

english:
  .ascii "XSTR"
  .long 1, english_end - english - 12
  .short 7
  STRING 0x8000, "Grand Tour"
  STRING 1, "Under Way"
  STRING 2, "You have seen the first station."
  STRING 3, "See the first station."
  STRING 4, "Round Trip"
  STRING 5, "You have seen \"everything\"."
  STRING 6, "See everything."
english_end:

icon:
  .incbin "icon.png"
icon_end:
start_icon:
  .incbin "start.png"
start_icon_end:
end_icon:
  .incbin "end.png"
end_icon_end:
