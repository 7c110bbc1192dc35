#pragma once

#include <qel/types.h>

#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "codegen/config/jump_table.h"

namespace qel::codegen {

// A function, or a piece of one, that the configuration declares.
struct FunctionConfig {
  u32 size = 0;  // In bytes; 0 when `end` is set instead.
  u32 end = 0;   // Exclusive.
  std::string name;
  u32 parent = 0;  // Start of the function that this is a piece of; 0 for a function of its own.
  bool share_registers = false;
  std::string place;  // "file:line" of the entry.

  // In bytes, for the function's own address.
  u32 sizeAt(u32 address) const { return size != 0 ? size : end > address ? end - address : 0; }
};

// A call of the project's own code at a guest address. A hook with a return or a jump "on true" or
// "on false" answers with a bool; any other returns nothing.
struct MidAsmHook {
  std::string name;
  std::vector<std::string> registers;  // Passed by reference, in this order.
  bool return_ = false;
  bool return_on_true = false;
  bool return_on_false = false;
  u32 jump_address = 0;
  u32 jump_address_on_true = 0;
  u32 jump_address_on_false = 0;
  bool after_instruction = false;
  std::string place;  // "file:line" of the entry.

  bool isConditional() const {
    return return_on_true || return_on_false || jump_address_on_true || jump_address_on_false;
  }
};

// How one module is to be recompiled.
struct RecompilerConfig {
  std::string project_name = "qel";  // Prefix of the generated files and symbols.
  std::string file_path;
  std::string out_directory_path;
  std::string template_dir;
  std::vector<std::string> config_files;  // Every file read for this record, in order of opening.

  // Register locality: what the generated functions keep in local variables, and what they leave
  // out.
  bool skip_lr = false;
  bool ctr_as_local = false;
  bool xer_as_local = false;
  bool reserved_as_local = false;
  bool skip_msr = false;
  bool cr_as_local = false;
  bool non_argument_as_local = false;  // r0, r2, r11, r12, f0 and v32-v63.
  // r14-r31, f14-f31, v14-v31 and v64-v127. The calls that save and restore them are left out.
  bool non_volatile_as_local = false;

  bool generate_exception_handlers = false;

  u32 data_region_threshold = 16;  // So many zero or all-ones words in a row are data.
  // These two are read and have no effect.
  u32 max_jump_extension = 0x10000;
  u32 large_function_threshold = 0x100000;

  std::optional<bool> is_dll;

  // Facts about the guest code, by guest address unless noted.
  std::map<u32, FunctionConfig> functions;
  std::unordered_map<u32, JumpTable> switch_tables;  // By the address of the branch.
  std::unordered_map<u32, MidAsmHook> midasm_hooks;
  u32 longjmp_address = 0;
  u32 setjmp_address = 0;
  std::unordered_map<std::string, u32> qelcrt;  // C-runtime routines to replace, by name.
  // "file:line" of the addresses in `qelcrt`, by name, and of "longjmp_address" and
  // "setjmp_address".
  std::unordered_map<std::string, std::string> routine_places;
  std::unordered_map<u32, u32> invalid_instructions;  // Sizes of data inside code.
  std::unordered_set<u32> indirect_calls;
  std::vector<u32> exception_handler_funcs;
};

}  // namespace qel::codegen
