/* The game's own setjmp and longjmp. Recompiled code never runs them: tour.toml contains their addresses, so the
   host's functions replace them. They are first in the code, which keeps these addresses stable. */

.section .text.entry,"ax",@progbits
.globl setjmp, longjmp
.type setjmp,@function
.type longjmp,@function

setjmp:
  mflr 0
  stw 0,0(3)
  mfcr 0
  stw 0,4(3)
  stw 1,8(3)
  .irp register, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31
    stw \register,(\register - 11) * 4(3)
  .endr
  li 3,0
  blr
.size setjmp,.-setjmp

.p2align 8
longjmp:
  lwz 0,0(3)
  mtlr 0
  lwz 0,4(3)
  mtcr 0
  lwz 1,8(3)
  .irp register, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31
    lwz \register,(\register - 11) * 4(3)
  .endr
  mr 3,4
  cmplwi 3,0
  bnelr
  li 3,1
  blr
.size longjmp,.-longjmp

/* int kept_register(JumpBuffer first, JumpBuffer second, JumpBuffer target): a register holds 1 when the first is set,
   2 when the second is, and 3 when the jump happens. Gives what it holds afterwards. */
.text
.globl kept_register
.type kept_register,@function
kept_register:
  mflr 0
  stw 0,4(1)
  stwu 1,-32(1)
  stw 30,24(1)
  stw 31,28(1)
  stw 4,16(1)
  mr 31,5
  li 30,1
  bl setjmp
  cmplwi 3,0
  bne 1f
  li 30,2
  lwz 3,16(1)
  bl setjmp
  cmplwi 3,0
  bne 1f
  li 30,3
  mr 3,31
  li 4,1
  bl longjmp
1:
  mr 3,30
  lwz 30,24(1)
  lwz 31,28(1)
  addi 1,1,32
  lwz 0,4(1)
  mtlr 0
  blr
.size kept_register,.-kept_register
