# Changes of the floating-point mode. With guest registers in local variables, the compiler must not
# move operations across them.

# One tenth, rounded to nearest and then toward zero.
test_rounding_mode:
  #_ REGISTER_IN r3 0x20000
  #_ MEMORY_IN 20000 3FF0000000000000 4024000000000000 0000000000000001
  lfd 14, 0(3)
  lfd 15, 8(3)
  lfd 16, 16(3)
  fdiv 17, 14, 15
  mtfsf 255, 16
  fdiv 18, 14, 15
  stfd 17, 24(3)
  stfd 18, 32(3)
  blr
  #_ MEMORY_OUT 20018 3FB999999999999A 3FB9999999999999

# A denormal number is greater than zero, unless it is flushed as vector operations do.
test_flush_mode:
  #_ REGISTER_IN r3 0x20000
  #_ MEMORY_IN 20000 0000000000000001 0000000000000000
  lfd 14, 0(3)
  lfd 15, 8(3)
  li 4, 1
  fcmpu 2, 14, 15
  vaddfp 14, 14, 14
  bgt 2, 0f
  li 4, 2
0:
  stw 4, 16(3)
  blr
  #_ MEMORY_OUT 20010 00000001

# The callee leaves the other mode.
test_compare_before_call:
  #_ REGISTER_IN r3 0x20000
  #_ MEMORY_IN 20000 0000000000000001 0000000000000000
  mflr 12
  lfd 14, 0(3)
  lfd 15, 8(3)
  li 4, 1
  fcmpu 2, 14, 15
  bl test_flush_mode_left_on
  bgt 2, 0f
  li 4, 2
0:
  stw 4, 16(3)
  mtlr 12
  blr
  #_ MEMORY_OUT 20010 00000001

test_flush_mode_left_on:
  vaddfp 1, 1, 1
  blr
