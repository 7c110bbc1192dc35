#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <array>
#include <deque>
#include <span>
#include <unordered_map>

#include "graphics/flags.h"
#include "graphics/util/draw.h"
#include "graphics/util/draw_resolve.h"

namespace qel::memory {
class Memory;
}

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// Copies what the host GPU wrote, by resolves and memory export, back to where the guest CPU can
// see it. Waiting for the GPU is exact but slow, so each destination also has two buffers that are
// used in turn: while one receives the current data, the other can deliver the previous.
//
// A failure only leaves guest memory as it was.
class Readback {
 public:
  Readback(D3D12CommandProcessor& command_processor, const memory::Memory& memory);

  // Delivers completed exports, and drops the buffers of destinations that are no longer in use.
  void BeginFrame();

  // Needs an open submission and may end it.
  void ReadResolve(const draw_util::ResolveInfo& resolve, ReadbackResolveMode mode);

  // Bracket a draw that exports memory, from before it requests the ranges until it is recorded or
  // given up. The end waits for the GPU unless a delay is allowed, only the GPU writes there, and
  // it has done so in an earlier frame, too.
  void BeginMemExport(std::span<const draw_util::MemExportRange> ranges);
  void EndMemExport(std::span<const draw_util::MemExportRange> ranges, bool recorded,
                    bool allow_delay);
  // Waits for exports that the CPU has written over, so that the GPU can see what it wrote. Call
  // this before a guest command requests memory.
  void FinishOverwrittenMemExports();
  // Waits for the exports to a range that a packet is about to write. They are older.
  void FinishMemExports(u32 address, u32 length);

 private:
  using Ranges = std::span<const draw_util::MemExportRange>;

  struct Slot {
    ComPtr<ID3D12Resource> buffer;
    const u8* mapping = nullptr;
    u64 copy_submission = 0;  // 0 before the first copy
  };
  struct Entry {
    std::array<Slot, 2> slots;
    u32 next_slot = 0;
    u64 first_copy_frame = 0;  // 0 before the first copy
    u64 last_use_frame = 0;
  };
  struct PendingExport {
    draw_util::MemExportRange range;
    Slot slot;
    u64 offset;
  };
  // By address and length, so the size of an entry's buffers never changes.
  using Cache = std::unordered_map<u64, Entry>;

  Entry& UseEntry(Cache& cache, u32 address, u32 length);
  void TrimReadbackBufferCache(Cache& cache);
  bool EnsureBuffer(Slot& slot, u64 size);
  bool IsComplete(const Slot& slot) const;

  void CopyFromSharedMemory(Slot& slot, Ranges ranges);
  bool CopyFromScaledMemory(Slot& slot, u32 address, u32 length, u32 pixel_size_log2);
  bool EnsureDownscaleBuffer(u32 size);
  void WriteRectangle(const Slot& slot, const draw_util::ResolveInfo& resolve) const;
  void DeliverMemExports();

  D3D12CommandProcessor& command_processor_;
  const memory::Memory& memory_;

  Cache resolves_;
  Cache memexports_;
  std::deque<PendingExport> pending_exports_;  // not yet in guest memory, oldest first

  // Null when they could not be created; scaled resolves are then not read back.
  ComPtr<ID3D12RootSignature> downscale_root_signature_;
  ComPtr<ID3D12PipelineState> downscale_pipeline_;
  ComPtr<ID3D12Resource> downscale_buffer_;
};

}  // namespace qel::graphics::d3d12
