# Loops that do nothing but wait for another thread to change the words at r3. The function sets the
# word at offset 16 once it has read them.

test_wait_with_reservation:
  #_ REGISTER_IN r3 0x20000
  #_ MEMORY_IN 20000 00000001
  lwarx 4, 0, 3
  li 5, 1
  stw 5, 16(3)
0:
  lwarx 4, 0, 3
  cmpwi 4, 0
  beq 0b
  isync
  blr
  #_ REGISTER_OUT r4 1

  .balign 64
test_wait_with_vector:
  #_ REGISTER_IN r3 0x20000
  #_ MEMORY_IN 20000 00000001
  vspltisw 3, 0
  lvx 2, 0, 3
  li 5, 1
  stw 5, 16(3)
0:
  lvx 2, 0, 3
  vcmpequw. 4, 2, 3
  blt 6, 0b
  blr
  #_ REGISTER_OUT v3 [0, 0, 0, 0]
