/* What the recompiler cannot find out about a game. tour.toml tells it by address, so this follows setjmp.S, where
   addresses change only with the code before them. `nm build/guest/tour.elf` lists them. */

.macro FUNCTION name
  .globl \name
  .type \name,@function
\name:
.endm

.section .text.entry,"ax",@progbits

/* int switch_without_table(int value): computes the address of the case. Gives 10, 20 and 30 for 0 to 2. */
FUNCTION switch_without_table
  mflr 0
  lis 12,1f@ha
  addi 12,12,1f@l
  slwi 11,3,3
  add 12,12,11
  mtctr 12
  bctr
1:
  li 3,10
  blr
  li 3,20
  blr
  li 3,30
  blr
.size switch_without_table,.-switch_without_table

/* int two_entries(void): gives 1, and 2 to whoever calls the second entry, which is 16 bytes behind the first. */
FUNCTION two_entries
  li 3,1
  cmpwi 3,2
  beq 1f
  blr
1:
  li 3,2
  blr
.size two_entries,.-two_entries

/* const char* text_in_code(void): the text follows a call that does not return, and its words are also branches. */
FUNCTION text_in_code
  mflr 0
  cmpwi 1,0
  bne 2f
  bl 3f
1:
  .asciz "HOLD JUMP"
  .p2align 2
2:
  lis 3,1b@ha
  addi 3,3,1b@l
  blr
3:
  b 3b
.size text_in_code,.-text_in_code

/* int count_pages(int size): how many pages a stack frame has. */
FUNCTION count_pages
  mflr 0
  mr 12,3
  li 3,0
  bl probe_stack
  mtlr 0
  blr
.size count_pages,.-count_pages

/* Takes the size in r12, as the console's routine for large stack frames does. */
FUNCTION probe_stack
  addi 3,3,1
  addic. 12,12,-4096
  bne probe_stack
  blr
.size probe_stack,.-probe_stack
