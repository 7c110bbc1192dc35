/* hop(COUNT): two functions that jump to each other, and return to the caller only at the end. */

.macro FUNCTION name
  .globl \name
  .type \name,@function
\name:
  mflr 0  # As in a function with a frame, which the console's linker lists.
.endm

FUNCTION hop
  addic. 3,3,-1
  bne hop_back
  blr
  .size hop,.-hop

FUNCTION hop_back
  b hop
  .size hop_back,.-hop_back
