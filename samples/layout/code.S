/* Code as the console's own compiler and linker lay it out: without padding, with constants and import thunks between
   the functions, and in several sections. None of these has a frame, so the exception directory lists none of them. */

.macro FUNCTION name
  .globl \name
  .type \name,@function
\name:
.endm
.macro CONSTANT name
  .globl \name
  .type \name,@object
\name:
.endm

.section .text.layout,"ax",@progbits

/* The addresses of add_ten and negate are only in code. The function before each ends in a jump to it, or in a trap. */
FUNCTION add_twenty
  addi 3,3,10
  b add_ten
FUNCTION add_ten
  addi 3,3,10
  blr
FUNCTION find_negate
  lis 3,negate@h
  ori 3,3,negate@l
  blr
FUNCTION halve_even
  andi. 0,3,1
  bne 1f
  srwi 3,3,1
  blr
1:
  trap
FUNCTION negate
  neg 3,3
  blr

CONSTANT words
  .asciz "Hat Ink Jar Key"
CONSTANT numbers
  .float 131072, 786432, 2097152 /* 0x48000000, 0x49400000 and 0x4A000000, which are branches, too */

/* An import's thunk: library 1, ordinal 0x14A. */
FUNCTION RtlUpperChar
  .long 0x0101014A
  .long 0x0201014A
  mtctr 11
  bctr

/* One that the runtime lacks: library 0, ordinal 4000. */
FUNCTION missing_import
  .long 0x01000FA0
  .long 0x02000FA0
  mtctr 11
  bctr

/* A switch without bounds. Its table is followed by one of functions. */
FUNCTION hundreds
  lis 12,1f@ha
  addi 12,12,1f@l
  slwi 0,3,2
  lwzx 0,12,0
  mtctr 0
  bctr
1:
  .long 2f, 3f, 4f
CONSTANT powers
  .long square, cube
2:
  li 3,100
  blr
3:
  li 3,200
  blr
4:
  li 3,300
  blr
FUNCTION square
  mullw 3,3,3
  blr
FUNCTION cube
  mullw 0,3,3
  mullw 3,3,0
  blr

/* Jumps through the table of functions, which guest_main reads as well. */
FUNCTION power
  lis 11,powers@ha
  addi 11,11,powers@l
  slwi 4,4,2
  lwzx 11,11,4
  mtctr 11
  bctr

.section second,"ax",@progbits
FUNCTION in_second_section
  li 3,2
  blr
.section third,"ax",@progbits
FUNCTION in_third_section
  li 3,3
  blr

/* A function that is imported without a thunk: library 1, ordinal 3. */
.section .idata.layout,"aw",@progbits
CONSTANT __imp_DbgPrint
  .long 0x00010003
