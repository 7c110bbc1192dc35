# What each of these expects is wrong, so none may pass.

test_number:
  #_ REGISTER_IN r4 1
  addi 3, 4, 2
  blr
  #_ REGISTER_OUT r3 4

test_condition:
  #_ REGISTER_IN r4 1
  cmpwi 7, 4, 1
  blr
  #_ REGISTER_OUT cr 4

test_float:
  #_ REGISTER_IN f1 1.5
  fadd 2, 1, 1
  blr
  #_ REGISTER_OUT f2 3.5

# The code leaves a mode in which the two numbers would be equal.
test_denormal:
  #_ REGISTER_IN f1 1
  vaddfp 1, 1, 1
  blr
  #_ REGISTER_OUT f1 0.0

test_vector:
  #_ REGISTER_IN v1 [1, 2, 3, 4]
  vadduwm 2, 1, 1
  blr
  #_ REGISTER_OUT v2 [2, 4, 6, 9]

test_memory:
  #_ REGISTER_IN r4 0x20000
  #_ MEMORY_IN 20000 01 02 03 04
  stb 4, 1(4)
  blr
  #_ MEMORY_OUT 20000 01 00 03 05
