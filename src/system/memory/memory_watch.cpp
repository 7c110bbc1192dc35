// Notifications to devices about guest memory accesses: ranges of registers, and callbacks for
// written physical memory. Both start with a host fault, handled by MMIOHandler.

#include <qel/logging.h>
#include <qel/system/mmio_handler.h>
#include <qel/system/xmemory.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <utility>

namespace qel::memory {
namespace {

using thread::global_critical_region;

bool IsWritable(u32 protect) { return ToPageAccess(protect) == PageAccess::kReadWrite; }

// Whether the guest may write there, or could when it allocated the page.
bool CouldWrite(const BaseHeap& heap, u32 address, u32* out_protect) {
  HeapAllocationInfo info{};
  heap.QueryRegionInfo(address, &info);
  *out_protect = info.protect;
  // A page that the guest committed as read-write and later made read-only still passes, through
  // allocation_protect. A page that is not committed has to pass on its current protection alone.
  return IsWritable(info.protect) ||
         (info.state & kMemoryAllocationCommit && IsWritable(info.allocation_protect));
}

}  // namespace

// Commits the range without host access, so that a guest load or store there faults and reaches
// MMIOHandler, which calls read or write with the context. When the pages cannot be set up, no
// range is registered. The lookup compares an address under mask with virtual_address, so
// virtual_address must not have bits outside mask, or nothing will match.
bool Memory::AddVirtualMappedRange(u32 virtual_address, u32 mask, u32 size, void* context,
                                   runtime::MMIOReadCallback read,
                                   runtime::MMIOWriteCallback write) {
  if (!memory::AllocFixed(TranslateVirtual(virtual_address), size, AllocationType::kCommit,
                          PageAccess::kNoAccess)) {
    QEL_LOG_ERROR(log::sys, "Unable to map range; commit/protect failed");
    return false;
  }
  return mmio_handler_->RegisterRange(virtual_address, mask, size, context, read, write);
}

runtime::MMIORange* Memory::LookupVirtualMappedRange(u32 virtual_address) {
  return mmio_handler_->LookupRange(virtual_address);
}

// The handle is the address of a separately allocated entry, so it stays valid while the list
// grows, until it is passed to the unregister call.
void* Memory::RegisterPhysicalMemoryInvalidationCallback(
    PhysicalMemoryInvalidationCallback callback, void* callback_context) {
  const auto global_lock = global_critical_region::Acquire();
  return invalidation_callbacks_
      .emplace_back(
          std::make_unique<InvalidationCallback>(InvalidationCallback{callback, callback_context}))
      .get();
}

// An unknown handle removes nothing. Callbacks run under the same region, so once this returns, no
// other thread is still inside the removed one.
void Memory::UnregisterPhysicalMemoryInvalidationCallback(void* callback_handle) {
  const auto global_lock = global_critical_region::Acquire();
  std::erase_if(invalidation_callbacks_,
                [callback_handle](const auto& entry) { return entry.get() == callback_handle; });
}

// The three windows show the same physical memory through different guest addresses, and each has
// its own host pages and watches. A write has to fault whichever window it comes through.
void Memory::EnablePhysicalMemoryAccessCallbacks(u32 physical_address, u32 length,
                                                 bool enable_invalidation_notifications,
                                                 bool enable_data_providers) {
  for (PhysicalHeap* heap : {&vA0000000_, &vC0000000_, &vE0000000_}) {
    heap->EnableAccessCallbacks(physical_address, length, enable_invalidation_notifications,
                                enable_data_providers);
  }
}

bool Memory::TriggerPhysicalMemoryCallbacks(std::unique_lock<std::recursive_mutex> global_lock,
                                            u32 virtual_address, u32 length, bool is_write,
                                            bool unwatch_exact_range, bool unprotect) {
  PhysicalHeap* const window = LookupWindow(virtual_address);
  return window && window->TriggerCallbacks(std::move(global_lock), virtual_address, length,
                                            is_write, unwatch_exact_range, unprotect);
}

// Intersects the ranges that the devices return, so that one device cannot give up a watch another
// still needs. Ranges 0x10000 to 0x1FFFF and 0x18000 to 0x27FFF leave 0x18000 to 0x1FFFF. Without
// callbacks the result is the whole address space, and with disjoint ranges first ends up above
// last, which PhysicalHeap::TriggerCallbacks corrects. A callback must not register or unregister:
// the region is recursive and would let it change the list under this loop.
Memory::UnneededRange Memory::CallInvalidationCallbacks(PhysicalRange written, bool exact) {
  u32 first = 0;
  u32 last = 0xFFFFFFFF;
  for (const auto& entry : invalidation_callbacks_) {
    const auto [start, length] =
        entry->callback(entry->context, written.start, written.length, exact);
    first = std::max(first, start);
    // The sum is made in 64 bits, so a range that reaches past 4 GiB is cut at 0xFFFFFFFF instead
    // of wrapping to a low address. An empty range counts as one byte, which keeps its end from
    // falling below its start.
    last = u32(std::min<u64>(last, u64{start} + std::max(length, 1u) - 1));
  }
  return {first, last};
}

void Memory::GiveUpWatches() {
  static bool logged = false;  // under the global critical region
  if (!std::exchange(logged, true)) {
    QEL_LOG_WARN(log::sys,
                 "The host cannot protect more pages one by one, so all watched memory counts as "
                 "written; a higher vm.max_map_count avoids this");
  }
  // Dropping watches silently would leave devices with outdated copies, so each window reports its
  // watched pages before it opens them.
  for (PhysicalHeap* heap : {&vA0000000_, &vC0000000_, &vE0000000_}) heap->TriggerAllCallbacks();
}

u32 Memory::HostToGuestVirtualThunk(const void* context, const void* host_address) {
  return static_cast<const Memory*>(context)->HostToGuestVirtual(host_address);
}

bool Memory::AccessViolationCallbackThunk(std::unique_lock<std::recursive_mutex> global_lock,
                                          void* context, void* host_address, bool is_write) {
  return static_cast<Memory*>(context)->AccessViolationCallback(std::move(global_lock),
                                                                host_address, is_write);
}

// Returns true when the page has been opened and the faulting instruction can run again, false
// when the fault is a real error. Watches are tried first, then a leftover protection.
bool Memory::AccessViolationCallback(std::unique_lock<std::recursive_mutex> global_lock,
                                     void* host_address, bool is_write) {
  // Held in a local until the function returns, so that no other thread changes watches between
  // the checks and the final Protect. TriggerCallbacks takes the region a second time, which its
  // recursive mutex permits.
  const auto lock = std::move(global_lock);
  const std::string_view operation = is_write ? "write" : "read";
  if (host_address >= physical_membase_) {
    QEL_LOG_ERROR(log::sys, "Unhandled access violation: {} of physical 0x{:08X}", operation,
                  static_cast<u8*>(host_address) - physical_membase_);
    return false;
  }
  const u32 guest_address = HostToGuestVirtual(host_address);
  PhysicalHeap* const window = LookupWindow(guest_address);
  if (!window) {
    QEL_LOG_ERROR(log::sys,
                  "Unhandled guest access violation: {} of guest 0x{:08X} (host 0x{:016X}) on "
                  "thread 0x{:X}",
                  operation, guest_address, u64(host_address), thread::current_thread_id());
    return false;
  }
  // Length 1 is enough, as the window widens it to the host page. The false lets watches around
  // that page be lifted too, which saves further faults when the guest goes on writing nearby.
  if (window->TriggerCallbacks(global_critical_region::Acquire(), guest_address, 1, is_write,
                               false)) {
    return true;
  }

  // A protection may be left over from an earlier owner of the page.
  const u32 physical_address = window->GetPhysicalAddress(guest_address);
  u32 guest_protect;
  u32 physical_protect;
  const bool window_allows = CouldWrite(*window, guest_address, &guest_protect);
  const bool memory_allows = CouldWrite(physical_, physical_address, &physical_protect);
  // Reached when no watch covers the page or the access is a read. A write is let through if the
  // window or the physical heap permits it; if neither does, the guest has broken its own
  // protection and the fault is reported.
  if (is_write && (window_allows || memory_allows) &&
      memory::Protect(host_address, 1, PageAccess::kReadWrite)) {
    QEL_LOG_WARN(log::sys,
                 "Recovered stale physical page protection for guest {:08X} (host {:016X}, "
                 "guest_protect {:08X})",
                 guest_address, u64(host_address),
                 window_allows ? guest_protect : physical_protect);
    return true;
  }
  QEL_LOG_ERROR(log::sys,
                "Unhandled guest physical {} fault: guest={:08X} host={:016X} phys={:08X} "
                "guest_protect={:08X} physical_protect={:08X}",
                operation, guest_address, u64(host_address), physical_address, guest_protect,
                physical_protect);
  return false;
}

}  // namespace qel::memory
