/*
 * Gives a title its achievements in batches. The export creates an enumerator, appends one item
 * per achievement and only then writes the handle out, so the title cannot take a batch from a
 * half-filled list. XamEnumerate calls WriteItems() through that handle, which takes the next
 * batch under a lock and turns it into big-endian records. The texts go behind the records in the
 * same guest buffer, and each record refers to its own by guest address.
 */
#include <qel/ppc/export.h>
#include <qel/string/utf8.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/xenumerator.h>

#include <algorithm>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "kernel/xam/apps/app_ids.h"
#include "kernel/xam/guest_text.h"
#include "kernel/xam/results.h"
#include "kernel/xam/users.h"
#include "system/kernel_state/title_achievements.h"

// Listing the title's achievements.

namespace qel::kernel::xam {
namespace {

// The record as the guest reads it. A text address is 0 if that text was not asked for or did not
// fit.
struct X_ACHIEVEMENT_DETAILS {
  be_u32 id;
  be_u32 label_address;
  be_u32 description_address;
  be_u32 unachieved_address;
  be_u32 image_id;
  be_u32 gamerscore;
  be_u32 unlock_time_low;
  be_u32 unlock_time_high;
  be_u32 flags;
};
static_assert(sizeof(X_ACHIEVEMENT_DETAILS) == 36);

// Which texts the guest wants.
constexpr u32 kWantLabel = 1;
constexpr u32 kWantDescription = 2;
constexpr u32 kWantUnachieved = 4;
constexpr u32 kWantAnyText = kWantLabel | kWantDescription | kWantUnachieved;

// The room that each item adds to the buffer for texts: 232 UTF-16 units, terminators included. It
// is not a limit per item, because the texts of a batch fill one common area in order.
constexpr u32 kTextBytesPerItem = 464;
constexpr u32 kUnlockedFlags = 0x00030000;

// The part of the guest's buffer that takes the texts of one batch.
class TextArea {
 public:
  // Both must name the same place, once as the guest sees it and once as the host does. Add()
  // moves them on together; otherwise the addresses it returns would not match the texts.
  TextArea(u32 address, u8* data, std::size_t size) : address_(address), free_(data, size) {}

  // Returns the guest address, or 0 if the text does not fit.
  u32 Add(const std::u16string& text) {
    // The terminator counts too: a text of 9 units takes 10 units, or 20 bytes. A text that does
    // not fit changes nothing, so a later, shorter one may still be added.
    const u32 units = static_cast<u32>(text.size()) + 1;
    const u32 size = units * sizeof(be_u16);
    if (size > free_.size()) return 0;
    WriteWideText(reinterpret_cast<be_u16*>(free_.data()), units, text);
    free_ = free_.subspan(size);
    address_ += size;
    return address_ - size;
  }

 private:
  u32 address_;
  std::span<u8> free_;
};

// A snapshot of the achievements from the time of its creation.
class XStaticAchievementEnumerator : public system::XEnumerator {
 public:
  struct AchievementDetails {
    u32 id;
    std::u16string label;
    std::u16string description;
    std::u16string unachieved;
    u32 image_id;
    u32 gamerscore;
    u64 unlock_time;
    u32 flags;
  };

  XStaticAchievementEnumerator(system::KernelState* kernel_state, u64 items_per_enumerate,
                               u32 flags, u32 starting_index)
      : XEnumerator(kernel_state, items_per_enumerate,
                    sizeof(X_ACHIEVEMENT_DETAILS) + (flags & kWantAnyText ? kTextBytesPerItem : 0)),
        flags_(flags),
        next_item_(starting_index) {}

  void AppendItem(AchievementDetails item) { items_.push_back(std::move(item)); }

  u32 WriteItems(u32 buffer_address, u8* buffer, u32* items_written) override {
    const std::span<const AchievementDetails> batch = TakeBatch();
    // The count is not set on this path; WriteBatch() in xam_enumerate.cpp has zeroed it before
    // the call.
    if (batch.empty()) return error::kNoMoreFiles;
    // The texts follow the records of a full batch, also in a shorter one.
    const auto text_offset =
        static_cast<u32>(items_per_enumerate() * sizeof(X_ACHIEVEMENT_DETAILS));
    // With 10 items per batch but only 3 left, the texts start at 10 * 36 = 360 and may take 3 *
    // 464 = 1392 bytes. If the guest wants no texts, the buffer has no such room, and Add() is not
    // called.
    TextArea texts(buffer_address + text_offset, buffer + text_offset,
                   batch.size() * kTextBytesPerItem);
    auto* record = reinterpret_cast<X_ACHIEVEMENT_DETAILS*>(buffer);
    for (const AchievementDetails& item : batch) {
      *record++ = {
          .id = item.id,
          .label_address = flags_ & kWantLabel ? texts.Add(item.label) : 0,
          .description_address = flags_ & kWantDescription ? texts.Add(item.description) : 0,
          .unachieved_address = flags_ & kWantUnachieved ? texts.Add(item.unachieved) : 0,
          .image_id = item.image_id,
          .gamerscore = item.gamerscore,
          .unlock_time_low = static_cast<u32>(item.unlock_time),
          .unlock_time_high = static_cast<u32>(item.unlock_time >> 32),
          .flags = item.flags,
      };
    }
    StoreResult(items_written, static_cast<u32>(batch.size()));
    return error::kSuccess;
  }

 private:
  std::span<const AchievementDetails> TakeBatch() {
    const std::lock_guard lock(mutex_);
    // A starting index beyond the end is cut to the end and gives an empty batch. With 5 items, 2
    // per batch and a start of 4, the first call returns the last item and the next call none.
    const std::size_t begin = std::min(next_item_, items_.size());
    next_item_ = std::min(begin + items_per_enumerate(), items_.size());
    return std::span(items_).subspan(begin, next_item_ - begin);
  }

  const u32 flags_;
  std::vector<AchievementDetails> items_;
  std::mutex mutex_;
  std::size_t next_item_;  // guarded by mutex_
};

}  // namespace

X_RESULT XamUserCreateAchievementEnumerator_entry(u32 title_id, u32 user_index, u64 xuid, u32 flags,
                                                  u32 starting_index, u32 count,
                                                  MappedPtr<be_u32> buffer_size_out,
                                                  MappedPtr<be_u32> handle_out) {
  if (count == 0 || !buffer_size_out || user_index >= kUserSlots || !handle_out) {
    return error::kInvalidParameter;
  }
  system::KernelState* const kernel = system::kernel_state();
  const auto enumerator =
      system::make_object<XStaticAchievementEnumerator>(kernel, count, flags, starting_index);
  *buffer_size_out = static_cast<u32>(count * enumerator->item_size());
  const X_STATUS result = enumerator->Initialize(user_index, apps::kXgiAppId, 0xB000A, 0xB000B, 0);
  if (status::Failed(result)) {
    enumerator->ReleaseHandle();
    return result;
  }

  std::vector<system::AchievementInfo> achievements = kernel->loaded_achievements();
  // If this list is empty too, the call still succeeds, and the first batch reports kNoMoreFiles.
  if (achievements.empty()) achievements = system::ReadTitleAchievements(kernel->title_xdbf());
  for (const system::AchievementInfo& info : achievements) {
    // A time of 0 means still locked; any other value also sets kUnlockedFlags below.
    const u64 unlock_time = kernel->GetAchievementUnlockTime(info.id);
    enumerator->AppendItem({
        .id = info.id,
        .label = string::to_utf16(info.label),
        .description = string::to_utf16(info.description),
        .unachieved = string::to_utf16(info.unachieved_description),
        .image_id = info.image_id,
        .gamerscore = info.gamerscore,
        .unlock_time = unlock_time,
        .flags = info.flags | (unlock_time ? kUnlockedFlags : 0),
    });
  }
  *handle_out = enumerator->handle();
  return error::kSuccess;
}
QEL_EXPORT(XamUserCreateAchievementEnumerator)

}  // namespace qel::kernel::xam
