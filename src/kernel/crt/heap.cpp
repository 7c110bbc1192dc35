#include <qel/cvar.h>
#include <qel/kernel/crt_heap.h>
#include <qel/logging.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "kernel/crt/export.h"
#include "kernel/crt/o1heap.h"

QEL_DEFINE_FLAG(bool, qelcrt_heap_enable, false, "crt",
                "Enable o1heap-backed CRT heap for RtlAllocateHeap/Free/Size/ReAlloc")
    .lifecycle(qel::cvar::Lifecycle::InitOnly);
QEL_DEFINE_FLAG(uint32_t, qelcrt_heap_size_mb, 256, "crt", "Heap size in megabytes")
    .range(1, 2048)
    .lifecycle(qel::cvar::Lifecycle::InitOnly);

namespace qel::kernel::crt {
namespace {

constexpr u32 kMinimumSegment = 4 << 20;
// Few segments are searched faster than many.
constexpr u32 kMinimumGrowth = 64 << 20;
constexpr u32 kNoBlock = 0xFFFFFFFF;

enum LockState : u32 { kFree, kTaken, kAwaited };

}  // namespace

constinit QelHeap g_heap;

// In front of the caller's bytes, in host byte order: only the heap reads it.
struct QelHeap::BlockHeader {
  u64 size;
  u64 unused;

  u8* data() { return reinterpret_cast<u8*>(this + 1); }
};

QelHeap::Lock::Lock(const QelHeap& heap) : state_(heap.lock_state_) {
  constexpr int kAttempts = 100;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    u32 expected = kFree;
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
  const Lock lock(*this);
  memory_ = memory;
  membase_ = memory->virtual_membase();
  segment_size_ = std::max(size_bytes, kMinimumSegment);
  segments_.clear();
  if (!AllocateSegmentLocked(segment_size_)) return false;
  QEL_LOG_DEBUG(log::krnl, "qelcrt_heap: initialized with {} segment(s), capacity={}MB",
                segments_.size(), GetDiagnosticsLocked().capacity >> 20);
  return true;
}

bool QelHeap::AllocateSegmentLocked(u64 size) {
  if (!memory_) {
    QEL_LOG_ERROR(log::krnl, "qelcrt_heap: kernel memory is null during segment allocation");
    return false;
  }
  constexpr u32 kPageSize = 4096;
  u32 base;
  if (size > std::numeric_limits<u32>::max() ||
      !memory_->LookupHeapByType(false, kPageSize)
           ->Alloc(static_cast<u32>(size), kPageSize,
                   memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
                   memory::kMemoryProtectRead | memory::kMemoryProtectWrite, true, &base)) {
    QEL_LOG_ERROR(log::krnl, "qelcrt_heap: virtual heap allocation of {} bytes failed", size);
    return false;
  }
  const u32 end = base + static_cast<u32>(size);
  segments_.push_back({o1heapInit(GuestToHost(base), size), base, end});
  QEL_LOG_DEBUG(log::krnl, "qelcrt_heap: added segment guest=0x{:08X}-0x{:08X} size={}MB", base,
                end, size >> 20);
  return true;
}

u32 QelHeap::Alloc(u32 size, bool zero) { return Realloc(0, size, zero); }

u32 QelHeap::AllocLocked(u32 size) {
  const std::size_t amount = sizeof(BlockHeader) + size;
  void* block = nullptr;
  for (const HeapSegment& segment : segments_) {
    block = o1heapAllocate(segment.instance, amount);
    if (block) break;
  }
  if (!block) {
    const u64 growth = std::max<u64>({segment_size_, kMinimumGrowth, o1heapArenaSize(amount)});
    if (!AllocateSegmentLocked(growth)) {
      const HeapDiagnostics numbers = GetDiagnosticsLocked();
      QEL_LOG_WARN(log::krnl,
                   "qelcrt_RtlAllocateHeap: o1heapAllocate({}) failed (segments={}, capacity={}MB, "
                   "allocated={}MB, free={}MB, oom_count={}, invariants_ok={})",
                   size, segments_.size(), numbers.capacity >> 20, numbers.allocated >> 20,
                   (numbers.capacity - numbers.allocated) >> 20, numbers.oom_count,
                   std::ranges::all_of(segments_, o1heapCheckInvariants, &HeapSegment::instance));
      return 0;
    }
    block = o1heapAllocate(segments_.back().instance, amount);
  }
  auto* const header = static_cast<BlockHeader*>(block);
  *header = {size, 0};
  return HostToGuest(header->data());
}

void QelHeap::Free(u32 guest_address) {
  if (guest_address == 0) return;
  const Lock lock(*this);
  O1HeapInstance* instance;
  if (BlockHeader* const header = FindBlockLocked(guest_address, &instance)) {
    o1heapRelease(instance, header);
  } else {
    QEL_LOG_WARN(log::krnl, "qelcrt_RtlFreeHeap: skipping OOB ptr 0x{:08X}", guest_address);
  }
}

u32 QelHeap::Size(u32 guest_address) {
  const Lock lock(*this);
  O1HeapInstance* instance;
  const BlockHeader* const header = FindBlockLocked(guest_address, &instance);
  return header ? static_cast<u32>(header->size) : kNoBlock;
}

u32 QelHeap::Realloc(u32 guest_address, u32 size, bool zero) {
  size = std::max(size, 1u);
  u32 old_size = 0;
  u32 result;
  {
    const Lock lock(*this);
    result = ReallocLocked(guest_address, size, &old_size);
  }
  // The new bytes are the caller's already, so others need not wait for this.
  if (zero && result && size > old_size) {
    std::memset(GuestToHost(result) + old_size, 0, size - old_size);
  }
  return result;
}

u32 QelHeap::ReallocLocked(u32 guest_address, u32 size, u32* old_size) {
  if (guest_address == 0) return AllocLocked(size);
  O1HeapInstance* instance;
  BlockHeader* const header = FindBlockLocked(guest_address, &instance);
  if (!header) {
    QEL_LOG_WARN(log::krnl, "qelcrt_RtlReAllocateHeap: OOB ptr 0x{:08X}, treating as new alloc({})",
                 guest_address, size);
    return AllocLocked(size);
  }
  *old_size = static_cast<u32>(header->size);
  const std::size_t amount = sizeof(BlockHeader) + size;
  if (void* const block = o1heapReallocate(instance, header, amount)) {
    auto* const resized = static_cast<BlockHeader*>(block);
    resized->size = size;
    return HostToGuest(resized->data());
  }
  const u32 moved = AllocLocked(size);
  if (!moved) {
    QEL_LOG_WARN(log::krnl, "qelcrt_RtlReAllocateHeap: o1heapReallocate({}) failed", size);
    return 0;
  }
  std::memcpy(GuestToHost(moved), header->data(), std::min(*old_size, size));
  o1heapRelease(instance, header);
  return moved;
}

bool QelHeap::InHeap(u32 guest_address) const {
  const Lock lock(*this);
  return FindSegmentByGuestLocked(guest_address) != nullptr;
}

HeapDiagnostics QelHeap::GetDiagnostics() const {
  const Lock lock(*this);
  return GetDiagnosticsLocked();
}

HeapDiagnostics QelHeap::GetDiagnosticsLocked() const {
  HeapDiagnostics sum = {};
  for (const HeapSegment& segment : segments_) {
    const HeapDiagnostics numbers = o1heapReadDiagnostics(segment.instance);
    sum.capacity += numbers.capacity;
    sum.allocated += numbers.allocated;
    sum.allocated_peak += numbers.allocated_peak;
    sum.request_peak = std::max(sum.request_peak, numbers.request_peak);
    sum.oom_count += numbers.oom_count;
  }
  return sum;
}

const QelHeap::HeapSegment* QelHeap::FindSegmentByGuestLocked(u32 guest_address) const {
  for (const HeapSegment& segment : segments_) {
    if (guest_address >= segment.guest_base && guest_address < segment.guest_end) return &segment;
  }
  return nullptr;
}

QelHeap::BlockHeader* QelHeap::FindBlockLocked(u32 guest_address, O1HeapInstance** instance) const {
  // Blocks begin at multiples of 32, the first one behind the header of its fragment and its own.
  constexpr u32 kAlignment = 32;
  const HeapSegment* const segment = FindSegmentByGuestLocked(guest_address);
  if (!segment || guest_address % kAlignment != 0 ||
      guest_address < segment->guest_base + sizeof(O1HeapInstance) + kAlignment) {
    return nullptr;
  }
  auto* const header = reinterpret_cast<BlockHeader*>(GuestToHost(guest_address)) - 1;
  // Releasing twice would spoil the lists of free memory.
  if (!o1heapIsLive(header)) return nullptr;
  *instance = segment->instance;
  return header;
}

u32 QelHeap::HostToGuest(const void* host) const {
  return static_cast<u32>(static_cast<const u8*>(host) - membase_);
}

QelHeap& GetHeap() { return g_heap; }

bool InitHeap(u32 size_mb, memory::Memory* memory) { return g_heap.Init(size_mb << 20, memory); }

// The game's heaps are all this one, and only one of their flags means something here.
namespace {

constexpr u32 kZeroMemory = 0x8;

u32 RtlAllocateHeap_entry(u32 heap, u32 flags, u32 size) {
  return g_heap.Alloc(size, flags & kZeroMemory);
}

u32 RtlFreeHeap_entry(u32 heap, u32 flags, u32 address) {
  g_heap.Free(address);
  return 1;
}

u32 RtlSizeHeap_entry(u32 heap, u32 flags, u32 address) { return g_heap.Size(address); }

u32 RtlReAllocateHeap_entry(u32 heap, u32 flags, u32 address, u32 size) {
  return g_heap.Realloc(address, size, flags & kZeroMemory);
}

}  // namespace

QELCRT_EXPORT(RtlAllocateHeap)
QELCRT_EXPORT(RtlFreeHeap)
QELCRT_EXPORT(RtlSizeHeap)
QELCRT_EXPORT(RtlReAllocateHeap)

}  // namespace qel::kernel::crt
