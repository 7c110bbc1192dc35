/*
 * Reads two big-endian formats that describe a title: a database of entries found by section and
 * id, and a game info block made of tagged chunks. The wrappers keep pointers into the caller's
 * buffer, so that buffer must outlive them and every block they return. RecordAt gives null for a
 * record that does not fit, and lookups in damaged data then end early with an empty or default
 * result.
 */
#include <qel/system/util/xdbf.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "system/loader/image_data.h"

namespace qel::system::util {
namespace {

using runtime::RecordAt;
using Bytes = std::span<const u8>;

// Puts the first character in the highest byte, the order in which a big-endian field reads it:
// "XDBF" becomes 0x58444246.
constexpr u32 Tag(const char (&text)[5]) {
  return u32(text[0]) << 24 | u32(text[1]) << 16 | u32(text[2]) << 8 | u32(text[3]);
}

constexpr u64 kAchievementTable = Tag("XACH");
constexpr u64 kStringSettings = Tag("XSTC");
constexpr u64 kIcon = 0x8000;
constexpr u16 kTitleName = 0x8000;

struct Header {
  be_u32 magic;
  be_u32 version;
  be_u32 entry_table_length;
  be_u32 entry_count;
  be_u32 free_table_length;
  be_u32 free_count;
};
static_assert(sizeof(Header) == 24);

struct FreeEntry {
  be_u32 offset;
  be_u32 size;
};

#pragma pack(push, 1)
// Entries lie 18 bytes apart with no gap before the id, hence the packing.
struct Entry {
  be_u16 section;
  be_u64 id;
  be_u32 offset;
  be_u32 size;
};
#pragma pack(pop)
static_assert(sizeof(Entry) == 18);

// The header of string tables and achievement tables.
struct TableHeader {
  u8 unknown_00[12];
  be_u16 count;
};
static_assert(sizeof(TableHeader) == 14);

struct StringHeader {
  be_u16 id;
  be_u16 size;
};

Bytes ToBytes(const XdbfBlock& block) { return {block.data, block.size}; }

}  // namespace

XdbfWrapper::XdbfWrapper(const u8* data, std::size_t size) {
  if (!data || size <= sizeof(Header)) return;
  if (RecordAt<Header>({data, size}, 0)->magic != Tag("XDBF")) return;
  data_ = data;
  size_ = size;
}

XdbfBlock XdbfWrapper::GetEntry(XdbfSection section, u64 id) const {
  const Bytes bytes(data_, size_);
  const auto* header = RecordAt<Header>(bytes, 0);
  // The data follows both tables at their full length, used or not. With room for 512 entries and
  // 512 free ones it starts at 24 + 512 * 18 + 512 * 8 = 13336.
  const u64 data_start = sizeof(Header) + u64{header->entry_table_length} * sizeof(Entry) +
                         u64{header->free_table_length} * sizeof(FreeEntry);
  for (u32 i = 0; i < header->entry_count; ++i) {
    const auto* entry = RecordAt<Entry>(bytes, sizeof(Header) + u64{i} * sizeof(Entry));
    if (!entry) break;
    if (entry->section != u16(section) || entry->id != id) continue;
    const u64 start = data_start + entry->offset;
    // The first test keeps the subtraction in the second from wrapping. With 100 bytes and a start
    // of 90, an entry of 20 is refused because only 10 are left.
    if (start > size_ || entry->size > size_ - start) break;
    return {data_ + start, entry->size};
  }
  return {};
}

// The table's id is the language. Its strings vary in length and have no index, so each one before
// the wanted one has to be stepped over.
std::string XdbfWrapper::GetStringTableEntry(XLanguage language, u16 string_id) const {
  const Bytes table = ToBytes(GetEntry(XdbfSection::kStringTable, u64(language)));
  const auto* header = RecordAt<TableHeader>(table, 0);
  u64 offset = sizeof(TableHeader);
  for (u32 i = 0; header && i < header->count; ++i) {
    const auto* string = RecordAt<StringHeader>(table, offset);
    if (!string) break;
    offset += sizeof(StringHeader);
    if (string->size > table.size() - offset) break;
    if (string->id == string_id) {
      return {reinterpret_cast<const char*>(table.data() + offset), string->size};
    }
    offset += string->size;
  }
  return {};
}

std::vector<XdbfAchievementTableEntry> XdbfWrapper::GetAchievements() const {
  const Bytes table = ToBytes(GetEntry(XdbfSection::kMetadata, kAchievementTable));
  const auto* header = RecordAt<TableHeader>(table, 0);
  if (!header) return {};
  const auto* first = reinterpret_cast<const XdbfAchievementTableEntry*>(header + 1);
  const std::size_t present = (table.size() - sizeof(*header)) / sizeof(*first);
  // The count comes from the data and is not relied on: a count of 50 with room for 30 entries
  // yields 30.
  return {first, first + std::min<std::size_t>(header->count, present)};
}

std::string XdbfGameData::title(XLanguage language) const {
  return GetStringTableEntry(language, kTitleName);
}

XLanguage XdbfGameData::default_language() const {
  const XdbfBlock settings = GetEntry(XdbfSection::kMetadata, kStringSettings);
  // The language is the 32-bit value at byte 12 of the settings. English stands in when the entry
  // is missing or too short.
  const auto* language = RecordAt<be_u32>(ToBytes(settings), 12);
  return language ? XLanguage(language->get()) : XLanguage::kEnglish;
}

// A language counts as present when the title has a name in it.
XLanguage XdbfGameData::GetExistingLanguage(XLanguage requested) const {
  return title(requested).empty() ? default_language() : requested;
}

XdbfBlock XdbfGameData::icon() const { return GetEntry(XdbfSection::kImage, kIcon); }

namespace {

struct ChunkHeader {
  be_u32 tag;
  be_u32 size;
};

// The data of an "EXEC" chunk. The size in the chunk is not reliable.
struct ExecutableInfo {
  char virtual_title_id[33];
  char module_name[43];
  char build_description[65];
};
static_assert(sizeof(ExecutableInfo) == 141);

// The text up to its terminator. The last byte is treated as one.
template <std::size_t kSize>
std::string FixedText(const char (&text)[kSize]) {
  // A field of 33 bytes without a terminator gives 32 characters.
  return {text, ::strnlen(text, kSize - 1)};
}

}  // namespace

// Walks chunks of an 8-byte header and its data: one at 0 with a size of 4 puts the next at 12. An
// "EXEC" chunk is stepped over by the size of its structure instead. The offset has 64 bits, so a
// huge size ends the loop and does not wrap.
GameInfoWrapper::GameInfoWrapper(const u8* data, std::size_t size) {
  const Bytes bytes(data, data ? size : 0);
  for (u64 offset = 0; offset < bytes.size();) {
    const auto* chunk = RecordAt<ChunkHeader>(bytes, offset);
    offset += sizeof(ChunkHeader);
    u64 chunk_size = chunk ? chunk->size.get() : 0;
    if (chunk && chunk->tag == Tag("COMM") && RecordAt<be_u32>(bytes, offset)) {
      common_ = data + offset;
    } else if (chunk && chunk->tag == Tag("TITL")) {
      title_ = data + offset;
    } else if (chunk && chunk->tag == Tag("EXEC") && RecordAt<ExecutableInfo>(bytes, offset)) {
      executable_ = data + offset;
      chunk_size = sizeof(ExecutableInfo);
    } else {
      // An unknown tag or a cut-off chunk rejects the whole block, even if a "COMM" chunk was
      // found before it.
      common_ = nullptr;
      return;
    }
    offset += chunk_size;
  }
}

// Needs a block in which the constructor found "COMM", as it checked there that these four bytes
// exist. The two functions below need "EXEC" likewise.
u32 GameInfo::title_id() const { return *reinterpret_cast<const be_u32*>(common_); }

std::string GameInfo::virtual_title_id() const {
  return FixedText(reinterpret_cast<const ExecutableInfo*>(executable_)->virtual_title_id);
}

std::string GameInfo::module_name() const {
  return FixedText(reinterpret_cast<const ExecutableInfo*>(executable_)->module_name);
}

}  // namespace qel::system::util
