#pragma once

#include <qel/cvar.h>
#include <qel/types.h>

#include <array>
#include <atomic>
#include <span>

QEL_DECLARE_FLAG(bool, qelcrt_heap_enable);
QEL_DECLARE_FLAG(u32, qelcrt_heap_size_mb);

namespace qel::memory {
class Memory;
}

namespace qel::kernel::crt {

struct O1HeapInstance;

// How full the heap is, in bytes; the last number counts requests that found no room in a segment.
struct HeapDiagnostics {
  u64 capacity;
  u64 allocated;
  u64 allocated_peak;
  u64 request_peak;
  u64 oom_count;
};

// The allocator for recompiled code whose own heap routines are redirected to the runtime. There is
// one heap per process. It allocates segments from the guest's virtual memory on demand and keeps
// them until the process ends.
//
// Any thread may call it and free any block. Guest memory is accessed under locks, which is safe
// because this part of it is never watched.
class QelHeap {
 public:
  // Starts again with one segment. Earlier blocks become invalid.
  bool Init(u32 size_bytes, memory::Memory* memory);

  // The guest address of a block, or 0. A size of 0 counts as 1.
  [[nodiscard]] u32 Alloc(u32 size, bool zero);
  void Free(u32 guest_address);
  // The requested size, or 0xFFFFFFFF when there is no such block.
  u32 Size(u32 guest_address);
  // Returns 0, and leaves the block as it was, when there is no room. `zero` clears what was added.
  // With `in_place` there must be room where the block is.
  u32 Realloc(u32 guest_address, u32 size, bool zero, bool in_place = false);

  bool InHeap(u32 guest_address) const;
  HeapDiagnostics GetDiagnostics();

 private:
  struct HeapSegment {
    O1HeapInstance* instance;
    u32 guest_base;
    u32 guest_end;
  };
  struct BlockHeader;

  // A block is ready in less time than a thread takes to fall asleep, so who finds a lock taken
  // tries again for a while.
  class Lock {
   public:
    explicit Lock(std::atomic<u32>& state);
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

   private:
    std::atomic<u32>& state_;
  };

  // Small blocks that were freed and wait for the next request of their size: threads would spend
  // most of their time on passing the heap from one processor to the next otherwise. For the
  // segments they are in use. A thread always takes the same cache.
  struct alignas(64) Cache {
    // The sizes of fragments, each twice as large as the one before.
    static constexpr u32 kSmallest = 64;
    static constexpr int kSizes = 10;
    static int IndexOf(u64 size);
    // Of one size.
    static constexpr u64 kMaximumCount = 128;
    static constexpr u64 kMaximumBytes = 256 << 10;

    std::atomic<u32> lock_state = 0;
    std::array<BlockHeader*, kSizes> blocks = {};
    std::array<u32, kSizes> counts = {};
  };

  Cache& OwnCache();
  // A block of that size from the thread's cache, or 0.
  [[nodiscard]] u32 AllocCached(u32 size);
  // Whether the thread's cache has taken the block.
  bool FreeCached(BlockHeader* header);

  // These require the heap's lock, which is taken before that of a cache.
  [[nodiscard]] u32 AllocLocked(u32 size);
  [[nodiscard]] void* AllocFromSegmentsLocked(std::size_t amount);
  u32 ReallocLocked(u32 guest_address, u32 size, bool in_place, u32* old_size);
  void FreeLocked(BlockHeader* header);
  bool EmptyCachesLocked();
  [[nodiscard]] bool AllocateSegmentLocked(u64 size);
  HeapDiagnostics GetDiagnosticsLocked() const;

  std::span<const HeapSegment> segments() const;
  const HeapSegment* FindSegmentByGuest(u32 guest_address) const;
  // The block's header, or null when there is no block at that address.
  BlockHeader* FindBlock(u32 guest_address) const;

  u8* GuestToHost(u32 guest_address) const { return membase_ + guest_address; }
  u32 HostToGuest(const void* host) const;

  std::atomic<u32> lock_state_ = 0;
  std::array<Cache, 16> caches_;
  // Only ever added to, so that nobody needs the lock for those that are there. The guest's memory
  // has no room for more.
  std::array<HeapSegment, 32> segments_ = {};
  std::atomic<u32> segment_count_ = 0;
  u8* membase_ = nullptr;
  u32 segment_size_ = 0;
  memory::Memory* memory_ = nullptr;
};

extern QelHeap g_heap;
QelHeap& GetHeap();

// Creates the heap. The game's application calls it when the image's description requests a heap.
bool InitHeap(u32 size_mb, memory::Memory* memory);

}  // namespace qel::kernel::crt
