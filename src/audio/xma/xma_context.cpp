/*
 * Runs one XMA context, which decodes from the guest's input buffers into its output ring. Each
 * Enable allows one pass: Work copies the guest's record, RunPass checks the buffers,
 * DecodeIntoRing alternates between decoding and emptying the decoded output into the ring, and
 * StoreContextMerged writes the results back. The mutex is held for the whole pass, so the other
 * calls that take it wait for a running one. Decoder state and pending output carry over between
 * passes until Clear or Release resets them.
 */
#include "audio/xma/xma_context.h"

#include <qel/logging.h>
#include <qel/system/xmemory.h>

#include <algorithm>

namespace qel::audio {
namespace {

constexpr u32 kBlockBytes = XMA_CONTEXT_DATA::kBlockBytes;
using memory::kPhysicalMemorySize;

// The remainder drops the address bits above physical memory. A buffer may end exactly at the
// limit.
bool FitsInPhysicalMemory(u32 address, u32 size) {
  return address % kPhysicalMemorySize + size <= kPhysicalMemorySize;
}

bool BuffersFitInPhysicalMemory(const XMA_CONTEXT_DATA& data) {
  const auto input_fits = [&](u32 buffer) {
    // A frame may continue into a valid buffer's first packet whatever its count says.
    const u32 size = std::max(data.GetInputBufferPacketCount(buffer), 1u) * xma::kPacketBytes;
    // An invalid input buffer passes whatever its address, which may be stale.
    return !data.IsInputBufferValid(buffer) ||
           FitsInPhysicalMemory(data.GetInputBufferAddress(buffer), size);
  };
  return input_fits(0) && input_fits(1) &&
         FitsInPhysicalMemory(data.output_buffer_ptr, data.output_buffer_block_count * kBlockBytes);
}

}  // namespace

void XmaContext::Setup(u32 id, memory::Memory* memory, u32 guest_ptr) {
  id_ = id;
  memory_ = memory;
  guest_ptr_ = guest_ptr;
}

void* XmaContext::record() const { return memory_->TranslateVirtual(guest_ptr_); }

// The decoder outlives Release and is reused by the next Allocate. If it cannot be created, the
// context still counts as allocated, and the next Allocate tries again.
void XmaContext::Allocate() {
  const std::lock_guard lock(mutex_);
  allocated_ = true;
  if (decoder_) return;
  if (auto decoder = XmaFrameDecoder::Create()) {
    decoder_ = std::move(*decoder);
  } else {
    QEL_LOG_ERROR(log::apu, "XmaContext {}: {}", id_, decoder.error());
  }
}

// Returns false if the context was not allocated, and then leaves the guest's record alone.
bool XmaContext::Release() {
  const std::lock_guard lock(mutex_);
  if (!allocated_.exchange(false)) return false;
  ResetDecoderState();
  XMA_CONTEXT_DATA{}.Store(record());
  return true;
}

void XmaContext::Enable() {
  const std::lock_guard lock(mutex_);
  enabled_ = true;
}

void XmaContext::Disable() {
  const std::lock_guard lock(mutex_);
  enabled_ = false;
}

// Waits for a running pass by taking the mutex and letting it go at once; with poll, it only
// reports whether the mutex was free. Nothing stays locked afterwards, so a new pass can follow if
// the context is still enabled.
bool XmaContext::Block(bool poll) {
  if (poll) return std::unique_lock(mutex_, std::try_to_lock).owns_lock();
  const std::lock_guard lock(mutex_);
  return true;
}

void XmaContext::Clear() {
  const std::lock_guard lock(mutex_);
  QEL_LOG_NOISY_DEBUG(log::apu, "XmaContext: reset context {}", id_);
  XMA_CONTEXT_DATA::Update(record(), [](XMA_CONTEXT_DATA& data) {
    // The offset counts bits and starts behind the packet's header.
    data.input_buffer_read_offset = xma::kHeaderBits;
    data.input_buffer_0_valid = data.input_buffer_1_valid = data.output_buffer_valid = 0;
    data.output_buffer_read_offset = data.output_buffer_write_offset = 0;
  });
  ResetDecoderState();
}

void XmaContext::ResetDecoderState() {
  if (decoder_) decoder_->Reset();
  output_ = {};
  loop_jumped_ = false;
}

bool XmaContext::Work() {
  const std::lock_guard lock(mutex_);
  // The exchange uses up the Enable. An unallocated context fails the first test and keeps its
  // flag. The result says that a pass was due, not that it produced sound.
  if (!allocated_ || !enabled_.exchange(false)) return false;
  const auto initial = XMA_CONTEXT_DATA::Load(record());
  XMA_CONTEXT_DATA data = initial;
  if (data.output_buffer_valid) RunPass(data);
  if (data != initial) StoreContextMerged(record(), initial, data);
  return true;
}

void XmaContext::RunPass(XMA_CONTEXT_DATA& data) {
  // With no input to decode and nothing pending, the pass has no work.
  if (data.IsConsumeOnlyContext() && output_.pending_blocks() == 0) return;
  if (data.output_buffer_block_count == 0) {
    QEL_LOG_ERROR(log::apu, "XmaContext {}: Error - Received 0 for output_buffer_block_count!",
                  id_);
    return;
  }
  if (!BuffersFitInPhysicalMemory(data)) {
    QEL_LOG_ERROR(log::apu, "XmaContext {}: A buffer ends beyond physical memory", id_);
    data.error_status = XMA_CONTEXT_DATA::kErrorMissingInput;
    return;
  }
  XmaOutputRing ring(memory_->TranslatePhysical(data.output_buffer_ptr), data);
  if (data.IsConsumeOnlyContext()) {
    output_.Consume(ring, data);
  } else {
    DecodeIntoRing(data, ring);
  }
  // The ring counts in bytes, the record in blocks.
  data.output_buffer_write_offset = ring.bytes.write_offset() / kBlockBytes;
}

void XmaContext::DecodeIntoRing(XMA_CONTEXT_DATA& data, XmaOutputRing& ring) {
  // A count of 0 is taken as 1. With a count of 4 and a padding of 1, a round starts only if 5
  // blocks are free.
  const int needed_blocks =
      std::max<int>(data.subframe_decode_count, 1) + data.output_buffer_padding;
  if (ring.free_blocks < needed_blocks) return;

  // An earlier pass's error stays visible to the guest, but must not end this one.
  const u32 earlier_error = data.error_status;
  data.error_status = 0;
  // A loop of frames that yield no output would never use up the free blocks.
  u32 rewinds_without_output = 0;
  do {
    const XMA_CONTEXT_DATA before = data;
    const u32 pending_before = output_.pending_blocks();
    const int free_before = ring.free_blocks;
    // New input is decoded only once the earlier output is used up; otherwise this round just goes
    // on emptying it.
    if (pending_before == 0) Decode(data);
    output_.Consume(ring, data);

    if (ring.free_blocks != free_before) {
      // No block was written. If the record and the pending output are unchanged too, and no loop
      // was jumped, another round would do the same again, so the pass ends.
      rewinds_without_output = 0;
    } else if (data == before && output_.pending_blocks() == pending_before && !loop_jumped_) {
      break;
    }
    // A decode that ends in the same buffer, at or before the offset where it began, counts as a
    // rewind. If the offset goes from 9,000 to 100, up again and back to 100 with no block
    // written, the second rewind ends the pass.
    const bool rewound = pending_before == 0 && data.current_buffer == before.current_buffer &&
                         data.input_buffer_read_offset <= before.input_buffer_read_offset;
    if (rewound && ++rewinds_without_output == 2) break;
  } while (data.IsAnyInputBufferValid() &&
           data.error_status != XMA_CONTEXT_DATA::kErrorMissingInput &&
           ring.free_blocks >= needed_blocks);

  if (data.error_status == 0) data.error_status = earlier_error;
  // A full ring goes back to the guest: Work runs no further pass until the guest marks it valid
  // again.
  if (ring.IsFull()) data.output_buffer_valid = 0;
}

// The guest may write to its record during a pass, so this changes only the fields that a pass
// advances, and not the rest from the old copy. A valid bit is cleared only if this pass took it
// from 1 to 0: one that was 0 at the start and that the guest has set since stays set.
void XmaContext::StoreContextMerged(void* record, const XMA_CONTEXT_DATA& initial,
                                    const XMA_CONTEXT_DATA& changed) {
  XMA_CONTEXT_DATA::Update(record, [&](XMA_CONTEXT_DATA& data) {
    data.loop_count = changed.loop_count;
    data.output_buffer_write_offset = changed.output_buffer_write_offset;
    data.input_buffer_read_offset = changed.input_buffer_read_offset;
    data.error_status = changed.error_status;
    data.current_buffer = changed.current_buffer;
    // Only the guest sets valid bits.
    if (initial.input_buffer_0_valid && !changed.input_buffer_0_valid)
      data.input_buffer_0_valid = 0;
    if (initial.input_buffer_1_valid && !changed.input_buffer_1_valid)
      data.input_buffer_1_valid = 0;
    if (initial.output_buffer_valid && !changed.output_buffer_valid) data.output_buffer_valid = 0;
  });
}

}  // namespace qel::audio
