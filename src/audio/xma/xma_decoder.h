#pragma once

#include <qel/memory/bitmap.h>
#include <qel/system/xobject.h>
#include <qel/types.h>

#include <memory>

#include "audio/xma/xma_register_file.h"

namespace qel::runtime {
class FunctionDispatcher;
}
namespace qel::system {
class XHostThread;
}

namespace qel::audio {

// The console's XMA decoding block: its MMIO registers and its table of contexts.
//
// Commands run on the guest thread that writes the register, so a kick returns once its passes are
// done. The "XMA Decoder" thread helps with contexts that a kick has enabled but not yet reached.
class XmaDecoder {
 public:
  static constexpr u32 kContextCount = 320;
  static constexpr u32 kRegisterBase = 0x7FEA0000;

  explicit XmaDecoder(runtime::FunctionDispatcher* dispatcher);
  ~XmaDecoder();

  // The registers stay mapped to this object for the life of guest memory.
  [[nodiscard]] X_STATUS Setup(system::KernelState* kernel_state);
  void Shutdown();
  // These affect only the worker thread.
  void Pause();
  void Resume();

  // Returns the guest address of a context's record, or 0 if all are in use.
  u32 AllocateContext();
  // Both return false if the address is not that of an allocated context.
  bool ReleaseContext(u32 guest_ptr);
  // Waits for a running pass; with `poll`, returns false instead.
  bool BlockOnContext(u32 guest_ptr, bool poll);
  // Returns -1 for an address outside the table.
  int GetContextId(u32 guest_ptr) const;

  // The registers are little-endian, so these take and return byte-swapped values.
  u32 ReadRegister(u32 address);
  void WriteRegister(u32 address, u32 value);

 private:
  // What the worker thread uses. It shares ownership, because Shutdown may have to abandon it.
  struct Engine;

  static u32 MMIOReadRegisterThunk(void* ppc_context, void* decoder, u32 address);
  static void MMIOWriteRegisterThunk(void* ppc_context, void* decoder, u32 address, u32 value);
  static void WorkerThreadMain(Engine& engine);
  // Returns false if the register is not a command.
  bool RunCommand(u32 index, u32 context_mask);

  memory::Memory* const memory_;
  const std::shared_ptr<Engine> engine_;
  system::object_ref<system::XHostThread> worker_thread_;
  XmaRegisterFile registers_;
  bit::BitMap context_bitmap_;
  u32 context_array_ = 0;  // guest address
};

}  // namespace qel::audio
