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
  const bool is_reserved = heap && heap->heap_type() == HeapType::kImage &&
                           heap == LookupHeap(table_address) && table_size <= heap->heap_size() &&
                           ReserveForImage(table_address, u32(table_size));
  if (!is_reserved || !heap->AllocFixed(table_address, u32(table_size), 0, kMemoryAllocationCommit,
                                        kMemoryProtectRead | kMemoryProtectWrite)) {
    if (is_reserved) heap->Release(table_address);
    QEL_LOG_ERROR(log::sys, "Failed to allocate function table at {:08X}", table_address);
    return false;
  }
  Zero(table_address, u32(table_size));
  std::lock_guard lock(function_table_mutex_);
  function_tables_.push_back({table_address, code_base, code_size});
  return true;
}

bool Memory::DestroyFunctionTable(u32 code_base) {
  std::lock_guard lock(function_table_mutex_);
  const auto table = std::find_if(
      function_tables_.begin(), function_tables_.end(),
      [code_base](const FunctionTable& table) { return table.code_base == code_base; });
  if (table == function_tables_.end()) return false;
  QEL_LOG_DEBUG(log::sys, "Destroying function table at {:08X}, size {:08X} for code {:08X}-{:08X}",
                table->address, GetTableSize(table->code_size), code_base,
                code_base + table->code_size);
  LookupHeap(table->address)->Release(table->address);
  function_tables_.erase(table);
  return true;
}

bool Memory::SetFunction(u32 guest_address, void (*function)(PPCContext& ctx, u8* base)) {
  std::lock_guard lock(function_table_mutex_);
  for (const FunctionTable& table : function_tables_) {
    const u32 offset = guest_address - table.code_base;
    if (offset >= table.code_size + kThunkReserveSize) continue;
    // Generated code reads the slot without a lock and must never see half a pointer.
    std::atomic_ref(*TranslateVirtual<decltype(function)*>(table.address + offset * 2))
        .store(function);
    return true;
  }
  return false;
}

bool Memory::HasAnyFunctionTable() {
  std::lock_guard lock(function_table_mutex_);
  return !function_tables_.empty();
}

}  // namespace qel::memory
