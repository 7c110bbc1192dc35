/* void NAME(void (*function)(void), const char* label) calls the function inside a __try. The __finally handler gets
   the establisher frame in r12, and prints the label that it finds there. */
.macro GUARDED name
  .long __C_specific_handler, 4f
.globl \name
.type \name,@function
\name:
  mflr 12
  stw 12,-8(1)
  stw 31,-12(1)
  addi 31,1,-112
  stwu 1,-112(1)
1:
  stw 4,80(31)
  mtctr 3
2:
  bctrl
3:
  addi 1,31,112
  lwz 31,-12(1)
  lwz 12,-8(1)
  mtlr 12
  blr
.size \name,.-\name

.pushsection .rodata.scopes,"a",@progbits
.p2align 2
4:
  .long 1
  .long 2b, 3b, say_label, 0
.popsection
.pushsection .guarded,"",@progbits
  .long \name, (1b - \name) / 4
.popsection
.endm

/* First in the image, because wild.toml names the first function by its address. */
.section .text.entry,"ax",@progbits
GUARDED inner_guard
GUARDED outer_guard

.type say_label,@function
say_label:
  lwz 3,80-112(12)
  b OutputDebugStringA
.size say_label,.-say_label
