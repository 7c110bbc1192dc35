# Carries are those of the low word; results have all 64 bits.

test_add_and_subtract:
  #_ REGISTER_IN r4 0xFFFFFFFF
  #_ REGISTER_IN r5 1
  add 3, 4, 5
  subf 6, 4, 5
  neg 7, 5
  addi 8, 4, -1
  addis 9, 5, -1
  li 10, -2
  lis 11, -32768
  blr
  #_ REGISTER_OUT r3 0x100000000
  #_ REGISTER_OUT r6 0xFFFFFFFF00000002
  #_ REGISTER_OUT r7 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r8 0xFFFFFFFE
  #_ REGISTER_OUT r9 0xFFFFFFFFFFFF0001
  #_ REGISTER_OUT r10 0xFFFFFFFFFFFFFFFE
  #_ REGISTER_OUT r11 0xFFFFFFFF80000000

# The sum of two numbers of three words each, the destination also a source.
test_carry_chain_of_additions:
  #_ REGISTER_IN r3 0xFFFFFFFF
  #_ REGISTER_IN r4 0xFFFFFFFF
  #_ REGISTER_IN r5 7
  #_ REGISTER_IN r6 1
  #_ REGISTER_IN r7 0
  addc 3, 3, 6
  adde 4, 4, 7
  addze 5, 5
  mfxer 8
  blr
  #_ REGISTER_OUT r3 0x100000000
  #_ REGISTER_OUT r4 0x100000000
  #_ REGISTER_OUT r5 8
  #_ REGISTER_OUT r8 0

test_carry_chain_of_subtractions:
  #_ REGISTER_IN r3 0
  #_ REGISTER_IN r4 0
  #_ REGISTER_IN r5 7
  #_ REGISTER_IN r6 1
  #_ REGISTER_IN r7 0
  subfc 3, 6, 3
  subfe 4, 7, 4
  addme 5, 5
  mfxer 8
  blr
  #_ REGISTER_OUT r3 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r4 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r5 6
  #_ REGISTER_OUT r8 0x20000000

test_carry_of_immediates:
  #_ REGISTER_IN r3 5
  #_ REGISTER_IN r4 0
  addic 5, 3, 0
  mfxer 6
  addic 7, 3, -1
  mfxer 8
  addic. 9, 4, -1
  mfxer 10
  subfic 11, 3, -1
  mfxer 12
  subfic 14, 3, 4
  mfxer 15
  blr
  #_ REGISTER_OUT r5 5
  #_ REGISTER_OUT r6 0
  #_ REGISTER_OUT r7 4
  #_ REGISTER_OUT r8 0x20000000
  #_ REGISTER_OUT r9 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r10 0
  #_ REGISTER_OUT r11 0xFFFFFFFFFFFFFFFA
  #_ REGISTER_OUT r12 0x20000000
  #_ REGISTER_OUT r14 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r15 0
  #_ REGISTER_OUT cr 0x80000000

test_subtract_with_carry_from_constants:
  #_ REGISTER_IN r3 0
  #_ REGISTER_IN r4 0x20000000
  mtxer 4
  subfze 5, 3
  mfxer 6
  mtxer 4
  subfme 7, 3
  mfxer 8
  blr
  #_ REGISTER_OUT r5 0
  #_ REGISTER_OUT r6 0x20000000
  #_ REGISTER_OUT r7 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r8 0x20000000

test_multiply:
  #_ REGISTER_IN r3 0x80000000
  #_ REGISTER_IN r4 2
  #_ REGISTER_IN r5 0x8000000000000000
  mullw 6, 3, 4
  mulhw 7, 3, 4
  mulhwu 8, 3, 4
  mulli 9, 4, -3
  mulhd 10, 5, 4
  mulhdu 11, 5, 4
  mulld 12, 5, 4
  blr
  #_ REGISTER_OUT r6 0xFFFFFFFF00000000
  #_ REGISTER_OUT r7 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r8 1
  #_ REGISTER_OUT r9 0xFFFFFFFFFFFFFFFA
  #_ REGISTER_OUT r10 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_OUT r11 1
  #_ REGISTER_OUT r12 0

# Record forms look at the low word, also after a doubleword instruction.
test_record_form_of_doubleword:
  #_ REGISTER_IN r4 0x10000
  mulld. 3, 4, 4
  blr
  #_ REGISTER_OUT r3 0x100000000
  #_ REGISTER_OUT cr 0x20000000

test_divide:
  #_ REGISTER_IN r3 0xFFFFFFF9
  #_ REGISTER_IN r4 2
  #_ REGISTER_IN r5 0xFFFFFFFFFFFFFFF9
  divw 6, 3, 4
  divwu 7, 3, 4
  divd 8, 5, 4
  divdu 9, 5, 4
  blr
  #_ REGISTER_OUT r6 0xFFFFFFFD
  #_ REGISTER_OUT r7 0x7FFFFFFC
  #_ REGISTER_OUT r8 0xFFFFFFFFFFFFFFFD
  #_ REGISTER_OUT r9 0x7FFFFFFFFFFFFFFC

# The guest leaves these quotients open; here they are 0, and the program goes on.
test_divide_without_quotient:
  #_ REGISTER_IN r3 0x80000000
  #_ REGISTER_IN r4 0
  #_ REGISTER_IN r5 0xFFFFFFFFFFFFFFFF
  #_ REGISTER_IN r6 0x8000000000000000
  #_ REGISTER_IN r7 1
  #_ REGISTER_IN r8 1
  #_ REGISTER_IN r9 1
  #_ REGISTER_IN r10 1
  divw 7, 3, 4
  divw 8, 3, 5
  divd 9, 6, 4
  divd 10, 6, 5
  blr
  #_ REGISTER_OUT r7 0
  #_ REGISTER_OUT r8 0
  #_ REGISTER_OUT r9 0
  #_ REGISTER_OUT r10 0
