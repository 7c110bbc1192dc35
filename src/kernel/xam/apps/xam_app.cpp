/*
 * Answers the messages sent to XamApp. DispatchMessageSync wraps the guest buffer in a
 * MessageRecord and selects by message number. Only 0x2000E does real work, fetching the next item
 * of a content enumerator; the other known messages are logged and succeed, and unknown ones fail.
 */
#include "kernel/xam/apps/xam_app.h"

#include <qel/logging.h>
#include <qel/system/xenumerator.h>

#include <cstring>
#include <string>

#include "kernel/xam/apps/message_record.h"

namespace qel::kernel::xam::apps {
namespace {

X_HRESULT EnumerateContentAggregate(const MessageRecord& record) {
  QEL_LOG_DEBUG(log::krnl,
                "XamAppEnumerateContentAggregate({}, {:08X}, {:08X}, {:08X}, {}, {:08X}, {:08X}, "
                "{:08X})",
                record.word(0), record.word(1), record.word(2), record.word(3), record.word(4),
                record.word(5), record.word(6), record.word(7));
  // Word 2 points to the structure that holds the enumerator's handle, and word 6 to the place for
  // the item count.
  const auto* extra = FromGuest<system::X_KENUMERATOR_CONTENT_AGGREGATE>(record.word(2));
  const u32 buffer_address = record.word(3);
  const u32 buffer_size = record.word(4);  // 0: not given
  u8* const buffer = FromGuest<u8>(buffer_address);
  if (!extra || !buffer) return kInvalidArgument;
  const auto enumerator = LookupObject<system::XEnumerator>(extra->handle);
  if (!enumerator) return kInvalidArgument;
  // WriteItems is not told the buffer's size, so one too small for a batch has to be refused
  // before it runs.
  if (buffer_size != 0 && buffer_size < enumerator->batch_size()) {
    return hresult::FromError(error::kInsufficientBuffer);
  }

  std::memset(buffer, 0, buffer_size);
  u32 count = 0;
  // Failure and exhaustion look the same to the title, and the count in its memory is then left
  // alone.
  if (error::Failed(enumerator->WriteItems(buffer_address, buffer, &count)) || count == 0) {
    return hresult::FromError(error::kNoMoreFiles);
  }
  // An aggregate enumerator returns one item at a time.
  record.Follow(6).set_word(0, 1);
  return hresult::kSuccess;
}

std::string LeadingText(const MessageRecord& record, u32 capacity) {
  std::string text;
  // Stops at the first zero or at the capacity. A capacity of 64 ends just before word 16, the
  // next field that the caller logs.
  for (u32 i = 0; i < capacity && record.Load<char>(i); ++i) text.push_back(record.Load<char>(i));
  return text;
}

}  // namespace

X_HRESULT XamApp::DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) {
  const MessageRecord record(buffer_ptr);
  switch (message) {
    case 0x2000E:
      return EnumerateContentAggregate(record);
    case 0x20021:
      record.Follow(17).set_word(0, 0);
      QEL_LOG_DEBUG(log::krnl, "XamApp(0x00020021)('{}', {:08X}, {:08X}, {:08X})",
                    LeadingText(record, 64), record.word(16), record.word(17), record.word(18));
      return hresult::kSuccess;
    case 0x21012:
      QEL_LOG_DEBUG(log::krnl, "XamApp(0x00021012)");
      return hresult::kSuccess;
    case 0x22005:
      QEL_LOG_DEBUG(log::krnl, "XamApp(0x00022005)({:08X}, {:08X})", record.word(0),
                    record.word(1));
      return hresult::kSuccess;
  }
  return RejectUnknownMessage("XAM", app_id(), message, buffer_ptr, buffer_length);
}

}  // namespace qel::kernel::xam::apps
