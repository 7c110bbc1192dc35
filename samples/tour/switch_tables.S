/* The four ways in which the console's compiler jumps through a table: it holds addresses, or distances from the first
   case in bytes or halfwords, the bytes also scaled. */

.macro LOAD_ADDRESS register, label
  lis \register,\label@ha
  addi \register,\register,\label@l
.endm

.macro TABLE directive, entries:vararg
  .pushsection .rodata.tables,"a",@progbits
  .p2align 2
9:
  \directive \entries
  .popsection
  LOAD_ADDRESS 12, 9b
.endm

.macro ADDRESSES
  TABLE .long, 1f, 2f, 3f, 2f, 1f
  slwi 0,3,2
  lwzx 0,12,0
  mtctr 0
.endm
.macro SCALED_BYTES
  TABLE .byte, 0, (2f - 1f) / 4, (3f - 1f) / 4, (2f - 1f) / 4, 0
  lbzx 0,12,3
  slwi 0,0,2
  ADD_BASE
.endm
.macro BYTES
  TABLE .byte, 0, 2f - 1f, 3f - 1f, 2f - 1f, 0
  lbzx 0,12,3
  ADD_BASE
.endm
.macro HALFWORDS
  TABLE .short, 0, 2f - 1f, 3f - 1f, 2f - 1f, 0
  slwi 0,3,1
  lhzx 0,12,0
  ADD_BASE
.endm
.macro ADD_BASE
  LOAD_ADDRESS 12, 1f
  add 12,12,0
  mtctr 12
.endm

/* Gives 1, 2, 3, 2 and 1 for 0 to 4, and 0 for everything else. */
.macro SWITCH name, find_case
  .globl \name
  .type \name,@function
\name:
  cmplwi 6,3,4
  bgt 6,4f
  \find_case
  bctr
1:
  li 3,1
  blr
2:
  li 3,2
  blr
3:
  li 3,3
  blr
4:
  li 3,0
  blr
  .size \name,.-\name
.endm

.text
SWITCH switch_by_address, ADDRESSES
SWITCH switch_by_scaled_byte, SCALED_BYTES
SWITCH switch_by_byte, BYTES
SWITCH switch_by_halfword, HALFWORDS

/* Three that mislead an analysis. Here the index register is overwritten before the jump. */
.macro INDEX_OVERWRITTEN
  ADDRESSES
  extsw 3,12
.endm
/* The table's register is also set on a path that never reaches the jump. */
.macro DEAD_END
  TABLE .long, 1f, 2f, 3f, 2f, 1f
  cmpw 3,3
  beq 5f
  TABLE .long, 3f, 3f, 1f, 1f, 3f
  blr
5:
  slwi 0,3,2
  lwzx 0,12,0
  mtctr 0
.endm
SWITCH switch_without_index, INDEX_OVERWRITTEN
SWITCH switch_past_dead_end, DEAD_END

/* int call_handler(int index): a tail call through an array that the program changes. */
.globl call_handler
.type call_handler,@function
call_handler:
  LOAD_ADDRESS 11, switch_handlers
  slwi 10,3,2
  lwzx 11,10,11
  mtctr 11
  bctr
.size call_handler,.-call_handler
