test_arithmetic:
  #_ REGISTER_IN f1 6.5
  #_ REGISTER_IN f2 2.0
  #_ REGISTER_IN f3 0.25
  fadd 4, 1, 2
  fsub 5, 1, 2
  fmul 6, 1, 2
  fdiv 7, 1, 2
  fmadd 8, 1, 2, 3
  fmsub 9, 1, 2, 3
  fnmadd 10, 1, 2, 3
  fnmsub 11, 1, 2, 3
  fsqrt 12, 3
  blr
  #_ REGISTER_OUT f4 8.5
  #_ REGISTER_OUT f5 4.5
  #_ REGISTER_OUT f6 13.0
  #_ REGISTER_OUT f7 3.25
  #_ REGISTER_OUT f8 13.25
  #_ REGISTER_OUT f9 12.75
  #_ REGISTER_OUT f10 -13.25
  #_ REGISTER_OUT f11 -12.75
  #_ REGISTER_OUT f12 0.5

# 2^24 + 1 needs one digit more than single precision has.
test_single_precision:
  #_ REGISTER_IN f1 16777216.0
  #_ REGISTER_IN f2 1.0
  #_ REGISTER_IN f3 16777217.0
  fadds 4, 1, 2
  fadd 5, 1, 2
  frsp 6, 3
  fmadds 7, 1, 2, 2
  blr
  #_ REGISTER_OUT f4 16777216.0
  #_ REGISTER_OUT f5 16777217.0
  #_ REGISTER_OUT f6 16777216.0
  #_ REGISTER_OUT f7 16777216.0

# The product is a tie between two floats, so the tiny addend decides. Rounding twice loses it.
test_single_rounding:
  #_ REGISTER_IN f1 0x3FEB357B80000000
  #_ REGISTER_IN f2 1.25
  #_ REGISTER_IN f3 0xBC7C22FBC0000000
  fmadds 4, 1, 2, 3
  fnmsubs 5, 1, 2, 3
  fmuls 6, 1, 2
  blr
  #_ REGISTER_OUT f4 0x3FF1016D20000000
  #_ REGISTER_OUT f5 0xBFF1016D40000000
  #_ REGISTER_OUT f6 0x3FF1016D40000000

# Loads and stores keep the bits of a signalling NaN, here a colour.
test_colour:
  #_ REGISTER_IN r4 0x20100
  #_ MEMORY_IN 20100 FF80FF40
  lfs 1, 0(4)
  b 0f
0:
  stfs 1, 4(4)
  blr
  #_ REGISTER_OUT f1 0xFFF01FE800000000
  #_ MEMORY_OUT 20104 FF80FF40

# On the bits, also of what is not a number.
test_sign:
  #_ REGISTER_IN f1 0x7FF8000000000001
  #_ REGISTER_IN f2 0x8000000000000000
  fneg 3, 1
  fabs 4, 3
  fnabs 5, 1
  fabs 6, 2
  fmr 7, 1
  blr
  #_ REGISTER_OUT f3 0xFFF8000000000001
  #_ REGISTER_OUT f4 0x7FF8000000000001
  #_ REGISTER_OUT f5 0xFFF8000000000001
  #_ REGISTER_OUT f6 0
  #_ REGISTER_OUT f7 0x7FF8000000000001

# A negative zero is not below zero, and what is not a number takes the last operand.
test_select:
  #_ REGISTER_IN f1 0x7FF8000000000000
  #_ REGISTER_IN f2 0x8000000000000000
  #_ REGISTER_IN f3 1.0
  #_ REGISTER_IN f4 2.0
  fsel 5, 1, 3, 4
  fsel 6, 2, 3, 4
  blr
  #_ REGISTER_OUT f5 2.0
  #_ REGISTER_OUT f6 1.0

test_compare_unordered:
  #_ REGISTER_IN f1 0x7FF8000000000000
  #_ REGISTER_IN f2 1.0
  #_ REGISTER_IN f3 -1.0
  fcmpu 0, 1, 2
  fcmpu 1, 2, 3
  fcmpo 2, 3, 2
  fcmpu 7, 2, 2
  blr
  #_ REGISTER_OUT cr 0x14800002

test_convert_to_word:
  #_ REGISTER_IN f1 0x7FF8000000000000
  #_ REGISTER_IN f2 3000000000.0
  #_ REGISTER_IN f3 -3000000000.0
  #_ REGISTER_IN f4 -2.5
  #_ REGISTER_IN r4 0x20100
  #_ MEMORY_IN 20100 00 00 00 00 00 00 00 00 00 00 00 00
  fctiw 5, 1
  stfiwx 5, 0, 4
  addi 4, 4, 4
  fctiwz 6, 3
  stfiwx 6, 0, 4
  addi 4, 4, 4
  fctiw 7, 2
  stfiwx 7, 0, 4
  fctiw 8, 4
  fctiwz 9, 4
  blr
  #_ REGISTER_OUT f8 0xFFFFFFFFFFFFFFFE
  #_ REGISTER_OUT f9 0xFFFFFFFFFFFFFFFE
  #_ MEMORY_OUT 20100 80 00 00 00 80 00 00 00 7F FF FF FF

test_convert_doubleword:
  #_ REGISTER_IN f1 9223372036854775808.0
  #_ REGISTER_IN f2 -9223372036854775808.0
  #_ REGISTER_IN f3 0x7FF8000000000000
  #_ REGISTER_IN f4 0xFFFFFFFFFFFFFFFB
  fctid 5, 1
  fctidz 6, 2
  fctid 7, 3
  fcfid 8, 4
  blr
  #_ REGISTER_OUT f5 0x7FFFFFFFFFFFFFFF
  #_ REGISTER_OUT f6 0x8000000000000000
  #_ REGISTER_OUT f7 0x8000000000000000
  #_ REGISTER_OUT f8 -5.0

# Nearest, toward zero, up, down.
test_rounding_modes:
  #_ REGISTER_IN f1 2.5
  #_ REGISTER_IN f2 -2.5
  #_ REGISTER_IN f10 0
  #_ REGISTER_IN f11 1
  #_ REGISTER_IN f12 2
  #_ REGISTER_IN f13 3
  mtfsf 255, 11
  fctid 3, 1
  fctid 4, 2
  mffs 14
  mtfsf 255, 12
  fctid 5, 1
  fctid 6, 2
  mtfsf 1, 13
  fctid 7, 1
  fctid 8, 2
  mtfsf 255, 10
  fctid 9, 1
  blr
  #_ REGISTER_OUT f3 2
  #_ REGISTER_OUT f4 0xFFFFFFFFFFFFFFFE
  #_ REGISTER_OUT f5 3
  #_ REGISTER_OUT f6 0xFFFFFFFFFFFFFFFE
  #_ REGISTER_OUT f7 2
  #_ REGISTER_OUT f8 0xFFFFFFFFFFFFFFFD
  #_ REGISTER_OUT f9 2
  #_ REGISTER_OUT f14 1

# Each test begins with the default mode, whatever the one before it leaves behind.
test_leaving_a_mode:
  #_ REGISTER_IN f1 3
  #_ REGISTER_IN f2 1.0
  mtfsf 255, 1
  vaddfp 1, 1, 1
  blr
  #_ REGISTER_OUT f2 1.0

test_default_mode:
  #_ REGISTER_IN f1 1.0
  #_ REGISTER_IN f2 10.0
  fdiv 3, 1, 2
  blr
  #_ REGISTER_OUT f3 0.1

test_estimates:
  #_ REGISTER_IN f1 4.0
  fres 2, 1
  frsqrte 3, 1
  blr
  #_ REGISTER_OUT f2 0.25
  #_ REGISTER_OUT f3 0.5

test_load_and_store:
  #_ REGISTER_IN r4 0x20110
  #_ MEMORY_IN 20110 3F 80 00 00 C0 00 00 00 00 00 00 00
  lfs 1, 0(4)
  lfd 2, 4(4)
  lfsu 3, 4(4)
  stfs 3, 8(4)
  stfdu 1, 12(4)
  blr
  #_ REGISTER_OUT r4 0x20120
  #_ REGISTER_OUT f1 1.0
  #_ REGISTER_OUT f2 -2.0
  #_ REGISTER_OUT f3 -2.0
  #_ MEMORY_OUT 2011C C0 00 00 00 3F F0 00 00 00 00 00 00

# The scalar unit keeps numbers that the vector unit takes for zero, also right after it and in a loop.
test_denormals:
  #_ REGISTER_IN f1 0x0000000000000001
  #_ REGISTER_IN v1 [00000001, 00000001, 00000001, 00000001]
  #_ REGISTER_IN v2 [00000000, 00000000, 00000000, 00000000]
  #_ REGISTER_IN r3 2
  mtctr 3
1:
  fadd 2, 1, 1
  vaddfp 3, 1, 1
  fadd 3, 1, 1
  bdnz 1b
  blr
  #_ REGISTER_OUT f2 2
  #_ REGISTER_OUT f3 2
  #_ REGISTER_OUT v3 [00000000, 00000000, 00000000, 00000000]

# Arithmetic makes a signalling NaN a quiet one, rounding included. Moves leave it as it is.
test_signalling_nans:
  #_ REGISTER_IN r4 0x20110
  #_ MEMORY_IN 20110 7FA00001
  lfs 1, 0(4)
  fneg 2, 1
  frsp 3, 1
  fadds 4, 1, 1
  stfs 2, 4(4)
  stfs 3, 8(4)
  stfs 4, 12(4)
  stfd 2, 16(4)
  blr
  #_ MEMORY_OUT 20114 FFA00001 7FE00001 7FE00001 FFF4000020000000
