/*
 * Holds a user's profile settings in a map by id, and writes them into setting records. Numbers go
 * straight into a record's value field, while texts and binary data go to a byte stream, with
 * their size and address in the record. The constructor fills in the defaults; after that
 * AddSetting replaces entries and GetSetting looks them up, both under one mutex. Title-specific
 * settings also live in files, which AddSetting writes for those that are set and GetSetting reads
 * when the entry was loaded for another title.
 */
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xam/user_profile.h>

#include <bit>
#include <span>

namespace qel::system::xam {
namespace {

constexpr struct {
  u32 id;
  u32 value;
} kDefaultIntegers[] = {
    {0x10040002, 0},          {0x10040003, 3},          {0x10040004, 0}, {0x10040005, 0},
    {0x10040006, 250},        {0x1004000C, 0},          {0x1004000D, 0}, {0x1004000E, 100},
    {0x10040012, 1},          {0x10040013, 0},          {0x10040015, 0}, {0x10040018, 0},
    {0x1004001D, 0xFFFF0000}, {0x1004001E, 0xFF00FF00}, {0x10040022, 1}, {0x10040023, 0},
    {0x10040024, 0},          {0x10040026, 0},          {0x10040027, 0}, {0x10040028, 0},
    {0x10040029, 0},          {0x10040038, 0},          {0x10040039, 0},
};

constexpr u32 kTitleSpecificSettings[] = {0x63E83FFF, 0x63E83FFE, 0x63E83FFD};

bool AppendBytes(std::span<const u8> bytes, X_USER_PROFILE_SETTING_DATA* data,
                 UserProfile::SettingByteStream* stream) {
  // Nothing is written if the bytes do not fit: with 8 bytes left, 8 still fit and 9 do not.
  if (bytes.size() > stream->data_length() - stream->offset()) return false;
  data->value = static_cast<u32>(bytes.size());
  // Taken before the write, so that it is where these bytes start. Empty data has the address 0.
  data->address = bytes.empty() ? 0 : stream->ptr();
  if (!bytes.empty()) stream->Write(bytes);
  return true;
}

}  // namespace

bool UserProfile::Setting::Append(X_USER_PROFILE_SETTING_DATA* data, SettingByteStream*) const {
  data->type = static_cast<u8>(type);
  return true;
}

bool UserProfile::Int32Setting::Append(X_USER_PROFILE_SETTING_DATA* data,
                                       SettingByteStream* stream) const {
  data->value = static_cast<u32>(value);
  return Setting::Append(data, stream);
}

bool UserProfile::FloatSetting::Append(X_USER_PROFILE_SETTING_DATA* data,
                                       SettingByteStream* stream) const {
  // Keeps the bits and not the number: 1.0f becomes 0x3F800000.
  data->value = std::bit_cast<u32>(value);
  return Setting::Append(data, stream);
}

bool UserProfile::UnicodeSetting::Append(X_USER_PROFILE_SETTING_DATA* data,
                                         SettingByteStream* stream) const {
  // An empty text has no terminator either.
  const std::size_t units = value.empty() ? 0 : value.size() + 1;
  // The text "abc" takes 4 units, so 8 bytes. Reading one unit past size() is valid, because
  // c_str() ends with a terminator.
  std::vector<u8> bytes(units * sizeof(char16_t));
  memory::copy_and_swap_16_unaligned(bytes.data(), value.c_str(), units);
  return Setting::Append(data, stream) && AppendBytes(bytes, data, stream);
}

bool UserProfile::BinarySetting::Append(X_USER_PROFILE_SETTING_DATA* data,
                                        SettingByteStream* stream) const {
  return Setting::Append(data, stream) && AppendBytes(value, data, stream);
}

void UserProfile::BinarySetting::Deserialize(std::vector<u8> bytes) {
  value = std::move(bytes);
  is_set = true;
}

UserProfile::UserProfile() {
  for (const auto& [id, value] : kDefaultIntegers) {
    // 0xFFFF0000 becomes -65536 here, and Int32Setting::Append casts it back to the same bits.
    AddSetting(std::make_unique<Int32Setting>(id, static_cast<i32>(value)));
  }
  AddSetting(std::make_unique<FloatSetting>(0x5004000B, 0.0f));
  AddSetting(std::make_unique<UnicodeSetting>(0x402C0011, u""));
  AddSetting(std::make_unique<UnicodeSetting>(0x4064000F, u"gamercard_picture_key"));
  // GetSetting gives null for an id without an entry before it looks for a file, so these need one
  // from the start.
  for (const u32 id : kTitleSpecificSettings) AddSetting(std::make_unique<BinarySetting>(id));
}

bool UserProfile::AddSetting(std::unique_ptr<Setting> setting) {
  // Held during the file write too, so that GetSetting cannot load the file between the save and
  // the change of the map.
  const std::lock_guard lock(mutex_);
  bool saved = true;
  if (setting->is_set && setting->is_title_specific()) {
    // Even if saving fails, so that the next lookup does not bring back the old file.
    setting->loaded_title_id = kernel_state_->title_id();
    saved = SaveSetting(*setting);
  }
  // Read first, because the move leaves the pointer null.
  const u32 id = setting->setting_id;
  // Whoever got the old setting from GetSetting still shares ownership of it, so it stays valid
  // and unchanged.
  settings_[id] = std::move(setting);
  return saved;
}

std::shared_ptr<const UserProfile::Setting> UserProfile::GetSetting(u32 setting_id) {
  const std::lock_guard lock(mutex_);
  const auto found = settings_.find(setting_id);
  if (found == settings_.end()) return nullptr;
  // A reference, so that a setting loaded below also replaces the entry in the map.
  std::shared_ptr<const Setting>& setting = found->second;
  if (setting->is_title_specific() && setting->loaded_title_id != kernel_state_->title_id()) {
    if (std::unique_ptr<Setting> stored = LoadSetting(setting_id)) setting = std::move(stored);
  }
  return setting;
}

std::filesystem::path UserProfile::SettingPath(u32 setting_id) const {
  return kernel_state_->content_manager()->ResolveGameUserContentPath() /
         fmt::format("{:08X}", setting_id);
}

bool UserProfile::SaveSetting(const Setting& setting) const {
  const std::filesystem::path path = SettingPath(setting.setting_id);
  const std::vector<u8> bytes = setting.Serialize();
  std::error_code error;
  std::filesystem::create_directories(path.parent_path(), error);
  // A folder that cannot be created skips the write, and its error is logged and returned like one
  // of the write.
  if (!error) {
    error =
        filesystem::ReplaceFile(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  }
  if (error) {
    QEL_LOG_ERROR(log::sys, "Profile: cannot write {}: {}", path_to_utf8(path), error.message());
  }
  return !error;
}

// Titles can only write binary settings.
std::unique_ptr<UserProfile::Setting> UserProfile::LoadSetting(u32 setting_id) const {
  const auto bytes = filesystem::ReadFileBytes(SettingPath(setting_id));
  if (!bytes) return nullptr;
  auto setting = std::make_unique<BinarySetting>(setting_id);
  setting->Deserialize({bytes->begin(), bytes->end()});
  // Without this, GetSetting would read the file again at the next lookup.
  setting->loaded_title_id = kernel_state_->title_id();
  return setting;
}

}  // namespace qel::system::xam
