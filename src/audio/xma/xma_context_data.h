#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <array>
#include <atomic>
#include <bit>

#include "audio/xma/xma_packet.h"

namespace qel::audio {

// A host copy of the record through which the guest drives one XMA context. In guest memory the
// record is sixteen big-endian words. Read offsets count bits from the start of an input buffer;
// output offsets and sizes count blocks.
struct XMA_CONTEXT_DATA {
  static constexpr u32 kBlockBytes = 256;
  static constexpr u32 kLoopForever = 255;
  static constexpr u32 kErrorMissingInput = 4;
  static constexpr u32 kSampleRates[] = {24000, 32000, 44100, 48000};

  u32 input_buffer_0_packet_count : 12;
  u32 loop_count : 8;  // jumps still to make
  u32 input_buffer_0_valid : 1;
  u32 input_buffer_1_valid : 1;
  u32 output_buffer_block_count : 5;
  u32 output_buffer_write_offset : 5;

  u32 input_buffer_1_packet_count : 12;
  u32 loop_end_subframe : 2;  // the last subframe played of the frame that ends the loop
  u32 reserved_1a : 3;
  u32 loop_start_subframe_skip : 3;  // subframes dropped after a jump
  u32 subframe_decode_count : 4;     // blocks written per step
  u32 output_buffer_padding : 3;     // blocks left free after each frame
  u32 sample_rate : 2;               // an index into kSampleRates
  u32 is_stereo : 1;
  u32 reserved_1b : 1;
  u32 output_buffer_valid : 1;

  u32 input_buffer_read_offset : 26;
  u32 error_status : 5;
  u32 reserved_2 : 1;

  u32 loop_start : 26;
  u32 reserved_3 : 6;

  u32 loop_end : 26;  // the read offset of the loop's last frame
  u32 packet_metadata : 5;
  u32 current_buffer : 1;

  // Physical addresses.
  u32 input_buffer_0_ptr;
  u32 input_buffer_1_ptr;
  u32 output_buffer_ptr;
  u32 reserved_8;

  u32 output_buffer_read_offset : 5;
  u32 reserved_9 : 27;

  u32 reserved_10[6];

  static XMA_CONTEXT_DATA Load(const void* record) {
    XMA_CONTEXT_DATA data;
    memory::copy_and_swap_32_unaligned(&data, record, kWords);
    return data;
  }
  void Store(void* record) const { memory::copy_and_swap_32_unaligned(record, this, kWords); }

  // Lets `change` edit a copy, and atomically stores only the bits that it changed, because the
  // guest and the decoder own different fields of the same words.
  template <typename Change>
  static void Update(void* record, Change change) {
    XMA_CONTEXT_DATA data = Load(record);
    const auto before = std::bit_cast<std::array<u32, kWords>>(data);
    change(data);
    const auto after = std::bit_cast<std::array<u32, kWords>>(data);
    for (u32 i = 0; i < kWords; ++i) {
      const u32 changed = byte_swap(before[i] ^ after[i]);
      if (!changed) continue;
      const std::atomic_ref word(static_cast<u32*>(record)[i]);
      const u32 bits = byte_swap(after[i]) & changed;
      for (u32 old = word; !word.compare_exchange_weak(old, (old & ~changed) | bits);) {
      }
    }
  }

  // Such a context only drains what is already decoded.
  bool IsConsumeOnlyContext() const {
    return input_buffer_0_packet_count == 0 && input_buffer_1_packet_count == 0;
  }
  bool IsAnyInputBufferValid() const { return input_buffer_0_valid || input_buffer_1_valid; }
  bool IsInputBufferValid(u32 buffer) const {
    return buffer ? input_buffer_1_valid : input_buffer_0_valid;
  }
  u32 GetInputBufferAddress(u32 buffer) const {
    return buffer ? input_buffer_1_ptr : input_buffer_0_ptr;
  }
  u32 GetInputBufferPacketCount(u32 buffer) const {
    return buffer ? input_buffer_1_packet_count : input_buffer_0_packet_count;
  }
  bool IsCurrentInputBufferValid() const { return IsInputBufferValid(current_buffer); }
  u32 GetCurrentInputBufferAddress() const { return GetInputBufferAddress(current_buffer); }
  u32 GetCurrentInputBufferPacketCount() const { return GetInputBufferPacketCount(current_buffer); }

  // Returns the current input buffer to the guest and moves to the start of the other.
  void SwapInputBuffer() {
    if (current_buffer) {
      input_buffer_1_valid = 0;
    } else {
      input_buffer_0_valid = 0;
    }
    current_buffer ^= 1;
    input_buffer_read_offset = xma::kHeaderBits;
  }

  bool operator==(const XMA_CONTEXT_DATA&) const = default;

 private:
  static constexpr u32 kWords = 16;
};
static_assert(sizeof(XMA_CONTEXT_DATA) == 64);

}  // namespace qel::audio
