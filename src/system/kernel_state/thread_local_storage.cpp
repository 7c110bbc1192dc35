/*
 * Hands out slot numbers from a bitmap in the guest's process record and keeps a memory block for
 * each thread: first the static variables, then an array of big-endian words indexed by slot. A
 * set bit marks a free slot. AllocateTLS clears the bit, GetTLSValue and SetTLSValue use the
 * array, and FreeTLS zeroes the slot's word in the threads of the process before it sets the bit
 * again. Both bitmap changes happen under the guest's tls_lock.
 */
#include <qel/logging.h>
#include <qel/system/kernel_state.h>
#include <qel/system/spin_lock.h>
#include <qel/system/user_module.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>

#include <algorithm>
#include <bit>

#include "system/kernel_state/tls_slots.h"

// Thread-local storage: slots allocated by the kernel, with one word for each in every thread, and
// the variables that the guest's compiler made thread-local.

namespace qel::system {
namespace {

constexpr u32 kNoSlot = 0xFFFFFFFF;
constexpr u32 kSlotsPerWord = 32;

// Holds the lock of the processes' slot bitmaps.
class SlotLock {
 public:
  SlotLock(PPCContext* context, X_KSPINLOCK* lock)
      : context_(context), lock_(lock), irql_(plKeKfAcquireSpinLock(context, lock)) {}
  ~SlotLock() { plKeKfReleaseSpinLock(context_, lock_, irql_); }
  SlotLock(const SlotLock&) = delete;
  SlotLock& operator=(const SlotLock&) = delete;

 private:
  PPCContext* const context_;
  X_KSPINLOCK* const lock_;
  const u32 irql_;
};

// The guest address of the thread's process, or 0.
u32 ProcessOf(const XThread& thread) {
  const auto* record = thread.guest_record<X_KTHREAD>();
  return record ? u32{record->process} : 0;
}

}  // namespace

// Changes the thread's fields only on success, so a caller can keep using the former block after a
// failure. An image with 5 slots and 0x100 bytes of data gets 0x100 + 8 * 4 = 0x120 bytes; one
// without slots gets no static part and 1024 words.
bool XThread::AllocateThreadLocalStorage() {
  runtime::xex2_opt_tls_info* info = nullptr;
  const object_ref<UserModule> module = kernel_state()->GetExecutableModule();
  if (module) module->GetOptHeader(runtime::xex2_header_keys::kTlsInfo, &info);
  const u32 slot_count = info ? u32{info->slot_count} : 0;
  const u32 static_size = slot_count ? u32{info->data_size} : 0;
  // Summed in 64 bits, so that a huge data size can't wrap around and pass the limit below.
  const u64 total_size = u64{static_size} + TlsStorageSlots(slot_count) * sizeof(u32);
  if (total_size > 0x10000000) return false;
  const u32 address = memory()->SystemHeapAlloc(static_cast<u32>(total_size));
  if (!address) return false;
  tls_total_size_ = static_cast<u32>(total_size);
  tls_static_address_ = address;
  tls_dynamic_address_ = address + static_size;
  if (static_size) {
    memory()->Copy(address, info->raw_data_address,
                   std::min(static_size, u32{info->raw_data_size}));
  }
  return true;
}

void XThread::RenewThreadLocalStorage() {
  if (!pcr_address_) return;  // not created yet
  // Kept because the allocation overwrites the field. The block is freed only after both guest
  // records point to the new one.
  const u32 former_address = tls_static_address_;
  if (!AllocateThreadLocalStorage()) {
    QEL_LOG_WARN(log::sys, "Unable to allocate thread local storage block");
    return;
  }
  memory()->TranslateVirtual<X_KPCR*>(pcr_address_)->tls_static_address = tls_static_address_;
  record()->tls_address = tls_dynamic_address_;
  memory()->SystemHeapFree(former_address);
}

bool XThread::GetTLSValue(u32 slot, u32* value_out) const {
  // What remains after the static part is the slot array: 0x120 bytes in all with 0x100 static
  // leave 0x20, so slots 0 to 7 are valid.
  const u32 slots_size = tls_total_size_ - (tls_dynamic_address_ - tls_static_address_);
  if (slot >= slots_size / sizeof(u32)) return false;
  *value_out = memory()->TranslateVirtual<const be_u32*>(tls_dynamic_address_)[slot];
  return true;
}

bool XThread::SetTLSValue(u32 slot, u32 value) {
  const u32 slots_size = tls_total_size_ - (tls_dynamic_address_ - tls_static_address_);
  if (slot >= slots_size / sizeof(u32)) return false;
  memory()->TranslateVirtual<be_u32*>(tls_dynamic_address_)[slot] = value;
  return true;
}

u32 KernelState::AllocateTLS(PPCContext* context) {
  if (!context) {
    QEL_LOG_ERROR(log::sys, "AllocateTLS: null PPCContext");
    return kNoSlot;
  }
  const XThread* thread = XThread::GetCurrentThread();
  if (!thread) {
    QEL_LOG_ERROR(log::sys, "AllocateTLS: no current thread");
    return kNoSlot;
  }
  const u32 process_address = ProcessOf(*thread);
  if (!process_address) {
    QEL_LOG_ERROR(log::sys, "AllocateTLS: failed to resolve current process");
    return kNoSlot;
  }
  auto* process = memory_->TranslateVirtual<X_KPROCESS*>(process_address);
  const SlotLock lock(context, &guest_globals()->tls_lock);
  for (u32 word = 0; word < std::size(process->free_tls_slots); ++word) {
    const u32 free = process->free_tls_slots[word];
    if (!free) continue;
    // Slot 0 is the highest bit of the first word, so leading zeros count the slots in use. If
    // word 1 holds 0x30000000, bit is 2, the word becomes 0x10000000 and the slot is 1 * 32 + 2 =
    // 34.
    const u32 bit = std::countl_zero(free);
    process->free_tls_slots[word] = free & ~(0x80000000u >> bit);
    return word * kSlotsPerWord + bit;
  }
  return kNoSlot;
}

void KernelState::FreeTLS(PPCContext* context, u32 slot) {
  if (!context) {
    QEL_LOG_ERROR(log::sys, "FreeTLS: null PPCContext");
    return;
  }
  if (slot >= kMaximumTlsSlots) {
    QEL_LOG_WARN(log::sys, "FreeTLS: invalid TLS slot {}", slot);
    return;
  }
  const XThread* current = XThread::GetCurrentThread();
  if (!current) {
    QEL_LOG_ERROR(log::sys, "FreeTLS: no current thread");
    return;
  }
  const u32 process_address = ProcessOf(*current);
  if (!process_address) {
    QEL_LOG_ERROR(log::sys, "FreeTLS: failed to resolve current process");
    return;
  }
  // Taken first: the object table has a lock of the host.
  const std::vector<object_ref<XThread>> threads = object_table_.GetObjectsByType<XThread>();
  be_u32& word =
      memory_->TranslateVirtual<X_KPROCESS*>(process_address)->free_tls_slots[slot / kSlotsPerWord];
  // The reverse of AllocateTLS: slot 34 is in word 1 with mask 0x20000000.
  const u32 mask = 0x80000000u >> slot % kSlotsPerWord;
  const SlotLock lock(context, &guest_globals()->tls_lock);
  if (word & mask) {
    QEL_LOG_WARN(log::sys, "FreeTLS: slot {} already free", slot);
    return;
  }
  // Whoever gets the slot next finds 0 in every thread.
  for (const object_ref<XThread>& thread : threads) {
    // Other processes may use the same number for a slot of their own. A thread whose array is too
    // short for the slot just refuses the write.
    if (ProcessOf(*thread) == process_address) thread->SetTLSValue(slot, 0);
  }
  // Set last and still under the lock, so that AllocateTLS can't hand out the slot before it has
  // been zeroed.
  word = word | mask;
}

}  // namespace qel::system
