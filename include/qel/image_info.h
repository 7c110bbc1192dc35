#pragma once

#include <qel/ppc/context.h>
#include <qel/types.h>

namespace qel::system {
class KernelState;
}  // namespace qel::system

// One recompiled function. A list of them ends with the address 0.
struct PPCFuncMapping {
  u64 guest_address;
  PPCFunc* host_function;
};

namespace qel {

// The options that a module's code was generated with.
struct PPCCodegenFlags {
  bool skip_lr;
  bool ctr_as_local;
  bool xer_as_local;
  bool reserved_as_local;
  bool skip_msr;
  bool cr_as_local;
  bool non_argument_as_local;
  bool non_volatile_as_local;
};

// The description of a recompiled module. Every module's generated code defines one as
// `PPCImageConfig`.
struct PPCImageInfo {
  u32 code_base;
  u32 code_size;
  u32 image_base;
  u32 image_size;
  const PPCFuncMapping* func_mappings;
  bool qelcrt_heap;  // the game's C heap is replaced by the runtime's
  // Module::layout_hash of the image, or 0 if unknown. It is in what was padding, so programs that
  // were compiled without it have 0.
  u32 layout_hash = 0;
  void (*register_modules)(system::KernelState*) = nullptr;  // set with recompiled DLL modules
  PPCCodegenFlags codegen_flags;
};

}  // namespace qel
