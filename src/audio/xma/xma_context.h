#pragma once

#include <qel/types.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "audio/xma/xma_context_data.h"
#include "audio/xma/xma_frame_decoder.h"
#include "audio/xma/xma_output_stage.h"

namespace qel::memory {
class Memory;
}

namespace qel::audio {

// The host side of one hardware XMA context. Each Enable buys one pass, which decodes frames from
// the guest's input buffers into its output ring until either runs out.
//
// The lock is held for a whole pass and by every control operation. The guest takes no lock, so a
// pass works on a copy of the record, trusts nothing in it, and merges its own fields back.
class XmaContext {
 public:
  void Setup(u32 id, memory::Memory* memory, u32 guest_ptr);

  u32 id() const { return id_; }
  u32 guest_ptr() const { return guest_ptr_; }
  bool is_allocated() const { return allocated_; }
  bool is_enabled() const { return enabled_; }

  // The first call creates the frame decoder. If that fails, the context skips all frames.
  void Allocate();
  // Zeroes the record. Returns false if the context was not allocated.
  bool Release();
  void Enable();
  void Disable();
  // Waits for a running pass; with `poll`, returns false instead.
  bool Block(bool poll);
  // Rewinds the record's offsets, invalidates its buffers and forgets the stream.
  void Clear();

  // Runs a pass. Returns false if the context is not allocated and enabled.
  bool Work();

  // Writes the decoder's changes from `initial` to `changed`, and keeps whatever the guest wrote to
  // its own fields in the meantime.
  static void StoreContextMerged(void* record, const XMA_CONTEXT_DATA& initial,
                                 const XMA_CONTEXT_DATA& changed);

 private:
  // The payloads of a packet and its successor, so that a frame is contiguous.
  using PacketPair = std::array<u8, 2 * xma::kPayloadBytes>;
  struct Frame {
    u32 first_bit;  // in the packet pair
    u32 size_bits;
    bool is_last_in_packet;
  };

  void* record() const;
  void ResetDecoderState();
  void RunPass(XMA_CONTEXT_DATA& data);
  void DecodeIntoRing(XMA_CONTEXT_DATA& data, XmaOutputRing& ring);

  // Handles at most one frame, and advances the read offset.
  void Decode(XMA_CONTEXT_DATA& data);
  std::optional<Frame> AssembleFrame(XMA_CONTEXT_DATA& data, const u8* packet, u32 next_index,
                                     PacketPair& pair) const;
  void DecodeFrame(const XMA_CONTEXT_DATA& data, const PacketPair& pair, Frame frame,
                   bool ends_loop);
  void PrepareDecoder(u32 sample_rate, u32 channels);
  void UpdateLoopStatus(XMA_CONTEXT_DATA& data);

  const u8* GetPacket(const XMA_CONTEXT_DATA& data, u32 buffer, u32 index) const;
  // Returns null if the guest has not supplied it.
  const u8* GetNextPacket(const XMA_CONTEXT_DATA& data, u32 next_index) const;
  // Moves to the stream's first frame that begins in packet `index` or later, or else to the other
  // buffer.
  void SeekToPacket(XMA_CONTEXT_DATA& data, u32 index) const;
  bool SeekInCurrentBuffer(XMA_CONTEXT_DATA& data, u32 index) const;

  u32 id_ = 0;
  memory::Memory* memory_ = nullptr;
  u32 guest_ptr_ = 0;

  std::mutex mutex_;  // guards all that follows; the two flags may be read without it
  std::atomic<bool> allocated_ = false;
  std::atomic<bool> enabled_ = false;
  std::unique_ptr<XmaFrameDecoder> decoder_;
  XmaOutputStage output_;
  bool loop_jumped_ = false;  // and no frame has been decoded since
};

}  // namespace qel::audio
