/*
 * Keeps tables that map guest code addresses to host functions, each placed in guest memory
 * directly behind its image. Initializing a table clears it and puts it in a linked list,
 * SetFunction and GetFunction find slots through that list, and destroying a table only marks its
 * entry unused and releases the memory. Changes hold the mutex, but GetFunction walks the list
 * without it, so entries are not removed.
 */
#include <qel/logging.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <atomic>

namespace qel::memory {
namespace {

constexpr u32 kThunkReserveSize = runtime::FunctionDispatcher::kThunkReserveSize;

// A slot of 8 bytes for each instruction of 4.
constexpr u64 GetTableSize(u32 code_size) { return (u64{code_size} + kThunkReserveSize) * 2; }

}  // namespace

bool Memory::InitializeFunctionTable(u32 code_base, u32 code_size, u32 image_base, u32 image_size) {
  const u32 table_address = image_base + image_size;
  const u64 table_size = GetTableSize(code_size);
  QEL_LOG_DEBUG(log::sys,
                "Initializing function table at {:08X}, size {:08X} for code {:08X}-{:08X} "
                "(+{:08X} thunk reserve)",
                table_address, table_size, code_base, code_base + code_size, kThunkReserveSize);
  BaseHeap* const heap = LookupHeap(image_base);
  // The size is compared in 64 bits before it is cut to 32 for the reservation. Reserving comes
  // last, so that a failed check has nothing to undo.
  const bool is_reserved = heap && heap->heap_type() == HeapType::kImage &&
                           heap == LookupHeap(table_address) && table_size <= heap->heap_size() &&
                           ReserveForImage(table_address, u32(table_size));
  if (!is_reserved || !heap->AllocFixed(table_address, u32(table_size), 0, kMemoryAllocationCommit,
                                        kMemoryProtectRead | kMemoryProtectWrite)) {
    if (is_reserved) heap->Release(table_address);
    QEL_LOG_ERROR(log::sys, "Failed to allocate function table at {:08X}", table_address);
    return false;
  }
  // A null slot means that no function is known. The table has to be cleared before in_use lets
  // readers find it.
  Zero(table_address, u32(table_size));
  std::lock_guard lock(function_table_mutex_);
  // An image loaded again at the same place takes over its old entry, so repeated loading does not
  // lengthen the list.
  const auto known = std::ranges::find_if(function_tables_, [&](const FunctionTable& table) {
    return table.address == table_address && table.code_base == code_base &&
           table.code_size == code_size;
  });
  if (known != function_tables_.end()) {
    known->in_use = true;
  } else {
    newest_function_table_ = &function_tables_.emplace_back(table_address, code_base, code_size,
                                                            newest_function_table_, true);
  }
  return true;
}

bool Memory::DestroyFunctionTable(u32 code_base) {
  std::lock_guard lock(function_table_mutex_);
  const auto table =
      std::ranges::find_if(function_tables_, [code_base](const FunctionTable& table) {
        return table.in_use && table.code_base == code_base;
      });
  if (table == function_tables_.end()) return false;
  QEL_LOG_DEBUG(log::sys, "Destroying function table at {:08X}, size {:08X} for code {:08X}-{:08X}",
                table->address, GetTableSize(table->code_size), code_base,
                code_base + table->code_size);
  // Cleared before the release, so that a new search no longer finds the table once its memory is
  // gone.
  table->in_use = false;
  LookupHeap(table->address)->Release(table->address);
  return true;
}

// Generated code reads the slots without a lock and must never see half a pointer.
std::optional<std::atomic_ref<PPCFunc*>> Memory::FindFunctionSlot(u32 guest_address) const {
  for (const FunctionTable* table = newest_function_table_; table; table = table->next) {
    // An address below the code wraps to a large offset and fails the range test. With code at
    // 0x82000000, address 0x82000010 has offset 0x10 and its slot lies 0x20 into the table.
    const u32 offset = guest_address - table->code_base;
    if (offset >= table->code_size + kThunkReserveSize || !table->in_use) continue;
    // The address belongs to this table but is no start of an instruction, so no other table needs
    // a look.
    if (offset % 4 != 0) break;
    return std::atomic_ref(*TranslateVirtual<PPCFunc**>(table->address + offset * 2));
  }
  return std::nullopt;
}

bool Memory::SetFunction(u32 guest_address, PPCFunc* function) {
  std::lock_guard lock(function_table_mutex_);
  const auto slot = FindFunctionSlot(guest_address);
  if (slot) slot->store(function);
  return slot.has_value();
}

PPCFunc* Memory::GetFunction(u32 guest_address) const {
  const auto slot = FindFunctionSlot(guest_address);
  return slot ? slot->load(std::memory_order_relaxed) : nullptr;
}

bool Memory::HasAnyFunctionTable() {
  std::lock_guard lock(function_table_mutex_);
  return std::ranges::any_of(function_tables_,
                             [](const FunctionTable& table) { return table.in_use.load(); });
}

}  // namespace qel::memory
