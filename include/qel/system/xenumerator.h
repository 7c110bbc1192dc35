#pragma once

#include <qel/memory/byte_order.h>
#include <qel/system/xobject.h>

#include <cstddef>
#include <mutex>
#include <vector>

namespace qel::system {

struct X_KENUMERATOR {
  be_u32 app_id;
  be_u32 open_message;
  be_u32 close_message;
  be_u32 user_index;
  be_u32 items_per_enumerate;
  be_u32 flags;
};
static_assert(sizeof(X_KENUMERATOR) == 24);

// Follows the record of a content aggregate enumerator, so that a message can name the enumerator.
struct X_KENUMERATOR_CONTENT_AGGREGATE {
  static constexpr u32 kMagic = 0x51454C00;  // "QEL"

  be_u32 magic;
  be_u32 handle;
};

// A list that the guest takes batch by batch into its own buffer.
class XEnumerator : public XObject {
 public:
  static constexpr Type kObjectType = Type::kEnumerator;

  XEnumerator(KernelState* kernel_state, size_t items_per_enumerate, size_t item_size);

  // Creates the guest's record, followed by `extra_size` bytes for the creator of the enumerator.
  // Returns 0xC0000017 when out of memory.
  [[nodiscard]] X_STATUS Initialize(u32 user_index, u32 app_id, u32 open_message, u32 close_message,
                                    u32 flags, u32 extra_size, void** extra_out);
  [[nodiscard]] X_STATUS Initialize(u32 user_index, u32 app_id, u32 open_message, u32 close_message,
                                    u32 flags) {
    return Initialize(user_index, app_id, open_message, close_message, flags, 0, nullptr);
  }

  // Writes the next batch to the buffer, which is given as the guest's address and the host's. 0,
  // or 18 when no items are left.
  [[nodiscard]] virtual u32 WriteItems(u32 buffer_address, u8* buffer, u32* items_written) = 0;

  size_t items_per_enumerate() const { return items_per_enumerate_; }
  size_t item_size() const { return item_size_; }
  // How large the buffer of WriteItems must be.
  size_t batch_size() const { return items_per_enumerate_ * item_size_; }

 private:
  const size_t items_per_enumerate_;
  const size_t item_size_;
};

// Gives out items that were all appended before.
class XStaticUntypedEnumerator : public XEnumerator {
 public:
  using XEnumerator::XEnumerator;

  size_t item_count() const { return items_.size() / item_size(); }
  // A zeroed item, there until the next one is appended.
  u8* AppendItem();

  u32 WriteItems(u32 buffer_address, u8* buffer, u32* items_written) override;

 private:
  std::vector<u8> items_;
  std::mutex mutex_;
  size_t next_item_ = 0;  // guarded by mutex_
};

template <typename T>
class XStaticEnumerator : public XStaticUntypedEnumerator {
 public:
  XStaticEnumerator(KernelState* kernel_state, size_t items_per_enumerate)
      : XStaticUntypedEnumerator(kernel_state, items_per_enumerate, sizeof(T)) {}

  T* AppendItem() { return reinterpret_cast<T*>(XStaticUntypedEnumerator::AppendItem()); }
};

}  // namespace qel::system
