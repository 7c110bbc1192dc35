#pragma once

#include <qel/types.h>

namespace qel::memory {
class Memory;
}

namespace qel::system::util {

// A circular list whose links are in guest memory, where guest code may traverse it. The head and
// the entries are identified by the guest addresses of their links. The caller synchronises access.
class NativeList {
 public:
  // A new list, with its head in the system heap.
  explicit NativeList(memory::Memory* memory);
  ~NativeList();
  NativeList(const NativeList&) = delete;
  NativeList& operator=(const NativeList&) = delete;

  bool IsEmpty() const;
  void Insert(u32 entry);  // at the end
  void Remove(u32 entry);
  // Takes the first entry out; 0 when there is none.
  u32 Shift();

 private:
  memory::Memory* const memory_;
  const u32 head_;
};

}  // namespace qel::system::util
