/* The title's name and its two achievements. */

#include <title_data.inc>

.section .resource.51454C11,"",@progbits
  .ascii "XDBF"
  .long 0x10000, 2, 2, 0, 0
  ENTRY 1, 0x58414348, achievements /* "XACH" */
  ENTRY 3, 1, english
data:

achievements:
  .ascii "XACH"
  .long 1, 2 + 2 * 36
  .short 2
  ACHIEVEMENT 1, 1, 2, 2, 0, 10
  ACHIEVEMENT 2, 3, 4, 4, 0, 20
achievements_end:

english:
  .ascii "XSTR"
  .long 1, english_end - english - 12
  .short 5
  STRING 0x8000, "Saves"
  STRING 1, "Newcomer"
  STRING 2, "Run once."
  STRING 3, "Regular"
  STRING 4, "Run twice."
english_end:
