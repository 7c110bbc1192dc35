/*
 * Brings data written by the GPU back to guest memory through persistently mapped buffers.
 * ReadResolve and EndMemExport record a copy into one slot of the destination's entry and stamp it
 * with the current submission; a mapping is read only once its submission has completed. Resolves
 * are written to guest memory directly, while exports queue up until DeliverMemExports hands them
 * to the shared memory. Scaled resolves first pass through a compute shader that shrinks them into
 * an intermediate buffer. The order of delivery matters, since the later of two writes to an
 * address has to win.
 */
#include "graphics/d3d12/readback.h"

#include <qel/bits.h>
#include <qel/graphics/texture/format_info.h>
#include <qel/logging.h>

#include <algorithm>
#include <cstring>

#include "graphics/d3d12/buffer.h"
#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/root_signatures.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/util/guest_memory.h"
#include "shaders/resolve_downscale_comp.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr u64 kMiB = 1 << 20;
constexpr std::size_t kMaxCacheEntries = 256;
constexpr u64 kMaxIdleFrames = 60;
// For at least how long exported memory counts as shared after the CPU has written there. The CPU
// may compute what it writes from what it reads there, so it must not read late data.
constexpr u64 kSharedFrames = 60;

// The downscale shader handles 1024 pixels in each thread group. The last group may be partial: the
// tiles of 8-bit and 16-bit textures are interleaved, so their extent is no multiple of a tile.
constexpr u32 kGroupPixels = 1024;
// With smaller elements, a view may not reach the end of a large resolve at a high scale.
constexpr u32 kSourceElementSizeLog2 = 4;
// Passed as five root constants, so the fields are 32 bits each and their order is part of the
// shader's interface.
struct DownscaleConstants {
  u32 scale_x, scale_y;
  u32 pixel_size_log2;
  u32 length;
  u32 sample_center;
};
// These are root parameter indices, so their order has to follow the root signature: constants,
// source view, destination view.
enum DownscaleParameter : u32 { kDownscaleConstants, kDownscaleSource, kDownscaleDest };

// Coarse steps, but small ones for the many small resolves.
u64 BufferSizeFor(u64 length) {
  // For example, 300 KiB becomes 512 KiB, 1.5 MiB becomes 2 MiB and 5 MiB becomes 16 MiB.
  return round_up(length, length < kMiB ? kMiB / 4 : length < 4 * kMiB ? kMiB : 16 * kMiB);
}

u64 GetTotalSize(std::span<const draw_util::MemExportRange> ranges) {
  u64 size = 0;
  for (const draw_util::MemExportRange& range : ranges) size += range.size_bytes;
  return size;
}

}  // namespace

Readback::Readback(D3D12CommandProcessor& command_processor, const memory::Memory& memory)
    : command_processor_(command_processor), memory_(memory) {
  downscale_root_signature_ = CreateComputeRootSignature(
      command_processor.provider(), sizeof(DownscaleConstants) / sizeof(u32),
      {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0}, {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 0}});
  // Without the pipeline, unscaled resolves and memory exports still work, so a failure is only a
  // warning.
  if (downscale_root_signature_) {
    downscale_pipeline_ = util::CreateComputePipeline(
        command_processor.device(), shaders::resolve_downscale_comp,
        sizeof(shaders::resolve_downscale_comp), downscale_root_signature_.Get());
  }
  if (!downscale_pipeline_)
    QEL_LOG_WARN(log::gpu, "Failed to initialize D3D12 resolve-downscale readback pipeline");
}

void Readback::BeginFrame() {
  DeliverMemExports();
  if (command_processor_.current_frame() % kSharedFrames == 0)
    command_processor_.shared_memory().ForgetOldCpuWrites();
  TrimReadbackBufferCache(resolves_);
  TrimReadbackBufferCache(memexports_);
}

void Readback::ReadResolve(const draw_util::ResolveInfo& resolve, ReadbackResolveMode mode) {
  const u32 address = resolve.copy_dest_extent_start;
  const u32 length = resolve.copy_dest_extent_length;
  const bool scaled = command_processor_.texture_cache().IsDrawResolutionScaled();
  const u32 bits_per_pixel = FormatInfo::Get(resolve.copy_dest_info.format)->bits_per_pixel;
  // The downscale shader takes the pixel size as a power of two, so 8, 16, 32 and 64 bits pass.
  // Unscaled data is copied as plain bytes and needs no such test.
  if (scaled && (!is_pow2(bits_per_pixel) || bits_per_pixel < 8 || bits_per_pixel > 64)) return;
  if (!length) return;

  Entry& entry = UseEntry(resolves_, address, length);
  Slot& current = entry.slots[entry.next_slot];
  if (!EnsureBuffer(current, BufferSizeFor(length))) return;
  if (!scaled) {
    const draw_util::MemExportRange range[] = {{address / 4, length}};
    CopyFromSharedMemory(current, range);
  } else if (!CopyFromScaledMemory(current, address, length, log2_floor(bits_per_pixel / 8))) {
    return;
  }

  // Refreshes the completed submission for the IsComplete test below; 0 names no submission to
  // wait for.
  command_processor_.CheckSubmissionFence(0);
  const Slot& previous = entry.slots[entry.next_slot ^ 1];
  // The first resolve to a destination has no previous copy, so it waits even in fast mode. From
  // then on, fast mode delivers the result of the resolve before, as long as its copy is complete.
  if (mode == ReadbackResolveMode::kFull || !IsComplete(previous)) {
    if (!command_processor_.AwaitAllSubmissions()) return;
    DeliverMemExports();  // They are older.
    WriteRectangle(current, resolve);
  } else if (mode == ReadbackResolveMode::kFast) {
    WriteRectangle(previous, resolve);
  }
  // The early returns above skip this, so the next resolve uses the same slot again.
  entry.next_slot ^= 1;
}

void Readback::BeginMemExport(Ranges ranges) {
  // Ranges hold dword addresses, while the shared memory takes bytes. Each range begun here is
  // ended once, either by EndMemExport with no data or later by DeliverMemExports.
  for (const auto& [address_dwords, size] : ranges)
    command_processor_.shared_memory().BeginExport(address_dwords * 4, size);
}

void Readback::EndMemExport(Ranges ranges, bool recorded, bool allow_delay) {
  if (ranges.empty()) return;
  const u64 total = GetTotalSize(ranges);
  Entry& entry = UseEntry(memexports_, ranges.front().base_address_dwords, total);
  Slot& current = entry.slots[entry.next_slot];
  // Null data ends the exports without a result, so that the ranges do not stay marked as being
  // exported.
  if (!recorded || !EnsureBuffer(current, BufferSizeFor(total))) {
    for (const auto& [address_dwords, size] : ranges)
      command_processor_.shared_memory().EndExport(address_dwords * 4, size, nullptr);
    return;
  }
  CopyFromSharedMemory(current, ranges);
  for (u64 offset = 0; const draw_util::MemExportRange& range : ranges) {
    // The slot is copied after the copy command has stamped it. The queue thus holds its own
    // reference to the buffer, which stays alive even if the cache drops the entry. Offsets follow
    // the packing in CopyFromSharedMemory: ranges of 256 and 64 bytes start at 0 and 256.
    pending_exports_.push_back({range, current, offset});
    offset += range.size_bytes;
  }
  entry.next_slot ^= 1;
  const u64 frame = command_processor_.current_frame();
  if (entry.first_copy_frame == 0) entry.first_copy_frame = frame;

  command_processor_.CheckSubmissionFence(0);
  const auto is_shared = [this](const draw_util::MemExportRange& range) {
    return command_processor_.shared_memory().IsWrittenByBoth(range.base_address_dwords * 4,
                                                              range.size_bytes);
  };
  // In its first frame, a buffer may be filled by several draws, and read once they are done.
  const bool delay = allow_delay && entry.first_copy_frame < frame &&
                     IsComplete(entry.slots[entry.next_slot]) &&
                     std::ranges::none_of(ranges, is_shared);
  // A delay also requires the other slot to be complete. The next export to this destination
  // reuses that slot, and the delivery below has by then emptied it of pending data.
  if (!delay) command_processor_.AwaitAllSubmissions();
  DeliverMemExports();
}

void Readback::FinishOverwrittenMemExports() {
  if (!command_processor_.shared_memory().HasOverwrittenExports()) return;
  command_processor_.AwaitAllSubmissions();
  DeliverMemExports();
}

void Readback::FinishMemExports(u32 address, u32 length) {
  // The sums are 64-bit, so a range that ends at the top of the address space does not wrap. A
  // packet of 0x100 bytes at 0x1000 overlaps an export at 0x10FC but not one at 0x1100.
  const auto overlaps = [=](const PendingExport& pending) {
    const u64 start = u64{pending.range.base_address_dwords} * 4;
    return start < u64{address} + length && address < start + pending.range.size_bytes;
  };
  // The search starts at the newest export, because submissions complete in order: waiting for the
  // last overlapping one also covers the earlier ones.
  const auto last = std::find_if(pending_exports_.rbegin(), pending_exports_.rend(), overlaps);
  if (last == pending_exports_.rend()) return;
  command_processor_.CheckSubmissionFence(last->slot.copy_submission);
  DeliverMemExports();
}

void Readback::DeliverMemExports() {
  // Stops at the first incomplete copy, even if nothing behind it overlaps, to keep the order of
  // the exports.
  while (!pending_exports_.empty() && IsComplete(pending_exports_.front().slot)) {
    const auto& [range, slot, offset] = pending_exports_.front();
    command_processor_.shared_memory().EndExport(range.base_address_dwords * 4, range.size_bytes,
                                                 slot.mapping + offset);
    // The bindings above refer into the front element, so it can be removed only after EndExport
    // has read the mapping.
    pending_exports_.pop_front();
  }
}

Readback::Entry& Readback::UseEntry(Cache& cache, u32 address, u32 length) {
  // The address takes the upper 32 bits and the length the lower: 0x1000 and 0x200 give
  // 0x0000100000000200. An unknown key creates an entry with empty slots.
  Entry& entry = cache[u64{address} << 32 | length];
  entry.last_use_frame = command_processor_.current_frame();
  return entry;
}

void Readback::TrimReadbackBufferCache(Cache& cache) {
  for (auto entry = cache.begin(); entry != cache.end();) {
    // An entry last used in frame 100 stays through frame 160 and goes in frame 161. Above the
    // size limit, entries go regardless of their age until the limit is met.
    if (cache.size() <= kMaxCacheEntries &&
        entry->second.last_use_frame + kMaxIdleFrames >= command_processor_.current_frame()) {
      ++entry;
      continue;
    }
    // A copy of the previous frame may still be running.
    for (Slot& slot : entry->second.slots)
      command_processor_.ReleaseAfterCurrentSubmission(slot.buffer.Detach());
    entry = cache.erase(entry);
  }
}

bool Readback::EnsureBuffer(Slot& slot, u64 size) {
  if (slot.buffer && slot.buffer->GetDesc().Width >= size) return true;
  ComPtr<ID3D12Resource> buffer =
      CreateBuffer(command_processor_.provider(), D3D12_HEAP_TYPE_READBACK, size,
                   D3D12_RESOURCE_STATE_COPY_DEST);
  if (!buffer) {
    QEL_LOG_ERROR(log::gpu, "Failed to create a {} MB readback buffer", size / kMiB);
    return false;
  }
  const u8* mapping = MapBuffer<const u8>(*buffer);
  if (!mapping) {
    QEL_LOG_ERROR(log::gpu, "Failed to persistently map resolve readback buffer");
    return false;
  }
  command_processor_.ReleaseAfterCurrentSubmission(slot.buffer.Detach());
  // This also resets the submission to 0, so the new buffer does not count as complete before its
  // first copy.
  slot = {std::move(buffer), mapping};
  return true;
}

bool Readback::IsComplete(const Slot& slot) const {
  return slot.copy_submission && slot.copy_submission <= command_processor_.completed_submission();
}

void Readback::CopyFromSharedMemory(Slot& slot, Ranges ranges) {
  D3D12SharedMemory& shared_memory = command_processor_.shared_memory();
  // The state change has to be submitted before the copies are recorded, or they would read the
  // buffer in the wrong state.
  shared_memory.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
  command_processor_.SubmitBarriers();
  u64 offset = 0;
  for (const auto& [address_dwords, size] : ranges) {
    if (!size) continue;
    command_processor_.deferred_command_list().CopyBufferRegion(
        slot.buffer.Get(), offset, shared_memory.buffer(), u64{address_dwords} * 4, size);
    offset += size;
  }
  slot.copy_submission = command_processor_.current_submission();
}

bool Readback::EnsureDownscaleBuffer(u32 length) {
  const u64 size = BufferSizeFor(length);
  if (downscale_buffer_ && downscale_buffer_->GetDesc().Width >= size) return true;
  ComPtr<ID3D12Resource> buffer = CreateBuffer(
      command_processor_.provider(), D3D12_HEAP_TYPE_DEFAULT, size,
      D3D12_RESOURCE_STATE_UNORDERED_ACCESS, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  if (!buffer) {
    QEL_LOG_ERROR(log::gpu, "Failed to create a {} MB resolve downscale buffer", size / kMiB);
    return false;
  }
  // One buffer serves all scaled resolves and only grows. Commands already recorded may still use
  // the old one, so its release is deferred.
  command_processor_.ReleaseAfterCurrentSubmission(
      std::exchange(downscale_buffer_, buffer).Detach());
  return true;
}

bool Readback::CopyFromScaledMemory(Slot& slot, u32 address, u32 length, u32 pixel_size_log2) {
  D3D12TextureCache& texture_cache = command_processor_.texture_cache();
  const DownscaleConstants constants{texture_cache.draw_resolution_scale_x(),
                                     texture_cache.draw_resolution_scale_y(), pixel_size_log2,
                                     length, FLAGS_readback_resolve_half_pixel_offset_storage_()};
  // With 4-byte pixels a group covers 4096 bytes, so 5000 bytes need two groups.
  const u32 group_count = divide_round_up(length, kGroupPixels << pixel_size_log2);
  DescriptorHandlePair views[2];
  const auto& [source, dest] = views;
  // The resolve's own range starts at the destination texture, which can be before `address`.
  if (!downscale_pipeline_ || group_count > D3D12_CS_DISPATCH_MAX_THREAD_GROUPS_PER_DIMENSION ||
      !texture_cache.MakeScaledResolveRangeCurrent(address, length, kSourceElementSizeLog2) ||
      !EnsureDownscaleBuffer(length) ||
      !command_processor_.RequestOneUseSingleViewDescriptors(std::size(views), views)) {
    return false;
  }
  ID3D12Resource* const buffer = downscale_buffer_.Get();
  // The view and the transition below apply to the range that MakeScaledResolveRangeCurrent
  // selected, so no other range may be selected in between.
  texture_cache.CreateCurrentScaledResolveRangeUintPow2SRV(source.cpu, kSourceElementSizeLog2);
  util::CreateBufferRawUAV(command_processor_.device(), dest.cpu, buffer, length);
  texture_cache.TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  command_processor_.SubmitBarriers();

  DeferredCommandList& commands = command_processor_.deferred_command_list();
  command_processor_.SetExternalPipeline(downscale_pipeline_.Get());
  commands.SetComputeRootSignature(downscale_root_signature_.Get());
  commands.SetComputeRoot32BitConstants(kDownscaleConstants, sizeof(constants) / sizeof(u32),
                                        &constants, 0);
  commands.SetComputeRootDescriptorTable(kDownscaleSource, source.gpu);
  commands.SetComputeRootDescriptorTable(kDownscaleDest, dest.gpu);
  commands.Dispatch(group_count, 1, 1);

  // Besides changing the state, this barrier makes the copy wait for the shader's writes.
  command_processor_.PushTransitionBarrier(buffer, D3D12_RESOURCE_STATE_UNORDERED_ACCESS,
                                           D3D12_RESOURCE_STATE_COPY_SOURCE);
  command_processor_.SubmitBarriers();
  commands.CopyBufferRegion(slot.buffer.Get(), 0, buffer, 0, length);
  // Restores the state in which the buffer was created and which the next call expects. It may
  // stay queued, as that call submits barriers before its dispatch.
  command_processor_.PushTransitionBarrier(buffer, D3D12_RESOURCE_STATE_COPY_SOURCE,
                                           D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  slot.copy_submission = command_processor_.current_submission();
  return true;
}

// The buffer holds everything from the rectangle's first tile to its last. The guest may have
// changed the rest since, and in scaled memory there is nothing but what was resolved.
void Readback::WriteRectangle(const Slot& slot, const draw_util::ResolveInfo& resolve) const {
  const u32 start = resolve.copy_dest_extent_start;
  u8* const dest =
      TranslatePhysicalRange<u8>(memory_, start, resolve.copy_dest_extent_length, "Readback");
  if (!dest) return;
  // The pixels in each aligned 64 bytes.
  constexpr u32 kBlockBytes = 64;
  const u32 pixel_size = FormatInfo::Get(resolve.copy_dest_info.format)->bits_per_pixel / 8;
  // With 1, 2, 4 and 8 bytes per pixel, the blocks are 8x8, 8x4, 8x2 and 4x2 pixels, each 64
  // bytes.
  const u32 block_width = std::min(xenos::kResolveAlignmentPixels, 32 / pixel_size);
  const u32 block_height = kBlockBytes / pixel_size / block_width;
  const u32 width = resolve.coordinate_info.width_div_8 * xenos::kResolveAlignmentPixels;
  const u32 height = resolve.height_div_8 * xenos::kResolveAlignmentPixels;
  for (u32 y = 0; y < height; y += block_height) {
    for (u32 x = 0; x < width; x += block_width) {
      // The address calculation accounts for tiling, so neighbouring blocks can lie far apart. The
      // buffer starts at the same address as the extent, so one offset serves both sides.
      const u32 offset = resolve.GetCopyDestAddress(x, y) - start;
      std::memcpy(dest + offset, slot.mapping + offset, kBlockBytes);
    }
  }
}

}  // namespace qel::graphics::d3d12
