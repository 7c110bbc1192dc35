#include <qel/graphics/xenos.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/runtime.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <array>
#include <atomic>

#include "kernel/xboxkrnl/guest_types.h"

// The video driver. Its calls are forwarded to the GPU plug-in, if there is one.

namespace qel::kernel::xboxkrnl {
namespace {

// Calls `forward(graphics system)`, or warns that there is none. Every lambda has its own type and
// thus its own `warned`, so each caller warns once.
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

// The title describes its front buffer by a virtual address, in the top 20 bits of word 1.
std::array<u32, 6> ToPhysicalFetchConstant(const be_u32* description) {
  constexpr u32 kAddressMask = 0xFFFFF000;
  constexpr u32 kNotPhysical = 0xFFFFFFFF;
  std::array<u32, 6> fetch;
  std::copy_n(description, fetch.size(), fetch.begin());
  const u32 physical =
      system::kernel_state()->memory()->GetPhysicalAddress(fetch[1] & kAddressMask);
  if (physical != kNotPhysical) fetch[1] = physical | (fetch[1] & ~kAddressMask);
  return fetch;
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

// There are no system commands to insert between the title's.
void VdGetSystemCommandBuffer_entry(MappedPtr<be_u32> buffer, MappedPtr<be_u32> context) {
  StoreResult(buffer, 0u);
  StoreResult(context, 0u);
}
QEL_EXPORT(VdGetSystemCommandBuffer)

// Writes the packets that present a finished frame into the room that the title left for them. The
// GPU takes the frame from texture fetch constant 0, so that is set first.
void VdSwap_entry(MappedPtr<be_u32> commands, MappedPtr<be_u32> texture_description, u32 unknown_5,
                  u32 system_buffer, u32 system_context, MappedPtr<be_u32> front_buffer,
                  MappedPtr<be_u32> texture_format, MappedPtr<be_u32> color_space,
                  MappedPtr<be_u32> width, MappedPtr<be_u32> height) {
  using namespace graphics::xenos;
  constexpr u32 kRoom = 64;
  constexpr u32 kSetFetchConstant0 = (6 - 1) << 16 | 0x4800;
  constexpr u32 kSwap = 0xC0000000 | (4 - 1) << 16 | kSwapOpcode << 8;  // with four words
  constexpr u32 kNothing = 0x80000000;
  be_u32* next = commands.host_address();
  if (const be_u32* const description = texture_description.host_address()) {
    const auto fetch = ToPhysicalFetchConstant(description);
    *next++ = kSetFetchConstant0;
    next = std::ranges::copy(fetch, next).out;
  }
  const u32 command[] = {kSwap, kSwapSignature, *front_buffer, *width, *height};
  next = std::ranges::copy(command, next).out;
  std::fill(next, commands.host_address() + kRoom, kNothing);
}
QEL_EXPORT(VdSwap)

}  // namespace qel::kernel::xboxkrnl
