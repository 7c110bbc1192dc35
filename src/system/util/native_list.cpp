/*
 * Wraps a linked list whose head is allocated in guest memory; entries are guest addresses, which
 * the list links and unlinks but does not free.
 */
#include <qel/system/native_list.h>
#include <qel/system/xmemory.h>

#include "system/threads/guest_list.h"

namespace qel::system::util {

NativeList::NativeList(memory::Memory* memory)
    : memory_(memory), head_(memory->SystemHeapAlloc(sizeof(X_LIST_ENTRY))) {
  GuestList(memory_, head_).Initialize();
}

NativeList::~NativeList() { memory_->SystemHeapFree(head_); }

bool NativeList::IsEmpty() const { return GuestList(memory_, head_).empty(); }

void NativeList::Insert(u32 entry) { GuestList(memory_, head_).PushBack(entry); }

void NativeList::Remove(u32 entry) { GuestList(memory_, head_).Remove(entry); }

// Takes from the front while Insert adds at the back, so entries leave in the order they came; 0
// means empty.
u32 NativeList::Shift() {
  GuestList list(memory_, head_);
  if (list.empty()) return 0;
  const u32 entry = list.first();
  list.Remove(entry);
  return entry;
}

}  // namespace qel::system::util
