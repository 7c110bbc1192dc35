/*
 * Checks when the host's buffer follows guest memory, by reading the buffer back and comparing it
 * word by word. HostCopy runs its work on the command processor's thread inside a submission. The
 * tests change guest memory either through Replay::Write32, which is noticed, or through
 * Unwatched, which is not. A word changed through Unwatched therefore stays different until its
 * page is uploaded for another reason.
 */
#include "graphics/d3d12/shared_memory.h"

#include <qel/thread/fence.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <catch2/catch_test_macros.hpp>
#include <catch2/generators/catch_generators.hpp>

#include "gpureplay/replay.h"
#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/graphics_system.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using Addresses = std::vector<u32>;

constexpr u32 kPage = 0x1000;
constexpr u32 kChunk = 16 << 20;
constexpr u32 kLastChunk = SharedMemory::kBufferSize - kChunk;

struct HostCopy {
  explicit HostCopy(const char* tiled)
      : replay({.variables = {{"d3d12_tiled_shared_memory", tiled}},
                .graphics_system = std::make_unique<D3D12GraphicsSystem>()}) {}

  // Returns only after the function has run, so the function may capture the caller's locals by
  // reference.
  void OnCommandThread(const std::function<void()>& function) {
    thread::Fence done;
    processor.CallInThread([&] {
      processor.BeginSubmission(false);
      function();
      done.Signal();
    });
    done.Wait();
  }

  // Requests a chunk and reads it back. Returns the addresses of the words that differ from guest
  // memory, or of the first few.
  Addresses FindDifferences(u32 chunk) {
    const auto desc = util::BufferDesc(kChunk);
    ComPtr<ID3D12Resource> readback;
    processor.device()->CreateCommittedResource(
        &util::kHeapPropertiesReadback, D3D12_HEAP_FLAG_NONE, &desc, D3D12_RESOURCE_STATE_COPY_DEST,
        nullptr, IID_PPV_ARGS(&readback));
    bool requested = false;
    OnCommandThread([&] {
      D3D12SharedMemory& shared = processor.shared_memory();
      // The request comes first, as it may upload pages into the buffer. The change to a copy
      // source is then submitted ahead of the copy that needs it.
      requested = shared.RequestRange(chunk, kChunk);
      shared.UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE);
      processor.SubmitBarriers();
      processor.deferred_command_list().CopyBufferRegion(readback.Get(), 0, shared.buffer(), chunk,
                                                         kChunk);
      // The copy must be complete before the words are read through Map.
      processor.CheckSubmissionFence(processor.current_submission());
    });
    // Checked here because a failed REQUIRE throws, and within the function that would happen on
    // the command thread.
    REQUIRE(requested);

    void* mapping;
    REQUIRE(SUCCEEDED(readback->Map(0, nullptr, &mapping)));
    const u32* const host = static_cast<const u32*>(mapping);
    const u32* const guest = &Unwatched(chunk);
    Addresses differences;
    for (u32 i = 0; i < kChunk / sizeof(u32) && differences.size() < 8; ++i) {
      if (host[i] != guest[i]) differences.push_back(chunk + i * sizeof(u32));
    }
    return differences;
  }

  // A write through this is not noticed, so it shows whether a page is uploaded again.
  u32& Unwatched(u32 address) { return *replay.memory().TranslatePhysical<u32*>(address); }

  // Must stay above processor, whose initializer uses it.
  gpureplay::Replay replay;
  D3D12CommandProcessor& processor = static_cast<D3D12CommandProcessor&>(
      *static_cast<GraphicsSystem&>(replay.graphics_system()).command_processor());
};

TEST_CASE("the host buffer mirrors all of guest memory, up to the last word") {
  HostCopy copy("true");
  for (u32 chunk = 0; chunk < SharedMemory::kBufferSize; chunk += kChunk) {
    for (u32 page_end = chunk + kPage; page_end <= chunk + kChunk; page_end += kPage) {
      // The last word of a page holds the address of the page's end, such as 0x1000 at 0xFFC, so a
      // page copied to a wrong place differs too. The words are written before the first request,
      // since later changes would go unnoticed.
      copy.Unwatched(page_end - sizeof(u32)) = page_end;
    }
    REQUIRE(copy.FindDifferences(chunk) == Addresses{});
  }
  CHECK(copy.replay.Errors().empty());
}

TEST_CASE("after a CPU write, only its block is uploaded again, short of the GPU's pages") {
  HostCopy copy(GENERATE("true", "false"));
  const auto page = [](u32 from_end) { return SharedMemory::kBufferSize - from_end * kPage; };
  REQUIRE(copy.FindDifferences(kLastChunk) == Addresses{});
  for (const u32 from_end : {65, 64, 1}) ++copy.Unwatched(page(from_end));
  copy.replay.Write32(SharedMemory::kBufferSize - sizeof(u32), 0x12345678);
  // The write to the last page brought pages 64 to 1 from the end up to date, a block of 256 KiB.
  // Page 65 lies just before the block and stays stale.
  CHECK(copy.FindDifferences(kLastChunk) == Addresses{page(65)});

  copy.OnCommandThread([&] { copy.processor.shared_memory().RangeWrittenByGpu(page(10), kPage); });
  for (const u32 from_end : {11, 10, 9}) ++copy.Unwatched(page(from_end));
  copy.replay.Write32(page(2), 1);
  // The upload for page 2 reaches back to page 9 and stops at page 10, which the GPU has written.
  // Page 11 is in the same block but beyond the GPU's page, so it stays stale as well.
  CHECK(copy.FindDifferences(kLastChunk) == Addresses{page(65), page(11), page(10)});
}

TEST_CASE("the GPU reads and writes pages that the guest has protected from its CPU") {
  HostCopy copy("true");
  memory::Memory& memory = copy.replay.memory();
  const u32 guard = SharedMemory::kBufferSize - 0x10000;
  const u32 window_address = 0xA0000000 + guard;
  memory::BaseHeap& window = *memory.LookupHeap(window_address);
  REQUIRE(window.Protect(window_address, 0x10000, 0));
  // Goes through the physical mapping, which the protection of the window leaves writable.
  copy.Unwatched(guard) = 0x12345678;
  CHECK(copy.FindDifferences(kLastChunk) == Addresses{});

  u32 old_protect;
  REQUIRE(window.Protect(window_address, 0x10000, memory::kMemoryProtectRead, &old_protect));
  // The upload must not have changed the guest's own protection.
  CHECK(old_protect == 0);
}

}  // namespace
}  // namespace qel::graphics::d3d12
