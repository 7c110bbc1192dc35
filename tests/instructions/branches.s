# Only the low word of the count register is tested.
test_loop:
  #_ REGISTER_IN r3 0xFFFFFFFF00000003
  li 4, 0
  mtctr 3
1:
  addi 4, 4, 1
  bdnz 1b
  mfctr 5
  li 3, 1
  mtctr 3
  bdz 2f
  li 4, 0
2:
  blr
  #_ REGISTER_OUT r4 3
  #_ REGISTER_OUT r5 0xFFFFFFFF00000000

test_conditions:
  #_ REGISTER_IN r3 5
  li 4, 0
  cmpwi 3, 5
  bne 1f
  ori 4, 4, 1
1:
  cmpwi 6, 3, 6
  bge 6, 2f
  ori 4, 4, 2
2:
  blt 6, 3f
  ori 4, 4, 4
3:
  bgt 6, 4f
  ori 4, 4, 8
4:
  ble 4f
  ori 4, 4, 16
4:
  bnslr
  ori 4, 4, 32
  blr
  #_ REGISTER_OUT r4 11

# Leaves the loop at the first zero byte or after eight.
test_count_and_condition:
  #_ REGISTER_IN r6 0x20000
  #_ MEMORY_IN 20000 41 42 43 00 44 45 46 47
  li 4, 8
  mtctr 4
  li 5, -1
1:
  addi 5, 5, 1
  lbzx 7, 6, 5
  cmpwi 7, 0
  bdnzf 2, 1b
  blr
  #_ REGISTER_OUT r5 3

test_call:
  #_ REGISTER_IN r3 6
  #_ REGISTER_IN r1 0x20100
  mflr 0
  stwu 1, -16(1)
  bl test_square
  addi 3, 3, 1
  bl test_square
  addi 1, 1, 16
  mtlr 0
  blr
  #_ REGISTER_OUT r1 0x20100
  #_ REGISTER_OUT r3 1369
  #_ MEMORY_OUT 200F0 00 02 01 00

test_square:
  #_ REGISTER_IN r3 4
  mullw 3, 3, 3
  blr
  #_ REGISTER_OUT r3 16

# Branches that do not link end the function with the other one's result.
test_tail_call:
  #_ REGISTER_IN r3 7
  cmpwi 3, 7
  bne test_square
  addi 3, 3, 1
  b test_square
  #_ REGISTER_OUT r3 64

test_conditional_tail_call:
  #_ REGISTER_IN r3 8
  cmpwi 3, 7
  bne test_square
  li 3, 0
  blr
  #_ REGISTER_OUT r3 64

test_recursion:
  #_ REGISTER_IN r3 10
  #_ REGISTER_IN r4 0
  add 4, 4, 3
  addi 3, 3, -1
  cmpwi 3, 0
  beqlr
  bl test_recursion
  blr
  #_ REGISTER_OUT r4 55
