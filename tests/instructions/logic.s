test_logic:
  #_ REGISTER_IN r3 0xFF00FF00FF00FF00
  #_ REGISTER_IN r4 0xFFFF0000FFFF0000
  and 5, 3, 4
  andc 6, 3, 4
  nand 7, 3, 4
  or 8, 3, 4
  orc 9, 3, 4
  nor 10, 3, 4
  xor 11, 3, 4
  eqv 12, 3, 4
  not 14, 3
  mr 15, 4
  blr
  #_ REGISTER_OUT r5 0xFF000000FF000000
  #_ REGISTER_OUT r6 0x0000FF000000FF00
  #_ REGISTER_OUT r7 0x00FFFFFF00FFFFFF
  #_ REGISTER_OUT r8 0xFFFFFF00FFFFFF00
  #_ REGISTER_OUT r9 0xFF00FFFFFF00FFFF
  #_ REGISTER_OUT r10 0x000000FF000000FF
  #_ REGISTER_OUT r11 0x00FFFF0000FFFF00
  #_ REGISTER_OUT r12 0xFF0000FFFF0000FF
  #_ REGISTER_OUT r14 0x00FF00FF00FF00FF
  #_ REGISTER_OUT r15 0xFFFF0000FFFF0000

test_logic_with_immediates:
  #_ REGISTER_IN r3 0x1122334455667788
  andi. 4, 3, 0x8001
  ori 5, 3, 0x8001
  oris 6, 3, 0x8001
  xori 7, 3, 0xFFFF
  xoris 8, 3, 0xFFFF
  andis. 9, 3, 0xF000
  blr
  #_ REGISTER_OUT r4 0
  #_ REGISTER_OUT r5 0x112233445566F789
  #_ REGISTER_OUT r6 0x11223344D5677788
  #_ REGISTER_OUT r7 0x1122334455668877
  #_ REGISTER_OUT r8 0x11223344AA997788
  #_ REGISTER_OUT r9 0x50000000
  #_ REGISTER_OUT cr 0x40000000

test_count_leading_zeros:
  #_ REGISTER_IN r3 0
  #_ REGISTER_IN r4 0xFFFFFFFF00000001
  cntlzw 5, 3
  cntlzw 6, 4
  cntlzd 7, 3
  cntlzd 8, 4
  blr
  #_ REGISTER_OUT r5 32
  #_ REGISTER_OUT r6 31
  #_ REGISTER_OUT r7 64
  #_ REGISTER_OUT r8 0

test_extend_sign:
  #_ REGISTER_IN r3 0x1122334480808080
  extsb 4, 3
  extsh 5, 3
  extsw. 6, 3
  blr
  #_ REGISTER_OUT r4 0xFFFFFFFFFFFFFF80
  #_ REGISTER_OUT r5 0xFFFFFFFFFFFF8080
  #_ REGISTER_OUT r6 0xFFFFFFFF80808080
  #_ REGISTER_OUT cr 0x80000000

# Every field also takes the summary overflow bit.
test_compare:
  #_ REGISTER_IN r3 0xFFFFFFFF
  #_ REGISTER_IN r4 1
  #_ REGISTER_IN r5 0x80000000
  mtxer 5
  cmpw 0, 3, 4
  cmplw 1, 3, 4
  cmpd 2, 3, 4
  cmpld 3, 3, 4
  cmpwi 4, 3, -1
  cmplwi 5, 3, 0xFFFF
  cmpdi 6, 3, -1
  cmpldi 7, 4, 1
  blr
  #_ REGISTER_OUT cr 0x95553553

test_condition_logic:
  #_ REGISTER_IN cr 0xCA300000
  crand 4, 0, 2
  crandc 5, 0, 2
  crnand 6, 0, 1
  cror 7, 2, 1
  crorc 8, 2, 3
  crnor 9, 2, 3
  crxor 10, 0, 1
  creqv 11, 0, 2
  mcrf 3, 0
  blr
  #_ REGISTER_OUT cr 0xC5CC0000

test_condition_register_moves:
  #_ REGISTER_IN cr 0x12345678
  #_ REGISTER_IN r3 0xFFFFFFFFFEDCBA99
  mfcr 4
  mtcrf 0x81, 3
  mfcr 5
  mfocrf 6, 0x20
  mtcrf 0xFF, 4
  blr
  #_ REGISTER_OUT r4 0x12345678
  #_ REGISTER_OUT r5 0xF2345679
  #_ REGISTER_OUT r6 0x00300000
  #_ REGISTER_OUT cr 0x12345678

test_special_registers:
  #_ REGISTER_IN r3 0xFFFFFFFFE0000000
  #_ REGISTER_IN r4 0x1122334455667788
  mtxer 3
  mfxer 5
  mtctr 4
  mfctr 6
  mflr 7
  mtlr 4
  mflr 8
  mtlr 7
  blr
  #_ REGISTER_OUT r5 0xE0000000
  #_ REGISTER_OUT r6 0x1122334455667788
  #_ REGISTER_OUT r8 0x1122334455667788

# These are crxor, creqv, cror and crnor with repeated operands.
test_condition_bit_aliases:
  #_ REGISTER_IN r3 0x9C000000
  mtcr 3
  crclr 0
  crset 1
  crmove 2, 3
  crnot 4, 5
  mfcr 3
  blr
  #_ REGISTER_OUT r3 0x74000000
