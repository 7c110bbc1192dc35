/*
 * Compares the runtime's guest heap with malloc under a load that keeps the number of live blocks
 * constant. The steps are drawn beforehand, so that both heaps replay the same slots and sizes and
 * the random numbers are not part of the time. GuestHeap and HostHeap offer the same two calls,
 * which lets one template drive either. Guest memory and the runtime's heap must be initialized
 * before the first GuestHeap allocates.
 */
#include <fmt/core.h>
#include <qel/kernel/crt_heap.h>
#include <qel/ppc/context.h>
#include <qel/system/xmemory.h>

#include <atomic>
#include <cstdlib>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "bench.h"

QEL_EXTERN(qelcrt_RtlAllocateHeap);
QEL_EXTERN(qelcrt_RtlFreeHeap);

namespace qel::bench {
namespace {

// As recompiled code calls the runtime's heap.
struct GuestHeap {
  using Block = u32;
  // Each GuestHeap has registers of its own, so threads with separate heaps do not overwrite each
  // other's arguments.
  PPCContext ctx{};

  Block Allocate(u32 size) {
    // r3 is cleared every time because it still holds the block that the last allocation returned.
    ctx.r3.u64 = ctx.r4.u64 = 0;
    ctx.r5.u64 = size;
    qelcrt_RtlAllocateHeap(ctx, nullptr);
    return ctx.r3.u32;
  }
  void Free(Block block) {
    ctx.r5.u64 = block;
    qelcrt_RtlFreeHeap(ctx, nullptr);
  }
};

struct HostHeap {
  using Block = void*;
  Block Allocate(u32 size) { return std::malloc(size); }
  void Free(Block block) { std::free(block); }
};

struct Step {
  u32 slot;
  u32 size;
};

// Mostly small objects, now and then a buffer.
std::vector<Step> MakeSteps(u32 live_blocks) {
  // The fixed seed gives the same steps in every run of the benchmark.
  std::mt19937 random(live_blocks);
  std::vector<Step> steps(1 << 16);
  for (Step& step : steps) {
    // One size in 64 is drawn from up to 32 KiB, one in eight of the rest from up to 2 KiB, and
    // the others from up to 256 bytes. The 1 added below rules out empty blocks.
    const u32 limit = random() % 64 == 0 ? 0x8000 : random() % 8 == 0 ? 0x800 : 0x100;
    step.slot = static_cast<u32>(random() % live_blocks);
    step.size = static_cast<u32>(1 + random() % limit);
  }
  return steps;
}

// Replaces one of the live blocks at each step, and returns the average time of a replacement.
template <typename Heap>
double MeasureSteps(const std::vector<Step>& steps, u32 live_blocks) {
  Heap heap;
  std::vector<typename Heap::Block> blocks(live_blocks);
  // There are 65,536 steps, so with 100,000 live blocks the sizes repeat: block 65,536 gets that
  // of step 0.
  for (u32 i = 0; i < live_blocks; ++i) blocks[i] = heap.Allocate(steps[i % steps.size()].size);
  std::size_t next = 0;
  const double time = Measure([&] {
    const Step& step = steps[next++ % steps.size()];
    // Freeing first keeps the live count from rising above live_blocks.
    heap.Free(blocks[step.slot]);
    blocks[step.slot] = heap.Allocate(step.size);
  });
  for (const auto block : blocks) heap.Free(block);
  return time;
}

// The same on several threads at once, each with blocks of its own.
template <typename Heap>
double MeasureThreads(const std::vector<Step>& steps, u32 live_blocks) {
  constexpr int kThreads = 8;
  std::atomic<double> sum = 0;
  {
    // The inner scope joins the threads, so that sum is complete when it is read.
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i) {
      threads.emplace_back([&] { sum += MeasureSteps<Heap>(steps, live_blocks); });
    }
  }
  // This is the time one thread waits for a replacement, not the time per replacement of all
  // threads together. A heap that scales perfectly would show its single-threaded figure.
  return sum / kThreads;
}

}  // namespace

void guest_heap() {
  memory::Memory memory;
  if (!memory.Initialize() || !kernel::crt::InitHeap(256, &memory)) std::abort();
  for (const u32 live_blocks : {10u, 1000u, 10'000u, 100'000u}) {
    const auto steps = MakeSteps(live_blocks);
    Print(fmt::format("guest block replaced, {} live", live_blocks).c_str(),
          MeasureSteps<GuestHeap>(steps, live_blocks), "malloc",
          MeasureSteps<HostHeap>(steps, live_blocks));
  }
  for (const u32 live_blocks : {1000u, 10'000u}) {
    const auto steps = MakeSteps(live_blocks);
    Print(fmt::format("the same on 8 threads, {} live each", live_blocks).c_str(),
          MeasureThreads<GuestHeap>(steps, live_blocks), "malloc",
          MeasureThreads<HostHeap>(steps, live_blocks));
  }
}

}  // namespace qel::bench
