#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

#include <cstddef>
#include <string>
#include <vector>

// Views of a title's resources: its name, icon and achievements. They do not own the data, which is
// mostly a resource of the game's image in guest memory, and ignore entries outside truncated data.
namespace qel::system {

enum class XLanguage : u32 {
  kEnglish = 1,
  kJapanese = 2,
  kGerman = 3,
  kFrench = 4,
  kSpanish = 5,
  kItalian = 6,
  kKorean = 7,
  kTraditionalChinese = 8,
  kPortuguese = 9,
  kSimplifiedChinese = 10,
  kPolish = 11,
  kRussian = 12,
};

}  // namespace qel::system

namespace qel::system::util {

enum class XdbfSection : u16 { kMetadata = 1, kImage = 2, kStringTable = 3 };

struct XdbfBlock {
  const u8* data = nullptr;
  std::size_t size = 0;

  explicit operator bool() const { return data != nullptr; }
};

struct XdbfAchievementTableEntry {
  be_u16 id;
  be_u16 label_id;
  be_u16 description_id;
  be_u16 unachieved_id;
  be_u32 image_id;
  be_u16 gamerscore;
  be_u16 unknown_0E;
  be_u32 flags;
  u8 unknown_14[16];
};
static_assert(sizeof(XdbfAchievementTableEntry) == 36);

// A container of entries that a section and an id name.
class XdbfWrapper {
 public:
  XdbfWrapper() = default;
  // Invalid when the data is no such container; then no other function may be called.
  XdbfWrapper(const u8* data, std::size_t size);

  bool is_valid() const { return data_ != nullptr; }

  XdbfBlock GetEntry(XdbfSection section, u64 id) const;
  // Empty when the language has no such text.
  std::string GetStringTableEntry(XLanguage language, u16 string_id) const;
  std::vector<XdbfAchievementTableEntry> GetAchievements() const;

 private:
  const u8* data_ = nullptr;
  std::size_t size_ = 0;
};

class XdbfGameData : public XdbfWrapper {
 public:
  using XdbfWrapper::XdbfWrapper;

  std::string title() const { return title(default_language()); }
  std::string title(XLanguage language) const;
  XLanguage default_language() const;
  // The language itself when the title speaks it, otherwise the title's own.
  XLanguage GetExistingLanguage(XLanguage requested) const;
  XdbfBlock icon() const;
};

// Another form of a title's data: a list of chunks.
class GameInfoWrapper {
 public:
  // Invalid unless the data contains all chunks; then no other function may be called.
  GameInfoWrapper(const u8* data, std::size_t size);

  bool is_valid() const { return common_ && title_ && executable_; }

 protected:
  const u8* common_ = nullptr;
  const u8* title_ = nullptr;
  const u8* executable_ = nullptr;
};

class GameInfo : public GameInfoWrapper {
 public:
  using GameInfoWrapper::GameInfoWrapper;

  u32 title_id() const;
  std::string virtual_title_id() const;
  std::string module_name() const;
};

}  // namespace qel::system::util
