/* The console's vector unit has 128 registers. The assembler does not know them: their numbers are spread over the
   word. */
.macro VX128 opcode, d, a, b
  .long \opcode | (\d & 31) << 21 | (\d >> 5) << 2 | (\a & 31) << 16 | (\a & 32) | (\a & 64) << 4 | \
     (\b & 31) << 11 | \b >> 5
.endm
.macro lvx128 d, a, b
  VX128 0x100000C3, \d, \a, \b
.endm
.macro stvx128 d, a, b
  VX128 0x100001C3, \d, \a, \b
.endm
.macro vxor128 d, a, b
  VX128 0x14000310, \d, \a, \b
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
