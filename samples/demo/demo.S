/* One of everything that the recompiler's analysis has to find in a program. It runs as well, and ends with 42. */

.altmacro

/* The exception directory lists the functions that LISTED ends. All others are found in some other way. */
.macro FUNCTION name
  .type \name,@function
\name:
.endm
.macro LISTED name, prolog_length=0, has_handler=0
  .size \name, . - \name
  .pushsection .pdata,"a",@progbits
  .long \name, \has_handler << 31 | 1 << 30 | (9f - \name) / 4 << 8 | \prolog_length
  .popsection
9:
.endm

/* The compiler's routines that save or restore the registers from a certain one to r31. */
.macro HELPER_ENTRY name, register
  FUNCTION \name\()\register
.endm
.macro HELPER name, first_word
  .set register, 14
  .set word, \first_word
  .rept 18
    HELPER_ENTRY \name, %register
    .long word
    .set register, register + 1
    .set word, word + 0x00200008
  .endr
.endm

.text

HELPER __savegprlr_, 0xF9C1FF68 /* std r14,-152(r1) */
  stw 12,-8(1)
  blr
HELPER __restgprlr_, 0xE9C1FF68 /* ld r14,-152(r1) */
  lwz 12,-8(1)
  mtlr 12
  blr

.globl guest_main
FUNCTION guest_main
  mflr 12
  bl __savegprlr_30
  stwu 1,-112(1)
  li 30,0
  li 31,0
1:
  mr 3,30
  bl jump_by_address
  add 31,31,3
  mr 3,30
  bl jump_by_scaled_byte
  add 31,31,3
  mr 3,30
  bl jump_by_byte
  add 31,31,3
  mr 3,30
  bl jump_by_halfword
  add 31,31,3
  addi 30,30,1
  cmpwi 30,5
  blt 1b
  bl guarded
  add 31,31,3
  lis 3,objects@ha
  addi 3,3,objects@l
  bl call_virtual
  add 31,31,3
  lis 3,(objects + 4)@ha
  addi 3,3,(objects + 4)@l
  bl call_virtual
  add 31,31,3
  lis 11,callback_pointer@ha
  lwz 11,callback_pointer@l(11)
  mtctr 11
  bctrl
  add 3,31,3
  addi 1,1,112
  b __restgprlr_30
LISTED guest_main, 3

/* Jump tables. Each function gives 1, 2, 4 and 1 for 0 to 3, and 0 for everything else. */
.macro LOAD_ADDRESS register, label
  lis \register,\label@ha
  addi \register,\register,\label@l
.endm
.macro CASES
1:
  li 3,1
  blr
2:
  li 3,2
  blr
3:
  li 3,4
  blr
4:
  b zero
.endm

FUNCTION jump_by_address
  cmplwi 6,3,3
  bgt 6,4f
  LOAD_ADDRESS 12, 5f
  slwi 0,3,2
  lwzx 0,12,0
  mtctr 0
  bctr
  CASES
  .section .rodata,"a",@progbits
5:
  .long 1b, 2b, 3b, 1b
  .text
LISTED jump_by_address

FUNCTION jump_by_scaled_byte
  cmplwi 6,3,3
  bgt 6,4f
  LOAD_ADDRESS 12, 5f
  lbzx 0,12,3
  slwi 0,0,2
  LOAD_ADDRESS 12, 1f
  add 12,12,0
  mtctr 12
  bctr
  CASES
  .section .rodata
5:
  .byte 0, (2b - 1b) / 4, (3b - 1b) / 4, 0
  .text
LISTED jump_by_scaled_byte

FUNCTION jump_by_byte
  cmplwi 6,3,3
  bgt 6,4f
  LOAD_ADDRESS 12, 5f
  lbzx 0,12,3
  LOAD_ADDRESS 12, 1f
  add 12,12,0
  mtctr 12
  bctr
  CASES
  .section .rodata
5:
  .byte 0, 2b - 1b, 3b - 1b, 0
  .text
LISTED jump_by_byte

FUNCTION jump_by_halfword
  cmplwi 6,3,3
  bgt 6,4f
  LOAD_ADDRESS 12, 5f
  slwi 0,3,1
  lhzx 0,12,0
  LOAD_ADDRESS 12, 1f
  add 12,12,0
  mtctr 12
  bctr
  CASES
  .section .rodata
5:
  .short 0, 2b - 1b, 3b - 1b, 0
  .text
LISTED jump_by_halfword

/* Nothing calls it: it is only jumped to. */
FUNCTION zero
  li 3,0
  blr

/* Guards two calls, the first by a filter and the second by a handler that always runs. What follows an exception that
   the filter takes stands behind the function's end, where no branch leads. */
  .long 0 /* Padding, as between all functions of a real program. */
  .long __C_specific_handler, 5f
FUNCTION guarded
  mflr 12
  stw 12,-8(1)
  .long 0xFBE1FFF0 /* std r31,-16(r1) */
  addi 31,1,-112
  stwu 1,-112(1)
1:
  LOAD_ADDRESS 3, 6f
  bl OutputDebugStringA
2:
  bl one
3:
  addi 1,31,112
  lwz 12,-8(1)
  mtlr 12
  .long 0xEBE1FFF0 /* ld r31,-16(r1) */
  blr
4:
  bl recover
  b 3b
  .section .rodata
5:
  .long 2
  .long 1b, 2b, filter, 4b
  .long 2b, 3b, finally, 0
6:
  .asciz "a guarded call"
  .p2align 2
  .text
LISTED guarded, 5, 1

FUNCTION filter
  li 3,1
  blr
FUNCTION finally
  blr
FUNCTION recover
  b XamLoaderTerminateTitle
FUNCTION one
  li 3,1
  blr

/* Virtual functions, with the type information that the compiler puts in front of their tables. */
FUNCTION call_virtual
  lwz 11,0(3)
  lwz 11,4(11)
  mtctr 11
  bctr
LISTED call_virtual

.macro CLASS name, decorated_name, second_function
  .data
  .p2align 2
\name\()_type:
  .long 0, 0
  .asciz "\decorated_name"
  .section .rodata
  .p2align 2
\name\()_locator:
  .long 0, 0, 0, \name\()_type, 0
  .long \name\()_locator
\name\()_functions:
  .long destroy, \second_function
  .text
.endm
CLASS shape, ".?AVShape@@", shape_corners
CLASS square, ".?AUSquare@shapes@@", square_corners

FUNCTION destroy
  blr
FUNCTION shape_corners
  li 3,0
  blr
FUNCTION square_corners
  li 3,4
  blr

/* Only a variable leads to it, so it is what is left when everything else is found. */
FUNCTION callback
  li 3,5
  blr

.data
.p2align 2
objects:
  .long shape_functions, square_functions
callback_pointer:
  .long callback
