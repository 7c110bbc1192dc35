test_rotate_word:
  #_ REGISTER_IN r3 0xAAAAAAAA12345678
  #_ REGISTER_IN r4 0xFFFFFFE8
  #_ REGISTER_IN r9 0xFFFFFFFFFFFFFFFF
  rlwinm 5, 3, 8, 16, 23
  rlwnm 6, 3, 4, 16, 23
  rotlwi 7, 3, 4
  rotlw 8, 3, 4
  rlwimi 9, 3, 8, 16, 23
  clrlwi 10, 3, 24
  blr
  #_ REGISTER_OUT r5 0x7800
  #_ REGISTER_OUT r6 0x7800
  #_ REGISTER_OUT r7 0x23456781
  #_ REGISTER_OUT r8 0x34567812
  #_ REGISTER_OUT r9 0xFFFFFFFFFFFF78FF
  #_ REGISTER_OUT r10 0x78

# A mask that wraps around includes the upper word, which holds a copy of the rotated word.
test_rotate_word_under_wrapping_mask:
  #_ REGISTER_IN r3 0x12345678
  #_ REGISTER_IN r5 0
  rlwinm. 4, 3, 8, 28, 3
  rlwimi 5, 3, 8, 28, 3
  blr
  #_ REGISTER_OUT r4 0x3456781230000002
  #_ REGISTER_OUT r5 0x3456781230000002
  #_ REGISTER_OUT cr 0x40000000

test_rotate_doubleword:
  #_ REGISTER_IN r3 0x123456789ABCDEF0
  #_ REGISTER_IN r4 8
  #_ REGISTER_IN r8 0xFFFFFFFFFFFFFFFF
  rldicl 5, 3, 8, 56
  rldicr 6, 3, 8, 7
  rldic 7, 3, 8, 48
  rldimi 8, 3, 8, 48
  rldcl 9, 3, 4, 56
  rldcr 10, 3, 4, 7
  rotldi 11, 3, 4
  clrldi 12, 3, 32
  blr
  #_ REGISTER_OUT r5 0x12
  #_ REGISTER_OUT r6 0x3400000000000000
  #_ REGISTER_OUT r7 0xF000
  #_ REGISTER_OUT r8 0xFFFFFFFFFFFFF0FF
  #_ REGISTER_OUT r9 0x12
  #_ REGISTER_OUT r10 0x3400000000000000
  #_ REGISTER_OUT r11 0x23456789ABCDEF01
  #_ REGISTER_OUT r12 0x9ABCDEF0

test_shift_word:
  #_ REGISTER_IN r3 0xFFFFFFFF80000001
  #_ REGISTER_IN r4 31
  #_ REGISTER_IN r5 32
  slw 6, 3, 4
  srw 7, 3, 4
  slw 8, 3, 5
  srw 9, 3, 5
  blr
  #_ REGISTER_OUT r6 0x80000000
  #_ REGISTER_OUT r7 1
  #_ REGISTER_OUT r8 0
  #_ REGISTER_OUT r9 0

test_shift_doubleword:
  #_ REGISTER_IN r3 0x8000000000000001
  #_ REGISTER_IN r4 63
  #_ REGISTER_IN r5 64
  sld 6, 3, 4
  srd 7, 3, 4
  sld 8, 3, 5
  srd 9, 3, 5
  blr
  #_ REGISTER_OUT r6 0x8000000000000000
  #_ REGISTER_OUT r7 1
  #_ REGISTER_OUT r8 0
  #_ REGISTER_OUT r9 0

# The carry says that a negative number lost a bit, which every count past the width makes it do.
test_shift_right_algebraic_word:
  #_ REGISTER_IN r3 0x80000000
  #_ REGISTER_IN r4 40
  #_ REGISTER_IN r5 0x40000001
  #_ REGISTER_IN r6 4
  sraw 7, 3, 4
  mfxer 8
  sraw 9, 3, 6
  mfxer 10
  sraw 11, 5, 4
  mfxer 12
  srawi 14, 3, 31
  mfxer 15
  srawi 16, 3, 0
  mfxer 17
  blr
  #_ REGISTER_OUT r7 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r8 0x20000000
  #_ REGISTER_OUT r9 0xFFFFFFFFF8000000
  #_ REGISTER_OUT r10 0
  #_ REGISTER_OUT r11 0
  #_ REGISTER_OUT r12 0
  #_ REGISTER_OUT r14 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r15 0
  #_ REGISTER_OUT r16 0xFFFFFFFF80000000
  #_ REGISTER_OUT r17 0

test_shift_right_algebraic_doubleword:
  #_ REGISTER_IN r3 0x8000000000000000
  #_ REGISTER_IN r4 64
  #_ REGISTER_IN r5 0x8000000000000100
  srad 6, 3, 4
  mfxer 7
  sradi 8, 5, 8
  mfxer 9
  sradi 10, 5, 9
  mfxer 11
  blr
  #_ REGISTER_OUT r6 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r7 0x20000000
  #_ REGISTER_OUT r8 0xFF80000000000001
  #_ REGISTER_OUT r9 0
  #_ REGISTER_OUT r10 0xFFC0000000000000
  #_ REGISTER_OUT r11 0x20000000
