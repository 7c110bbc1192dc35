/*
 * Creates an enumerator's guest record and hands out a static list's items in batches. The items
 * have to be appended before WriteItems is used, as it copies them without the lock.
 */
#include <qel/status.h>
#include <qel/system/xenumerator.h>

#include <algorithm>
#include <cstring>

namespace qel::system {

XEnumerator::XEnumerator(KernelState* kernel_state, size_t items_per_enumerate, size_t item_size)
    : XObject(kernel_state, kObjectType),
      items_per_enumerate_(items_per_enumerate),
      item_size_(item_size) {}

X_STATUS XEnumerator::Initialize(u32 user_index, u32 app_id, u32 open_message, u32 close_message,
                                 u32 flags, u32 extra_size, void** extra_out) {
  u8* const memory = CreateNative(sizeof(X_KENUMERATOR) + extra_size);
  if (!memory) return status::kNoMemory;
  *reinterpret_cast<X_KENUMERATOR*>(memory) = {
      .app_id = app_id,
      .open_message = open_message,
      .close_message = close_message,
      .user_index = user_index,
      .items_per_enumerate = u32(items_per_enumerate_),
      .flags = flags,
  };
  if (extra_out) *extra_out = memory + sizeof(X_KENUMERATOR);
  return status::kSuccess;
}

u8* XStaticUntypedEnumerator::AppendItem() {
  items_.resize(items_.size() + item_size());
  // Good until the next call, which may move the buffer.
  return items_.data() + items_.size() - item_size();
}

u32 XStaticUntypedEnumerator::WriteItems(u32 buffer_address, u8* buffer, u32* items_written) {
  size_t first;
  size_t count;
  {
    std::lock_guard lock(mutex_);
    first = next_item_;
    // With 10 items and 4 per call, the calls get 4, 4 and 2, and then kNoMoreFiles. The range is
    // claimed under the lock, so concurrent calls get different items.
    count = std::min(items_per_enumerate(), item_count() - first);
    next_item_ += count;
  }
  if (count == 0) return error::kNoMoreFiles;
  std::memcpy(buffer, items_.data() + first * item_size(), count * item_size());
  *items_written = u32(count);
  return 0;
}

}  // namespace qel::system
