#pragma once

#include <qel/memory/byte_order.h>
#include <qel/stream/byte_stream.h>
#include <qel/types.h>

#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace qel::system {
class KernelState;
}

namespace qel::system::xam {

struct X_USER_PROFILE_SETTING_DATA {
  u8 type;
  u8 unused[7];
  be_u32 value;    // a number's bits, or the size in bytes of text or binary data
  be_u32 address;  // of text or binary data
};
static_assert(sizeof(X_USER_PROFILE_SETTING_DATA) == 16);

struct X_USER_PROFILE_SETTING {
  enum Source : u32 { kNotSet, kGlobal, kTitle };

  be_u32 source;
  be_u32 unused_04;
  union {
    be_u64 xuid;
    be_u32 user_index;
  };
  be_u32 setting_id;
  be_u32 unused_14;
  X_USER_PROFILE_SETTING_DATA data;
};
static_assert(sizeof(X_USER_PROFILE_SETTING) == 40);

// The one user of the emulated console, who is always signed in. Most settings are defaults in
// memory; title-specific ones are stored in one host file each. Any thread may call it.
class UserProfile {
 public:
  // A guest buffer that receives the text and binary data of settings.
  class SettingByteStream : public stream::ByteStream {
   public:
    SettingByteStream(u32 guest_address, u8* data, std::size_t length, std::size_t offset)
        : ByteStream(data, length, offset), guest_address_(guest_address) {}

    // The guest address of the next byte.
    u32 ptr() const { return guest_address_ + static_cast<u32>(offset()); }

   private:
    const u32 guest_address_;
  };

  struct Setting {
    enum class Type : u32 { Int32 = 1, Unicode = 4, Float = 5, Binary = 6 };

    // The fields of a setting id.
    struct Key {
      u32 index : 16;
      u32 max_size : 12;
      Type type : 4;
    };

    Setting(u32 setting_id, Type type, u64 size, bool is_set)
        : setting_id(setting_id), type(type), size(size), is_set(is_set) {}
    virtual ~Setting() = default;

    // Fills a guest record. Returns false if the value does not fit the rest of the stream.
    [[nodiscard]] virtual bool Append(X_USER_PROFILE_SETTING_DATA* data,
                                      SettingByteStream* stream) const;
    // The content of the setting's file.
    virtual std::vector<u8> Serialize() const { return {}; }
    virtual void Deserialize(std::vector<u8> /*bytes*/) {}

    bool is_title_specific() const { return (setting_id & 0x3F00) == 0x3F00; }

    const u32 setting_id;
    const Type type;
    const u64 size;
    bool is_set;
    // The title that the value belongs to: none yet. 0 is a program without a title id.
    u32 loaded_title_id = 0xFFFFFFFF;
  };

  struct Int32Setting : Setting {
    Int32Setting(u32 id, i32 value) : Setting(id, Type::Int32, 4, true), value(value) {}
    bool Append(X_USER_PROFILE_SETTING_DATA* data, SettingByteStream* stream) const override;

    i32 value;
  };

  struct FloatSetting : Setting {
    FloatSetting(u32 id, float value) : Setting(id, Type::Float, 4, true), value(value) {}
    bool Append(X_USER_PROFILE_SETTING_DATA* data, SettingByteStream* stream) const override;

    float value;
  };

  struct UnicodeSetting : Setting {
    UnicodeSetting(u32 id, std::u16string text)
        : Setting(id, Type::Unicode, 8, true), value(std::move(text)) {}
    bool Append(X_USER_PROFILE_SETTING_DATA* data, SettingByteStream* stream) const override;

    std::u16string value;
  };

  struct BinarySetting : Setting {
    explicit BinarySetting(u32 id) : Setting(id, Type::Binary, 8, false) {}
    BinarySetting(u32 id, std::vector<u8> bytes)
        : Setting(id, Type::Binary, 8, true), value(std::move(bytes)) {}
    bool Append(X_USER_PROFILE_SETTING_DATA* data, SettingByteStream* stream) const override;
    std::vector<u8> Serialize() const override { return value; }
    void Deserialize(std::vector<u8> bytes) override;

    std::vector<u8> value;
  };

  UserProfile();

  u64 xuid() const { return 0xB13EBABEBABEBABE; }
  const std::string& name() const { return name_; }
  // A mask: the profile is both a local (1) and an online (2) one.
  u32 type() const { return 3; }
  u32 signin_state() const { return 1; }

  void set_kernel_state(KernelState* kernel_state) { kernel_state_ = kernel_state; }

  // Replaces the setting with the same id, and saves a title-specific one. Returns false if it
  // could not be saved; the old file is then intact, and the new value lasts for this run.
  bool AddSetting(std::unique_ptr<Setting> setting);
  // Null for an unknown id. The object never changes: a new value is a new object.
  std::shared_ptr<const Setting> GetSetting(u32 setting_id);

 private:
  std::filesystem::path SettingPath(u32 setting_id) const;
  bool SaveSetting(const Setting& setting) const;
  // Null if the running title has stored nothing under this id.
  std::unique_ptr<Setting> LoadSetting(u32 setting_id) const;

  const std::string name_ = "User";
  KernelState* kernel_state_ = nullptr;

  std::mutex mutex_;  // guards the settings and their files
  std::unordered_map<u32, std::shared_ptr<const Setting>> settings_;
};

}  // namespace qel::system::xam
