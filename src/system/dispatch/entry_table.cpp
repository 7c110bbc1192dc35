/*
 * Maps guest addresses to function entries and lets one thread create an entry while others wait
 * for it. The first caller of GetOrCreate for an address gets kNew and has to fill the entry in;
 * later callers sleep until its status is no longer kCompiling. Get and FindWithAddress report
 * only entries that are kReady.
 */
#include <qel/system/entry_table.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <chrono>

namespace qel::runtime {

using thread::global_critical_region;
using Status = Entry_t::Status;

Entry_t* EntryTable::Get(u32 address) {
  const auto lock = global_critical_region::Acquire();
  const auto found = entries_.find(address);
  return found != entries_.end() && found->second.status == Status::kReady ? &found->second
                                                                           : nullptr;
}

Status EntryTable::GetOrCreate(u32 address, Entry_t** entry_out) {
  auto lock = global_critical_region::Acquire();
  const auto [found, is_new] = entries_.try_emplace(address, address);
  Entry_t& entry = found->second;
  // Released before the wait below, so that other threads can use the table meanwhile.
  lock.unlock();
  *entry_out = &entry;
  if (is_new) return Status::kNew;
  while (entry.status == Status::kCompiling) thread::Sleep(std::chrono::milliseconds(10));
  return entry.status;
}

std::vector<Function*> EntryTable::FindWithAddress(u32 address) {
  const auto lock = global_critical_region::Acquire();
  std::vector<Function*> functions;
  for (const auto& [start, entry] : entries_) {
    // end_address is inclusive: an entry from 0x1000 to 0x10FC still matches 0x10FC.
    if (entry.status == Status::kReady && start <= address && address <= entry.end_address) {
      functions.push_back(entry.function);
    }
  }
  return functions;
}

}  // namespace qel::runtime
