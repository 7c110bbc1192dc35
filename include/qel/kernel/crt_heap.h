#pragma once

#include <qel/types.h>

#include <atomic>
#include <vector>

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

// Where recompiled code allocates when its own heap routines were redirected to the runtime. There
// is one heap for the process. It hands out guest memory from segments, which it takes from the
// guest's virtual memory as it needs them and keeps until the process ends.
//
// Any thread may call it and free any block. Guest memory is touched under the lock, which is safe
// because nobody watches this part of it.
class QelHeap {
 public:
  // Begins anew with one segment. Blocks from before are forgotten.
  bool Init(u32 size_bytes, memory::Memory* memory);

  // The guest address of a block, or 0. A size of 0 counts as 1.
  u32 Alloc(u32 size, bool zero);
  void Free(u32 guest_address);
  // The size that was asked for, or 0xFFFFFFFF when there is no such block.
  u32 Size(u32 guest_address);
  // Gives 0, and leaves the block as it was, when there is no room. `zero` clears what was added.
  u32 Realloc(u32 guest_address, u32 size, bool zero);

  bool InHeap(u32 guest_address) const;
  HeapDiagnostics GetDiagnostics() const;

 private:
  struct HeapSegment {
    O1HeapInstance* instance;
    u32 guest_base;
    u32 guest_end;
  };
  struct BlockHeader;

  // A block is ready in less time than a thread takes to fall asleep, so who finds the lock taken
  // tries again for a while.
  class Lock {
   public:
    explicit Lock(const QelHeap& heap);
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

   private:
    std::atomic<u32>& state_;
  };

  // These want the lock.
  u32 AllocLocked(u32 size);
  u32 ReallocLocked(u32 guest_address, u32 size, u32* old_size);
  bool AllocateSegmentLocked(u64 size);
  HeapDiagnostics GetDiagnosticsLocked() const;
  const HeapSegment* FindSegmentByGuestLocked(u32 guest_address) const;
  // The block's header, or null when no block begins there; and its segment.
  BlockHeader* FindBlockLocked(u32 guest_address, O1HeapInstance** instance) const;

  u8* GuestToHost(u32 guest_address) const { return membase_ + guest_address; }
  u32 HostToGuest(const void* host) const;

  mutable std::atomic<u32> lock_state_ = 0;
  std::vector<HeapSegment> segments_;
  u8* membase_ = nullptr;
  u32 segment_size_ = 0;
  memory::Memory* memory_ = nullptr;
};

extern QelHeap g_heap;
QelHeap& GetHeap();

// Starts the heap. The game's application does it when the game's image says that it needs one.
bool InitHeap(u32 size_mb, memory::Memory* memory);

}  // namespace qel::kernel::crt
