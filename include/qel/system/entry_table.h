#pragma once

#include <qel/types.h>

#include <atomic>
#include <unordered_map>
#include <vector>

namespace qel::runtime {

class Function;

struct Entry_t {
  enum class Status : u32 { kNew = 0, kCompiling = 1, kReady = 2 };

  u32 address = 0;
  u32 end_address = 0;  // inclusive
  // The entry's creator fills in the other fields and then stores kReady, without a lock.
  std::atomic<Status> status = Status::kCompiling;
  Function* function = nullptr;
};

// Functions by guest address range, guarded by the global critical region. Entries never move.
class EntryTable {
 public:
  // Null unless the entry is ready.
  Entry_t* Get(u32 address);
  // Returns kNew to the one caller that must complete the entry; others wait until it has.
  Entry_t::Status GetOrCreate(u32 address, Entry_t** entry_out);
  // The functions of all ready entries whose range contains the address.
  std::vector<Function*> FindWithAddress(u32 address);

 private:
  std::unordered_map<u32, Entry_t> entries_;
};

}  // namespace qel::runtime
