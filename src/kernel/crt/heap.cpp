/*
 * Serves the game's heap calls from segments of guest memory, each run by its own o1heap instance.
 * A new request first tries the cache that the thread's number selects; if that has no fitting
 * block, the segments are searched under lock_state_, then the caches are emptied into them, and
 * at last a segment is added. A freed block goes to the freeing thread's cache while that has
 * room, otherwise back to its segment. Where both locks are held, lock_state_ is taken before a
 * cache's lock. Init has to come first, because it sets the guest memory and the base address for
 * converting pointers.
 */
#include <qel/cvar.h>
#include <qel/kernel/crt_heap.h>
#include <qel/logging.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <utility>

#include "kernel/crt/export.h"
#include "kernel/crt/o1heap.h"

QEL_DEFINE_FLAG(bool, qelcrt_heap_enable, false, "crt",
                "Enable o1heap-backed CRT heap for RtlAllocateHeap/Free/Size/ReAlloc")
    .lifecycle(qel::cvar::Lifecycle::InitOnly);
// InitHeap shifts this by 20 in 32 bits, so 2048 gives 0x80000000, which still fits. Values below
// 4 are raised by Init to kMinimumSegment.
QEL_DEFINE_FLAG(uint32_t, qelcrt_heap_size_mb, 256, "crt", "Heap size in megabytes")
    .range(1, 2048)
    .lifecycle(qel::cvar::Lifecycle::InitOnly);

namespace qel::kernel::crt {
namespace {

constexpr u32 kPageSize = 4096;
constexpr u32 kMinimumSegment = 4 << 20;
// Few segments are searched faster than many.
constexpr u32 kMinimumGrowth = 64 << 20;
constexpr u32 kNoBlock = 0xFFFFFFFF;
// No live block can have this size, since sizes come from 32-bit requests and the field has 64
// bits.
constexpr u64 kFreed = ~u64{0};  // Where the header of a live block has its size.

// kAwaited means that a thread may be sleeping on the lock, so that the owner has to wake one when
// it leaves. With kTaken it can skip that call.
enum LockState : u32 { kFree, kTaken, kAwaited };

// From 1 on, once the thread has used the heap. The access model spares a call for each use.
[[gnu::tls_model("initial-exec")]] constinit thread_local u32 thread_number = 0;

}  // namespace

constinit QelHeap g_heap;

// In front of the caller's bytes, in host byte order: only the heap reads it.
struct QelHeap::BlockHeader {
  // The size that the caller asked for, not the larger one of the fragment. Size reports it, and
  // Realloc starts zeroing there.
  u64 size;
  BlockHeader* next;  // In a cache. Null for live blocks.

  u8* data() { return reinterpret_cast<u8*>(this + 1); }
};

// Spins for a short while, then sleeps. A thread that has slept takes the lock as kAwaited, not
// kTaken, because it can't know whether others still sleep. At worst this costs one needless
// wake-up; with kTaken a sleeper could be forgotten.
QelHeap::Lock::Lock(std::atomic<u32>& state) : state_(state) {
  constexpr int kAttempts = 100;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    u32 expected = kFree;
    // The plain load comes first so that spinning threads only read the cache line, and try to
    // write it only when the lock looks free.
    if (state_.load(std::memory_order_relaxed) == kFree &&
        state_.compare_exchange_weak(expected, kTaken, std::memory_order_acquire)) {
      return;
    }
    __builtin_ia32_pause();
  }
  while (state_.exchange(kAwaited, std::memory_order_acquire) != kFree) state_.wait(kAwaited);
}

QelHeap::Lock::~Lock() {
  if (state_.exchange(kFree, std::memory_order_release) == kAwaited) state_.notify_one();
}

bool QelHeap::Init(u32 size_bytes, memory::Memory* memory) {
  if (!memory) {
    QEL_LOG_ERROR(log::krnl, "qelcrt_heap: memory is null");
    return false;
  }
  if (!memory->virtual_membase()) {
    QEL_LOG_ERROR(log::krnl, "qelcrt_heap: virtual_membase is null");
    return false;
  }
  const Lock lock(lock_state_);
  memory_ = memory;
  membase_ = memory->virtual_membase();
  segment_size_ = std::max(size_bytes, kMinimumSegment);
  // The old segments are forgotten, not released. Blocks in the caches belong to them, so the
  // lists are dropped below without freeing each block.
  segment_count_ = 0;
  for (Cache& cache : caches_) {
    const Lock cache_lock(cache.lock_state);
    cache.blocks = {};
    cache.counts = {};
  }
  if (!AllocateSegmentLocked(segment_size_)) return false;
  // The Locked variant is needed here: GetDiagnostics would wait for the lock that this thread
  // already holds.
  QEL_LOG_DEBUG(log::krnl, "qelcrt_heap: initialized with {} segment(s), capacity={}MB",
                segment_count_.load(), GetDiagnosticsLocked().capacity >> 20);
  return true;
}

bool QelHeap::AllocateSegmentLocked(u64 size) {
  if (!memory_) {
    QEL_LOG_ERROR(log::krnl,
                  "qelcrt_heap: kernel memory is null during segment allocation. If only a library "
                  "of the game uses this heap, start the game with --qelcrt_heap_enable");
    return false;
  }
  u32 base;
  // The size is checked before the cast. A request just under 4 GiB needs a fragment of 4 GiB plus
  // the instance, which 32 bits can't hold.
  if (size > std::numeric_limits<u32>::max() ||
      !memory_->LookupHeapByType(false, kPageSize)
           ->Alloc(static_cast<u32>(size), kPageSize,
                   memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
                   memory::kMemoryProtectRead | memory::kMemoryProtectWrite, true, &base)) {
    QEL_LOG_ERROR(log::krnl, "qelcrt_heap: virtual heap allocation of {} bytes failed", size);
    return false;
  }
  const u32 end = base + static_cast<u32>(size);
  // The entry is filled in before the count goes up, because Free and Size search the segments
  // without lock_state_ and read only as many as the count says.
  segments_[segment_count_] = {o1heapInit(GuestToHost(base), size), base, end};
  ++segment_count_;
  QEL_LOG_DEBUG(log::krnl, "qelcrt_heap: added segment guest=0x{:08X}-0x{:08X} size={}MB", base,
                end, size >> 20);
  return true;
}

u32 QelHeap::Alloc(u32 size, bool zero) { return Realloc(0, size, zero); }

// Threads are spread over the caches in the order of their first requests.
QelHeap::Cache& QelHeap::OwnCache() {
  static std::atomic<u32> thread_count = 0;
  // 0 means that the thread has no number yet, hence the increment before the value is used. With
  // more threads than caches some share one, which is why each cache has a lock.
  if (!thread_number) thread_number = ++thread_count;
  return caches_[thread_number % caches_.size()];
}

// Expects a power of two, as fragment sizes are. Four times kSmallest gives index 2. A size below
// kSmallest divides to 0, for which countr_zero returns 64.
int QelHeap::Cache::IndexOf(u64 size) { return std::countr_zero(size / kSmallest); }

// Each list holds fragments of one size, so its first block fits without a search. A request of
// 100 bytes becomes 116 with the block header and 132 with the fragment's, and so looks in the
// list for 256. Returns 0 when the size isn't cached or the list is empty; the caller then goes to
// the segments.
u32 QelHeap::AllocCached(u32 size) {
  const int index = Cache::IndexOf(o1heapFragmentSizeFor(sizeof(BlockHeader) + size));
  if (index >= Cache::kSizes) return 0;
  Cache& cache = OwnCache();
  const Lock lock(cache.lock_state);
  BlockHeader* const header = cache.blocks[index];
  if (!header) return 0;
  cache.blocks[index] = header->next;
  --cache.counts[index];
  *header = {size, nullptr};
  return HostToGuest(header->data());
}

// The block stays in use as far as its o1heap instance knows, so it isn't merged with its
// neighbours. Only kFreed in its header shows that it has no owner. Returns false if the caller
// must release it to the segment.
bool QelHeap::FreeCached(BlockHeader* header) {
  // The header's own size may have been damaged by the game.
  const u64 size = o1heapFragmentSizeOf(FindSegmentByGuest(HostToGuest(header))->instance, header);
  const int index = Cache::IndexOf(size);
  if (index >= Cache::kSizes) return false;
  // Small blocks are limited by count, large ones by total bytes. A size above kMaximumBytes gives
  // a limit of 0, so it is refused at once.
  const u64 limit = std::min(Cache::kMaximumCount, Cache::kMaximumBytes / size);
  Cache& cache = OwnCache();
  const Lock lock(cache.lock_state);
  // Equality is enough: the limit is the same for every block in a list, and the count rises by
  // one at a time under the lock.
  if (cache.counts[index] == limit) return false;
  header->next = cache.blocks[index];
  cache.blocks[index] = header;
  ++cache.counts[index];
  return true;
}

// Returns whether they held anything.
bool QelHeap::EmptyCachesLocked() {
  bool found = false;
  for (Cache& cache : caches_) {
    const Lock lock(cache.lock_state);
    for (BlockHeader*& blocks : cache.blocks) {
      // The list must advance before the block is released, because o1heap writes its own
      // free-list links over the block header, `next` included.
      found |= blocks != nullptr;
      while (blocks) FreeLocked(std::exchange(blocks, blocks->next));
    }
    cache.counts = {};
  }
  return found;
}

void QelHeap::FreeLocked(BlockHeader* header) {
  o1heapRelease(FindSegmentByGuest(HostToGuest(header))->instance, header);
}

// Takes the first segment that can serve the request. Each one that can't raises its own
// oom_count, so that sum also contains requests which a later segment served.
void* QelHeap::AllocFromSegmentsLocked(std::size_t amount) {
  for (const HeapSegment& segment : segments()) {
    if (void* const block = o1heapAllocate(segment.instance, amount)) return block;
  }
  return nullptr;
}

u32 QelHeap::AllocLocked(u32 size) {
  const std::size_t amount = sizeof(BlockHeader) + size;
  void* block = AllocFromSegmentsLocked(amount);
  // Released blocks merge with free neighbours, so emptying the caches can make room even for a
  // request larger than any cached block. The second search is pointless if they were empty.
  if (!block && EmptyCachesLocked()) block = AllocFromSegmentsLocked(amount);
  if (!block) {
    // A request of 100 MiB needs a fragment of 128 MiB plus the instance, so `needed` exceeds the
    // 64 MiB minimum. With a configured size of 256 MiB the new segment takes that, if there is
    // room for it.
    const u64 needed = std::max<u64>(kMinimumGrowth, o1heapArenaSize(amount));
    // The guest's memory may have less left than the configured size.
    const bool takes_configured_size =
        segment_size_ > needed &&
        memory_->LookupHeapByType(false, kPageSize)->HasRoomFor(segment_size_);
    if (!AllocateSegmentLocked(takes_configured_size ? segment_size_ : needed)) {
      const HeapDiagnostics numbers = GetDiagnosticsLocked();
      QEL_LOG_WARN(log::krnl,
                   "qelcrt_RtlAllocateHeap: o1heapAllocate({}) failed (segments={}, capacity={}MB, "
                   "allocated={}MB, free={}MB, oom_count={}, invariants_ok={})",
                   size, segment_count_.load(), numbers.capacity >> 20, numbers.allocated >> 20,
                   (numbers.capacity - numbers.allocated) >> 20, numbers.oom_count,
                   std::ranges::all_of(segments(), o1heapCheckInvariants, &HeapSegment::instance));
      return 0;
    }
    // Can't fail: either size chosen above is at least o1heapArenaSize(amount), and the segment is
    // still empty.
    block = o1heapAllocate(segments().back().instance, amount);
  }
  auto* const header = static_cast<BlockHeader*>(block);
  *header = {size, nullptr};
  return HostToGuest(header->data());
}

// The exchange both tests and marks the block, so only one of several callers gets past it. The
// mark stays while the block is in a cache, which makes a later second free fail in FindBlock.
void QelHeap::Free(u32 guest_address) {
  if (guest_address == 0) return;
  BlockHeader* const header = FindBlock(guest_address);
  // Of two threads that free the same block one must be refused.
  if (!header || std::atomic_ref(header->size).exchange(kFreed) == kFreed) {
    QEL_LOG_WARN(log::krnl, "qelcrt_RtlFreeHeap: skipping OOB ptr 0x{:08X}", guest_address);
    return;
  }
  if (FreeCached(header)) return;
  const Lock lock(lock_state_);
  FreeLocked(header);
}

u32 QelHeap::Size(u32 guest_address) {
  const BlockHeader* const header = FindBlock(guest_address);
  // The size as requested, except that a request for 0 bytes reports 1, since Realloc raised it.
  return header ? static_cast<u32>(header->size) : kNoBlock;
}

// Serves new and existing blocks alike; address 0 asks for a new one. AllocCached has given up its
// cache's lock before lock_state_ is taken, which keeps the lock order.
u32 QelHeap::Realloc(u32 guest_address, u32 size, bool zero, bool in_place) {
  size = std::max(size, 1u);
  u32 old_size = 0;
  u32 result = guest_address == 0 ? AllocCached(size) : 0;
  if (!result) {
    const Lock lock(lock_state_);
    result = ReallocLocked(guest_address, size, in_place, &old_size);
  }
  // The new bytes are the caller's already, so others need not wait for this.
  if (zero && result && size > old_size) {
    std::memset(GuestToHost(result) + old_size, 0, size - old_size);
  }
  return result;
}

u32 QelHeap::ReallocLocked(u32 guest_address, u32 size, bool in_place, u32* old_size) {
  if (guest_address == 0) return AllocLocked(size);
  BlockHeader* const header = FindBlock(guest_address);
  if (!header) {
    // The caller has forbidden a move, so a new block at another address would be no answer.
    if (in_place) return 0;
    QEL_LOG_WARN(log::krnl, "qelcrt_RtlReAllocateHeap: OOB ptr 0x{:08X}, treating as new alloc({})",
                 guest_address, size);
    return AllocLocked(size);
  }
  *old_size = static_cast<u32>(header->size);
  const std::size_t amount = sizeof(BlockHeader) + size;
  O1HeapInstance* const instance = FindSegmentByGuest(guest_address)->instance;
  // The block header lies inside the o1heap block and moves along with the caller's bytes, so only
  // its size has to be updated. From 100 to 150 bytes nothing else changes: both need a fragment
  // of 256.
  if (void* const block = o1heapReallocate(instance, header, amount, !in_place)) {
    auto* const resized = static_cast<BlockHeader*>(block);
    resized->size = size;
    return HostToGuest(resized->data());
  }
  if (in_place) return 0;
  // The block's own segment couldn't hold it. AllocLocked also tries the others, the cached blocks
  // and a new segment. The old block is released only after the copy, so on failure the caller
  // still has it intact.
  const u32 moved = AllocLocked(size);
  if (!moved) {
    QEL_LOG_WARN(log::krnl, "qelcrt_RtlReAllocateHeap: o1heapReallocate({}) failed", size);
    return 0;
  }
  std::memcpy(GuestToHost(moved), header->data(), std::min(*old_size, size));
  FreeLocked(header);
  return moved;
}

bool QelHeap::InHeap(u32 guest_address) const {
  return FindSegmentByGuest(guest_address) != nullptr;
}

HeapDiagnostics QelHeap::GetDiagnostics() {
  const Lock lock(lock_state_);
  // Cached blocks count as allocated in their instances, so they are released first to leave only
  // what the game holds.
  EmptyCachesLocked();
  return GetDiagnosticsLocked();
}

HeapDiagnostics QelHeap::GetDiagnosticsLocked() const {
  HeapDiagnostics sum = {};
  for (const HeapSegment& segment : segments()) {
    const HeapDiagnostics numbers = o1heapReadDiagnostics(segment.instance);
    sum.capacity += numbers.capacity;
    sum.allocated += numbers.allocated;
    // Segments may have peaked at different times, so this sum is an upper bound for the heap as a
    // whole.
    sum.allocated_peak += numbers.allocated_peak;
    sum.request_peak = std::max(sum.request_peak, numbers.request_peak);
    sum.oom_count += numbers.oom_count;
  }
  return sum;
}

std::span<const QelHeap::HeapSegment> QelHeap::segments() const {
  return {segments_.data(), segment_count_};
}

const QelHeap::HeapSegment* QelHeap::FindSegmentByGuest(u32 guest_address) const {
  for (const HeapSegment& segment : segments()) {
    if (guest_address >= segment.guest_base && guest_address < segment.guest_end) return &segment;
  }
  return nullptr;
}

// Returns null unless the address can be that of a live block. The instance takes 576 bytes and
// the two headers 16 each, so in a segment at 0x40000000 the first possible address is 0x40000260.
// The range is checked before the headers are read, as they lie just below the address.
QelHeap::BlockHeader* QelHeap::FindBlock(u32 guest_address) const {
  // Blocks are aligned to 32 bytes. The first one follows the instance, its fragment's header and
  // its own header.
  constexpr u32 kAlignment = 32;
  const HeapSegment* const segment = FindSegmentByGuest(guest_address);
  if (!segment || guest_address % kAlignment != 0 ||
      guest_address < segment->guest_base + sizeof(O1HeapInstance) + kAlignment) {
    return nullptr;
  }
  auto* const header = reinterpret_cast<BlockHeader*>(GuestToHost(guest_address)) - 1;
  // Releasing twice would spoil the lists of free memory.
  return o1heapIsLive(header) && header->size != kFreed ? header : nullptr;
}

// The inverse of GuestToHost. It holds for headers as well as for the caller's bytes, since both
// lie in guest memory.
u32 QelHeap::HostToGuest(const void* host) const {
  return static_cast<u32>(static_cast<const u8*>(host) - membase_);
}

QelHeap& GetHeap() { return g_heap; }

bool InitHeap(u32 size_mb, memory::Memory* memory) { return g_heap.Init(size_mb << 20, memory); }

// All heap handles of the game refer to this heap, and only two of the flags have an effect.
namespace {

constexpr u32 kZeroMemory = 0x8;
constexpr u32 kReallocInPlaceOnly = 0x10;

u32 RtlAllocateHeap_entry(u32 heap, u32 flags, u32 size) {
  return g_heap.Alloc(size, flags & kZeroMemory);
}

// Reports success even for an address that Free has refused.
u32 RtlFreeHeap_entry(u32 heap, u32 flags, u32 address) {
  g_heap.Free(address);
  return 1;
}

u32 RtlSizeHeap_entry(u32 heap, u32 flags, u32 address) { return g_heap.Size(address); }

u32 RtlReAllocateHeap_entry(u32 heap, u32 flags, u32 address, u32 size) {
  return g_heap.Realloc(address, size, flags & kZeroMemory, flags & kReallocInPlaceOnly);
}

}  // namespace

QELCRT_EXPORT(RtlAllocateHeap)
QELCRT_EXPORT(RtlFreeHeap)
QELCRT_EXPORT(RtlSizeHeap)
QELCRT_EXPORT(RtlReAllocateHeap)

}  // namespace qel::kernel::crt
