/* u32 guest_call(function, const u64 arguments[12]): calls the function as the console's own compiler would, with a
   whole register or an 8-byte stack slot for each argument. */

  .section .text.guest_call,"ax",@progbits
  .globl guest_call
  .type guest_call,@function
guest_call:
  mflr 12
  stw 12,-8(1)
  stwu 1,-128(1)
  mtctr 3
  mr 11,4
  .irp slot,0,1,2,3
  ld 0,64+8*\slot(11)
  std 0,0x50+8*\slot(1)
  .endr
  .irp register,3,4,5,6,7,8,9,10
  ld \register,8*(\register-3)(11)
  .endr
  bctrl
  addi 1,1,128
  lwz 12,-8(1)
  mtlr 12
  blr
  .size guest_call,.-guest_call
