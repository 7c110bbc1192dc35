/*
 * Stores register writes, then tells the constant buffers, and for fetch constants also the
 * texture cache, what has been written. A single write goes through the base class, while a run
 * from guest memory that fits one constant block is byte-swapped straight into the register file.
 * Both paths end in OnConstantsWritten, once the registers hold the new values. Gamma ramp writes
 * are passed on to the swap renderer.
 */
#include <qel/memory/byte_order.h>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/constant_buffers.h"
#include "graphics/d3d12/flags.h"
#include "graphics/d3d12/swap_renderer.h"
#include "graphics/d3d12/texture/texture_cache.h"

// Writes to shader constants, which make constant buffers and texture bindings stale.
namespace qel::graphics::d3d12 {
namespace {

struct RegisterBlock {
  u32 first;
  u32 last;

  // Adds in 64 bits, so that a start near the top of the u32 range cannot wrap around. With first
  // 100 and last 103, a start of 102 fits with a count of 2 (104 <= 104), but not with 3.
  bool Contains(u32 start, u32 count) const {
    return start >= first && u64{start} + count <= last + 1;
  }
};
constexpr RegisterBlock kFloatConstants{reg::kSHADER_CONSTANT_000_X, reg::kSHADER_CONSTANT_511_W};
constexpr RegisterBlock kFetchConstants{reg::kSHADER_CONSTANT_FETCH_00_0,
                                        reg::kSHADER_CONSTANT_FETCH_31_5};
constexpr RegisterBlock kBoolLoopConstants{reg::kSHADER_CONSTANT_BOOL_000_031,
                                           reg::kSHADER_CONSTANT_LOOP_31};

// Fetch constants are left out, so writing one again with the same value still marks it as
// written.
bool MaySkipIfUnchanged(u32 start, u32 count) {
  return FLAGS_gpu_skip_redundant_constant_writes_storage_() &&
         (kFloatConstants.Contains(start, count) || kBoolLoopConstants.Contains(start, count));
}

}  // namespace

void D3D12CommandProcessor::WriteRegister(u32 index, u32 value) {
  if (MaySkipIfUnchanged(index, 1) && (*register_file_)[index] == value) return;
  CommandProcessor::WriteRegister(index, value);
  OnConstantsWritten(index, index);
}

void D3D12CommandProcessor::WriteRegistersFromMem(u32 start_index, const u32* values, u32 count) {
  if (!count) return;
  if (!kFloatConstants.Contains(start_index, count) &&
      !kFetchConstants.Contains(start_index, count) &&
      !kBoolLoopConstants.Contains(start_index, count)) {
    CommandProcessor::WriteRegistersFromMem(start_index, values, count);
    return;
  }
  u32* registers = &(*register_file_)[start_index];
  if (MaySkipIfUnchanged(start_index, count)) {
    // Without an early exit the compiler vectorizes this.
    u32 difference = 0;
    // The registers hold swapped values, so the guest's must be swapped before they are compared.
    for (u32 i = 0; i < count; ++i)
      difference |= registers[i] ^ memory::load_and_swap<u32>(values + i);
    if (!difference) return;
  }
  memory::copy_and_swap_32_unaligned(registers, values, count);
  OnConstantsWritten(start_index, start_index + count - 1);
}

// The registers are within one block, or in none.
void D3D12CommandProcessor::OnConstantsWritten(u32 first_index, u32 last_index) {
  if (kFloatConstants.Contains(first_index, 1)) {
    // Four registers make one vector, and both ends round down: offsets 3 to 8 touch vectors 0 to
    // 2.
    constant_buffers_->OnFloatConstantsWritten((first_index - kFloatConstants.first) / 4,
                                               (last_index - kFloatConstants.first) / 4);
  } else if (kBoolLoopConstants.Contains(first_index, 1)) {
    constant_buffers_->OnBoolLoopConstantsWritten();
  } else if (kFetchConstants.Contains(first_index, 1)) {
    constant_buffers_->OnFetchConstantsWritten();
    // A fetch constant takes six registers, so offsets 5 to 12 touch constants 0 to 2.
    texture_cache_->MarkFetchConstantsWritten((first_index - kFetchConstants.first) / 6,
                                              (last_index - kFetchConstants.first) / 6);
  }
}

void D3D12CommandProcessor::OnGammaRamp256EntryTableWritten() {
  swap_renderer_->OnRampWritten(SwapRenderer::kTable);
}

void D3D12CommandProcessor::OnGammaRampPWLWritten() {
  swap_renderer_->OnRampWritten(SwapRenderer::kPwl);
}

}  // namespace qel::graphics::d3d12
