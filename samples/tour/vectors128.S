/* The console's vector unit has 128 registers. The assembler does not know them: their numbers are spread over the
   word. */
.macro VX128 opcode, d, a, b
  .long \opcode | (\d & 31) << 21 | (\d >> 5) << 2 | (\a & 31) << 16 | (\a & 32) | (\a & 64) << 4 | (\b & 31) << 11 | \b >> 5
.endm
.macro lvx128 d, a, b
  VX128 0x100000C3, \d, \a, \b
.endm
.macro stvx128 d, a, b
  VX128 0x100001C3, \d, \a, \b
.endm
.macro lvlx128 d, a, b
  VX128 0x10000403, \d, \a, \b
.endm
.macro lvrx128 d, a, b
  VX128 0x10000443, \d, \a, \b
.endm
.macro vor128 d, a, b
  VX128 0x140002D0, \d, \a, \b
.endm
.macro vmsum4fp128 d, a, b
  VX128 0x140001D0, \d, \a, \b
.endm
.macro vrlimi128 d, b, mask, rotation
  VX128 0x18000710 | \rotation << 6, \d, \mask, \b
.endm

.globl transform
.type transform,@function
transform:
  li 9,16
  li 10,32
  li 11,48
  lvlx128 64,0,5
  lvrx128 65,5,9
  vor128 64,64,65
  lvx128 70,0,4
  lvx128 71,4,9
  lvx128 72,4,10
  lvx128 73,4,11
  vmsum4fp128 100,70,64
  vmsum4fp128 101,71,64
  vmsum4fp128 102,72,64
  vmsum4fp128 103,73,64
  vrlimi128 100,101,4,0
  vrlimi128 100,102,2,0
  vrlimi128 100,103,1,0
  stvx128 100,0,3
  blr
.size transform,.-transform
