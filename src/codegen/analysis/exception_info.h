#pragma once

#include <qel/types.h>

#include <variant>
#include <vector>

namespace qel::codegen {

// A guarded range of a function with structured exception handling. A termination handler has no
// filter, and its target is the handler itself; otherwise the target is the body of the except
// block, inside the function.
struct SehScope {
  u32 begin = 0;
  u32 end = 0;
  u32 target = 0;
  u32 filter = 0;
};

struct SehInfo {
  u32 handler = 0;
  u32 scope_table = 0;
  std::vector<SehScope> scopes;
  u32 frame_size = 0;      // Distance from r31 to the establisher's frame; 0 when unknown.
  u32 restore_helper = 0;  // Restores the registers that the prolog saved; 0 when unknown.
};

struct CxxUnwindEntry {
  u32 to_state = 0;
  u32 action = 0;
};

struct CxxCatchHandler {
  u32 adjectives = 0;
  u32 type_descriptor = 0;
  u32 catch_object = 0;
  u32 handler = 0;
};

struct CxxTryBlock {
  u32 try_low = 0;
  u32 try_high = 0;
  u32 catch_high = 0;
  std::vector<CxxCatchHandler> handlers;
};

struct CxxIpState {
  u32 ip = 0;
  u32 state = 0;
};

struct CxxEhInfo {
  u32 handler = 0;
  u32 function_info = 0;
  std::vector<CxxUnwindEntry> unwind_map;
  std::vector<CxxTryBlock> try_blocks;
  std::vector<CxxIpState> ip_to_state;
};

// What the guest's image says about the exceptions of one function.
using ExceptionInfo = std::variant<std::monostate, SehInfo, CxxEhInfo>;

}  // namespace qel::codegen
