test_load:
  #_ REGISTER_IN r4 0x20000
  #_ REGISTER_IN r5 8
  #_ MEMORY_IN 20000 81 82 83 84 85 86 87 88 91 92 93 94 95 96 97 98
  lbz 6, 1(4)
  lhz 7, 2(4)
  lwz 8, 4(4)
  ld 9, 8(4)
  lha 10, 2(4)
  lwa 11, 4(4)
  lwzx 12, 4, 5
  lhax 14, 4, 5
  lhbrx 15, 4, 5
  lwbrx 16, 4, 5
  lwax 17, 4, 5
  blr
  #_ REGISTER_OUT r6 0x82
  #_ REGISTER_OUT r7 0x8384
  #_ REGISTER_OUT r8 0x85868788
  #_ REGISTER_OUT r9 0x9192939495969798
  #_ REGISTER_OUT r10 0xFFFFFFFFFFFF8384
  #_ REGISTER_OUT r11 0xFFFFFFFF85868788
  #_ REGISTER_OUT r12 0x91929394
  #_ REGISTER_OUT r14 0xFFFFFFFFFFFF9192
  #_ REGISTER_OUT r15 0x9291
  #_ REGISTER_OUT r16 0x94939291
  #_ REGISTER_OUT r17 0xFFFFFFFF91929394

# Register 0 as a base means the value 0.
test_base_register_0:
  #_ REGISTER_IN r0 0x1000
  #_ REGISTER_IN r4 0x20010
  #_ REGISTER_IN r5 0xA5
  #_ MEMORY_IN 20010 12 34 56 78
  lwzx 3, 0, 4
  stbx 5, 0, 4
  addi 6, 0, 1
  blr
  #_ REGISTER_OUT r3 0x12345678
  #_ REGISTER_OUT r6 1
  #_ MEMORY_OUT 20010 A5 34 56 78

test_load_with_update:
  #_ REGISTER_IN r4 0x20020
  #_ REGISTER_IN r5 4
  #_ REGISTER_IN r8 0x20020
  #_ MEMORY_IN 20020 00 00 FF FE 11 22 33 44
  lhau 3, 2(4)
  lwzux 6, 8, 5
  lbzu 7, -4(8)
  blr
  #_ REGISTER_OUT r3 0xFFFFFFFFFFFFFFFE
  #_ REGISTER_OUT r4 0x20022
  #_ REGISTER_OUT r6 0x11223344
  #_ REGISTER_OUT r7 0
  #_ REGISTER_OUT r8 0x20020

test_store:
  #_ REGISTER_IN r3 0x1122334455667788
  #_ REGISTER_IN r4 0x20030
  #_ REGISTER_IN r5 0x18
  #_ MEMORY_IN 20030 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00
  stb 3, 0(4)
  sth 3, 2(4)
  stw 3, 4(4)
  std 3, 8(4)
  sthbrx 3, 4, 5
  addi 5, 5, 4
  stwbrx 3, 4, 5
  blr
  #_ MEMORY_OUT 20030 88 00 77 88 55 66 77 88 11 22 33 44 55 66 77 88
  #_ MEMORY_OUT 20048 88 77
  #_ MEMORY_OUT 2004C 88 77 66 55

# The old value of the base is stored.
test_store_with_update:
  #_ REGISTER_IN r1 0x20070
  #_ REGISTER_IN r4 0x20050
  #_ REGISTER_IN r5 4
  stwu 1, -16(1)
  stwux 4, 4, 5
  blr
  #_ REGISTER_OUT r1 0x20060
  #_ REGISTER_OUT r4 0x20054
  #_ MEMORY_OUT 20060 00 02 00 70
  #_ MEMORY_OUT 20054 00 02 00 50

test_store_multiple:
  #_ REGISTER_IN r4 0x20080
  #_ REGISTER_IN r29 0x29
  #_ REGISTER_IN r30 0x30
  #_ REGISTER_IN r31 0x31
  stmw 29, 4(4)
  blr
  #_ MEMORY_OUT 20084 00 00 00 29 00 00 00 30 00 00 00 31

# The conditional store succeeds only while memory is as the load saw it.
test_reservation:
  #_ REGISTER_IN r4 0x20090
  #_ REGISTER_IN r5 0x55
  #_ REGISTER_IN r6 0x66
  #_ MEMORY_IN 20090 00 00 00 01
  lwarx 3, 0, 4
  stwcx. 5, 0, 4
  mfcr 7
  lwarx 8, 0, 4
  stw 6, 0(4)
  stwcx. 5, 0, 4
  blr
  #_ REGISTER_OUT r3 1
  #_ REGISTER_OUT r7 0x20000000
  #_ REGISTER_OUT r8 0x55
  #_ REGISTER_OUT cr 0
  #_ MEMORY_OUT 20090 00 00 00 66

test_doubleword_reservation:
  #_ REGISTER_IN r4 0x20098
  #_ REGISTER_IN r5 0x1122334455667788
  #_ MEMORY_IN 20098 00 00 00 00 00 00 00 01
  ldarx 3, 0, 4
  stdcx. 5, 0, 4
  blr
  #_ REGISTER_OUT r3 1
  #_ REGISTER_OUT cr 0x20000000
  #_ MEMORY_OUT 20098 11 22 33 44 55 66 77 88

# Clears the 32-byte cache block that contains the address.
test_clear_cache_block:
  #_ REGISTER_IN r4 0x200C5
  #_ MEMORY_IN 200BF 01 02
  #_ MEMORY_IN 200DF 03 04
  dcbz 0, 4
  blr
  #_ MEMORY_OUT 200BF 01 00
  #_ MEMORY_OUT 200DF 00 04

# Before an eieio, an access may be one to a device.
test_ordered_access:
  #_ REGISTER_IN r4 0x20100
  #_ MEMORY_IN 20100 12 34 56 78
  lwz 3, 0(4)
  eieio
  stw 3, 4(4)
  eieio
  blr
  #_ REGISTER_OUT r3 0x12345678
  #_ MEMORY_OUT 20104 12 34 56 78
