#pragma once

#include <qel/types.h>

#include <bitset>
#include <vector>

namespace qel::codegen {

struct CodegenContext;
struct FunctionNode;

// The general, floating-point and vector registers, the condition fields, the count, the carry and
// the reservation, in this order.
using RegisterSet = std::bitset<203>;

// What code takes over from whoever jumps to it, besides the arguments and the stack pointer. A
// function takes over nothing.
struct RegisterNeeds {
  // Registers that it reads without having set them, or changes for good although its caller needs
  // them. The stack pointer is among them if the code removes a stack frame that it has not made.
  RegisterSet registers;

  // A jump to other code, which may need registers that this code has left alone.
  struct Jump {
    u32 target;
    RegisterSet passed;
  };
  std::vector<Jump> jumps;
};

// Follows a function's own code only.
RegisterNeeds FindRegisterNeeds(const CodegenContext& context, const FunctionNode& function);

}  // namespace qel::codegen
