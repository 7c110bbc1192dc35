/* int guarded_call(int (*function)(int), int value): leave() runs when the function returns, and when an exception
   ends it. What guards a function stands in front of it. */

.text
  .long __C_specific_handler, 6f
.globl guarded_call
.type guarded_call,@function
guarded_call:
  mflr 12
  stw 12,-8(1)
  stw 31,-12(1)
  addi 31,1,-112
  stwu 1,-112(1)
5:
  mtctr 3
  mr 3,4
1:
  bctrl
2:
  stw 3,80(31)
  bl leave
  lwz 3,80(31)
3:
  addi 1,31,112
  lwz 31,-12(1)
  lwz 12,-8(1)
  mtlr 12
  blr
4: /* Where the console goes on when accept() takes the exception. */
  li 3,-1
  b 3b
.size guarded_call,.-guarded_call

.section .rodata.scopes,"a",@progbits
.p2align 2
6:
  .long 2
  .long 1b, 2b, leave, 0
  .long 1b, 3b, accept, 4b

.section .guarded,"",@progbits
  .long guarded_call, (5b - guarded_call) / 4
