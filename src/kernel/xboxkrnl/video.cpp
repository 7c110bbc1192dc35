#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/runtime.h>

#include <algorithm>
#include <atomic>

#include "kernel/xboxkrnl/guest_types.h"

// The video driver: what the title tells the GPU, which a plug-in emulates if there is one.

namespace qel::kernel::xboxkrnl {
namespace {

// Calls `forward(graphics system)`, or says once for each caller that there is none: every lambda
// has a type of its own, and so a `warned` of its own.
template <typename Forward>
void ForwardToGpu(const char* name, Forward forward) {
  static std::atomic<bool> warned = false;
  if (system::IGraphicsSystem* const graphics =
          system::kernel_state()->emulator()->graphics_system()) {
    forward(graphics);
  } else if (!warned.exchange(true)) {
    QEL_LOG_WARN(log::krnl, "{}: no GPU emulation loaded (gpu_plugin not set); call ignored", name);
  }
}

}  // namespace

void VdSetGraphicsInterruptCallback_entry(u32 callback, u32 user_data) {
  ForwardToGpu("VdSetGraphicsInterruptCallback", [=](system::IGraphicsSystem* graphics) {
    graphics->SetInterruptCallback(callback, user_data);
  });
}
QEL_EXPORT(VdSetGraphicsInterruptCallback)

void VdInitializeRingBuffer_entry(u32 address, u32 size_log2) {
  ForwardToGpu("VdInitializeRingBuffer", [=](system::IGraphicsSystem* graphics) {
    graphics->InitializeRingBuffer(address, size_log2);
  });
}
QEL_EXPORT(VdInitializeRingBuffer)

void VdEnableRingBufferRPtrWriteBack_entry(u32 address, u32 block_size_log2) {
  ForwardToGpu("VdEnableRingBufferRPtrWriteBack", [=](system::IGraphicsSystem* graphics) {
    graphics->EnableReadPointerWriteBack(address, block_size_log2);
  });
}
QEL_EXPORT(VdEnableRingBufferRPtrWriteBack)

// The link to the video memory is always ready.
u32 VdIsHSIOTrainingSucceeded_entry() { return 1; }
QEL_EXPORT(VdIsHSIOTrainingSucceeded)

// No commands of the console's own are to go between the title's.
void VdGetSystemCommandBuffer_entry(MappedPtr<be_u32> buffer, MappedPtr<be_u32> context) {
  StoreResult(buffer, 0u);
  StoreResult(context, 0u);
}
QEL_EXPORT(VdGetSystemCommandBuffer)

// Writes the command that shows a finished picture into the room that the title left for it.
void VdSwap_entry(MappedPtr<be_u32> commands, u32 texture_description, u32 unknown_5,
                  u32 system_buffer, u32 system_context, MappedPtr<be_u32> front_buffer,
                  MappedPtr<be_u32> texture_format, MappedPtr<be_u32> color_space,
                  MappedPtr<be_u32> width, MappedPtr<be_u32> height) {
  constexpr u32 kRoom = 64;
  constexpr u32 kSwap = 0xC0000000 | (4 - 1) << 16 | 0x64 << 8;  // with four words
  constexpr u32 kSignature = 0x53574150;                         // "SWAP"
  constexpr u32 kNothing = 0x80000000;
  const u32 command[] = {kSwap, kSignature, *front_buffer, *width, *height};
  be_u32* const end = std::ranges::copy(command, commands.host_address()).out;
  std::fill(end, commands.host_address() + kRoom, kNothing);
}
QEL_EXPORT(VdSwap)

}  // namespace qel::kernel::xboxkrnl
