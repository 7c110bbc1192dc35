#pragma once

#include <qel/system/guest_records.h>
#include <qel/system/xmemory.h>

namespace qel::system {

// The circular lists of the guest's kernel. Entries are guest addresses, and the head is an entry
// too. The caller holds the list's lock.
class GuestList {
 public:
  GuestList(const memory::Memory* memory, u32 head) : memory_(memory), head_(head) {}

  void Initialize() { *At(head_) = {head_, head_}; }
  bool empty() const { return first() == head_; }
  u32 first() const { return At(head_)->flink; }

  void PushFront(u32 entry) { Insert(entry, head_, first()); }
  void PushBack(u32 entry) { Insert(entry, At(head_)->blink, head_); }

  // Takes the entry out and leaves it linked to nothing.
  void Remove(u32 entry) {
    X_LIST_ENTRY* links = At(entry);
    At(links->blink)->flink = links->flink;
    At(links->flink)->blink = links->blink;
    *links = {};
  }

 private:
  X_LIST_ENTRY* At(u32 address) const { return memory_->TranslateVirtual<X_LIST_ENTRY*>(address); }

  void Insert(u32 entry, u32 previous, u32 next) {
    *At(entry) = {next, previous};
    At(previous)->flink = entry;
    At(next)->blink = entry;
  }

  const memory::Memory* const memory_;
  const u32 head_;
};

}  // namespace qel::system
