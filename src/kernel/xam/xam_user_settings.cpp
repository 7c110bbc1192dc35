/*
 * Copies profile settings between the signed-in user's profile and guest memory. A read checks its
 * arguments, works out from the setting ids how large the buffer must be, and only then fills it
 * with a header, one record per id and the variable-length data. A write goes through the title's
 * records one by one and stores each binary value in the profile. Both directions report through
 * the overlapped record once their arguments have been accepted.
 */
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/system/xam/user_profile.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

#include "kernel/guest_access.h"
#include "kernel/xam/results.h"
#include "kernel/xam/users.h"

// Reading and writing the user's profile settings.

namespace qel::kernel::xam {
namespace {

using system::xam::UserProfile;
using system::xam::X_USER_PROFILE_SETTING;
using Setting = UserProfile::Setting;

// Together with the size limit below, this keeps a read small: 32 × 4095 = 131,040 bytes of data
// at most, so the 32-bit size sums cannot overflow.
constexpr u32 kMaxSettingsPerRead = 32;
constexpr u32 kMaxSettingSize = 0xFFF;  // the largest that a setting id can declare

// Begins the buffer of a read. The records follow it, and then their text and binary data.
struct X_USER_READ_PROFILE_SETTINGS {
  be_u32 setting_count;
  be_u32 settings_address;
};

// The offset where variable-length data begins: the 8-byte header plus one record per setting. The
// size calculation and the stream both use it, so they agree on the layout.
u32 DataOffset(std::size_t setting_count) {
  return static_cast<u32>(sizeof(X_USER_READ_PROFILE_SETTINGS) +
                          setting_count * sizeof(X_USER_PROFILE_SETTING));
}

// Uses the maximum sizes declared in the ids, not the lengths stored, so the answer does not
// depend on the profile's contents. One binary id of at most 100 bytes and one of a fixed-size
// type need 8 + 2 records + 100 bytes, as fixed-size values fit in the record itself.
u32 RequiredBufferSize(std::span<const u32> ids) {
  u32 size = DataOffset(ids.size());
  for (const u32 id : ids) {
    const auto key = std::bit_cast<Setting::Key>(id);
    if (key.type == Setting::Type::Unicode || key.type == Setting::Type::Binary) {
      size += key.max_size;
    }
  }
  return size;
}

// The caller must have checked that `buffer_size` covers RequiredBufferSize, because the header
// and records are written here without another test.
X_RESULT ReadSettings(std::span<const u32> ids, bool by_xuid, MappedPtr<u8> buffer,
                      u32 buffer_size) {
  // Settings are all looked up before the buffer is touched, so one unknown id fails the read with
  // the buffer unchanged, and each unknown id is logged. The shared pointers keep the settings
  // alive while they are copied.
  std::vector<std::shared_ptr<const Setting>> settings;
  for (const u32 id : ids) {
    if (auto setting = Profile().GetSetting(id)) {
      settings.push_back(std::move(setting));
    } else {
      QEL_LOG_ERROR(log::krnl,
                    "plXamUserReadProfileSettingsEx requested unimplemented setting {:08X}", id);
    }
  }
  if (settings.size() != ids.size()) return error::kInvalidParameter;

  auto* const header = buffer.as<X_USER_READ_PROFILE_SETTINGS*>();
  header->setting_count = static_cast<u32>(ids.size());
  // A guest address, not a host pointer, since the title follows it to find the records just
  // behind the header.
  header->settings_address = buffer.guest_address() + u32{sizeof(*header)};
  UserProfile::SettingByteStream stream(buffer, buffer.host_address(), buffer_size,
                                        DataOffset(ids.size()));
  auto* record = reinterpret_cast<X_USER_PROFILE_SETTING*>(header + 1);
  // Records start as zeros, so a setting that exists but has no value shows just its id and owner.
  std::memset(record, 0, ids.size() * sizeof(*record));
  for (const auto& setting : settings) {
    // The owner is given in the form that the title asked with, either XUID or user index.
    if (by_xuid) {
      record->xuid = Profile().xuid();
    } else {
      record->user_index = kSignedInUser;
    }
    record->setting_id = setting->setting_id;
    if (setting->is_set) {
      record->source = setting->is_title_specific() ? X_USER_PROFILE_SETTING::kTitle
                                                    : X_USER_PROFILE_SETTING::kGlobal;
      // A stored value may be longer than its id allows. Truncated, it would look like valid data.
      if (!setting->Append(&record->data, &stream)) return error::kInsufficientBuffer;
    }
    ++record;
  }
  return error::kSuccess;
}

// Returns false if the setting could not be saved.
bool WriteSetting(u32 index, const X_USER_PROFILE_SETTING& record) {
  constexpr u8 kUntyped = 0;
  constexpr u8 kNoValue = 0xFF;
  const u8 type = record.data.type;
  if (type == kNoValue) return true;
  QEL_LOG_DEBUG(
      log::krnl,
      "XamUserWriteProfileSettings: setting index [{}]: from={} setting_id={:08X} data.type={}",
      index, record.source.get(), record.setting_id.get(), type);
  if (type != kUntyped && Setting::Type{type} != Setting::Type::Binary) {
    QEL_LOG_ERROR(log::krnl, "XamUserWriteProfileSettings: Unimplemented data type {}", type);
    return true;
  }
  // Such a length is garbage, and saving it would replace the stored value with an unreadable one.
  if (record.data.value > kMaxSettingSize) {
    QEL_LOG_ERROR(log::krnl, "XamUserWriteProfileSettings: setting {:08X} cannot hold {} bytes",
                  record.setting_id.get(), record.data.value.get());
    return false;
  }
  // The vector starts zeroed, so a record without a data address stores that many zero bytes.
  std::vector<u8> bytes(record.data.value);
  if (const u8* source = FromGuest<u8>(record.data.address)) {
    std::copy_n(source, bytes.size(), bytes.begin());
  }
  return Profile().AddSetting(
      std::make_unique<UserProfile::BinarySetting>(record.setting_id, std::move(bytes)));
}

}  // namespace

// Invalid arguments and a small buffer leave the overlapped record alone. Every XUID is answered
// with the settings of the one user.
X_RESULT XamUserReadProfileSettingsEx_entry(u32 title_id, u32 user_index, u32 xuid_count,
                                            const be_u64* xuids, u32 setting_count,
                                            const be_u32* setting_ids,
                                            MappedPtr<be_u32> buffer_size_ptr, u32,
                                            MappedPtr<u8> buffer, OverlappedPtr overlapped) {
  if (setting_count == 0 || setting_count > kMaxSettingsPerRead || !setting_ids ||
      !buffer_size_ptr) {
    return error::kInvalidParameter;
  }
  const u32 buffer_size = *buffer_size_ptr;
  if (buffer_size != 0 && !buffer) return error::kInvalidParameter;
  // Copying converts the big-endian ids to host order once, so the helpers can work on plain
  // integers.
  const std::vector<u32> ids(setting_ids, setting_ids + setting_count);
  if (const u32 required = RequiredBufferSize(ids); buffer_size < required) {
    // A size of 0 is a query: the title gets the needed size along with the error, allocates that
    // much and calls again. For a buffer that is merely too small the size is left as it was.
    if (buffer_size == 0) *buffer_size_ptr = required;
    return error::kInsufficientBuffer;
  }
  // The index matters only when no XUIDs are given. This check follows the size check, so a size
  // query works for any index.
  if (!xuids && user_index != kSignedInUser) return Complete(overlapped, kNoSuchUser);
  return Complete(overlapped, ReadSettings(ids, xuids != nullptr, buffer, buffer_size));
}
QEL_EXPORT(XamUserReadProfileSettingsEx)

X_RESULT XamUserReadProfileSettings_entry(u32 title_id, u32 user_index, u32 xuid_count,
                                          const be_u64* xuids, u32 setting_count,
                                          const be_u32* setting_ids,
                                          MappedPtr<be_u32> buffer_size_ptr, MappedPtr<u8> buffer,
                                          OverlappedPtr overlapped) {
  // The same read without the extra argument, which the extended form does not use.
  return XamUserReadProfileSettingsEx_entry(title_id, user_index, xuid_count, xuids, setting_count,
                                            setting_ids, buffer_size_ptr, 0, buffer, overlapped);
}
QEL_EXPORT(XamUserReadProfileSettings)

X_RESULT XamUserWriteProfileSettings_entry(u32 title_id, u32 user_index, u32 setting_count,
                                           const X_USER_PROFILE_SETTING* settings,
                                           OverlappedPtr overlapped) {
  if (setting_count == 0 || !settings) return error::kInvalidParameter;
  if (user_index != kSignedInUser) return Complete(overlapped, kNoSuchUser);
  X_RESULT result = error::kSuccess;
  // A failure does not stop the loop or undo earlier writes. If the second of three settings
  // fails, the first and third are still stored and the call reports failure.
  for (u32 i = 0; i < setting_count; ++i) {
    if (!WriteSetting(i, settings[i])) result = error::kFunctionFailed;
  }
  return Complete(overlapped, result);
}
QEL_EXPORT(XamUserWriteProfileSettings)

}  // namespace qel::kernel::xam
