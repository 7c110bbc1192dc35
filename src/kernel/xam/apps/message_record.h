#pragma once

#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <string_view>

#include "kernel/guest_access.h"
#include "kernel/xam/results.h"

namespace qel::kernel::xam::apps {

// The guest record of a message, or one that such a record points to. Address 0 means that the
// title passed none: it reads as zeros and ignores writes.
class MessageRecord {
 public:
  explicit MessageRecord(u32 address) : data_(FromGuest<u8>(address)) {}

  // The offset need not be aligned.
  template <typename T>
  T Load(u32 offset) const {
    return data_ ? memory::load_and_swap<T>(data_ + offset) : T{};
  }
  u32 word(u32 index) const { return Load<u32>(index * sizeof(u32)); }
  void set_word(u32 index, u32 value) const {
    if (data_) memory::store_and_swap<u32>(data_ + index * sizeof(u32), value);
  }

  // The record whose address is in this word.
  MessageRecord Follow(u32 index) const { return MessageRecord(word(index)); }

 private:
  u8* const data_;
};

inline X_HRESULT RejectUnknownMessage(std::string_view app_name, u32 app_id, u32 message,
                                      u32 buffer_ptr, u32 buffer_length) {
  QEL_LOG_ERROR(log::krnl,
                "Unimplemented {} message app={:08X}, msg={:08X}, arg1={:08X}, arg2={:08X}",
                app_name, app_id, message, buffer_ptr, buffer_length);
  return kUnspecifiedFailure;
}

}  // namespace qel::kernel::xam::apps
