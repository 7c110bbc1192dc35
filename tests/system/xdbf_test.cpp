/*
 * Checks the readers of title data and of chunked title information against bytes built here. The
 * small builders make single records, TitleData joins them into one file through WriteXdbf, and
 * the tests read it whole, without settings, and cut off at each length. The chunk test grows one
 * buffer step by step, so its checks depend on their order.
 */
#include <qel/system/util/xdbf.h>

#include <catch2/catch_test_macros.hpp>

#include "system/xdbf_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using namespace qel::system::util;
using qel::mkxex::Bytes;

// The title's number among the texts of a language. The icon has the same number among the images.
constexpr u16 kTitle = 0x8000;
constexpr u64 kAchievements = 0x58414348;
constexpr u64 kSettings = 0x58535443;

Bytes Settings(XLanguage language) {
  Bytes record(12);
  mkxex::AppendRecord(record, be_u32(u32(language)));
  return record;
}

// The count is written as given, apart from the number of records, so that a table can promise
// more than it holds.
Bytes Achievements(u16 count, const std::vector<u16>& ids) {
  Bytes table(12);
  mkxex::AppendRecord(table, be_u16(count));
  for (const u16 id : ids) {
    mkxex::AppendRecord(table, XdbfAchievementTableEntry{.id = id, .gamerscore = 50});
  }
  return table;
}

Bytes TitleData() {
  // Two images share one id, and the first has to win: the icon is the one of 3 bytes, not of 1.
  return test::WriteXdbf({
      test::StringTable(XLanguage::kEnglish, {{1, "one"}, {kTitle, "Title"}, {2, "two"}}),
      test::StringTable(XLanguage::kGerman, {{kTitle, "Titel"}}),
      test::StringTable(XLanguage::kFrench, {{kTitle, ""}}),
      {XdbfSection::kMetadata, kSettings, Settings(XLanguage::kGerman)},
      {XdbfSection::kMetadata, kAchievements, Achievements(2, {1, 7})},
      {XdbfSection::kImage, 0x8000, {1, 2, 3}},
      {XdbfSection::kImage, 0x8000, {4}},
  });
}

TEST_CASE("a title's data gives its name, texts, achievements and icon") {
  const Bytes bytes = TitleData();
  const XdbfGameData data(bytes.data(), bytes.size());
  REQUIRE(data.is_valid());
  CHECK(data.title() == "Titel");
  CHECK(data.title(XLanguage::kEnglish) == "Title");
  CHECK(data.GetStringTableEntry(XLanguage::kEnglish, 2) == "two");
  CHECK(data.GetStringTableEntry(XLanguage::kEnglish, 3).empty());
  CHECK(data.GetStringTableEntry(XLanguage::kJapanese, 1).empty());
  CHECK(data.GetExistingLanguage(XLanguage::kEnglish) == XLanguage::kEnglish);
  // French has a table, but its title is empty, so the language of the settings is given, as for
  // Japanese, which has no table.
  CHECK(data.GetExistingLanguage(XLanguage::kFrench) == XLanguage::kGerman);
  CHECK(data.GetExistingLanguage(XLanguage::kJapanese) == XLanguage::kGerman);
  CHECK(data.icon().size == 3);
  CHECK_FALSE(data.GetEntry(XdbfSection::kImage, 1));

  const auto achievements = data.GetAchievements();
  REQUIRE(achievements.size() == 2);
  CHECK(achievements[1].id == 7);
  CHECK(achievements[1].gamerscore == 50);
}

TEST_CASE("title data without settings speaks English") {
  const Bytes bytes = test::WriteXdbf({test::StringTable(XLanguage::kGerman, {{kTitle, "Titel"}})});
  CHECK(XdbfGameData(bytes.data(), bytes.size()).default_language() == XLanguage::kEnglish);
}

TEST_CASE("title data that is cut off gives what is left") {
  CHECK_FALSE(XdbfGameData(nullptr, 100).is_valid());
  const Bytes whole = TitleData();
  for (std::size_t size = 0; size < whole.size(); ++size) {
    // In memory of its own, so that reading further is noticed.
    const Bytes part(whole.begin(), whole.begin() + size);
    const XdbfGameData data(part.data(), part.size());
    // The header takes 4 + 5 * 4 = 24 bytes and is not enough alone. From 25 bytes on the data is
    // valid, even with its entry table cut.
    CHECK(data.is_valid() == (size > 24));
    if (!data.is_valid()) continue;
    CHECK(data.GetAchievements().size() <= 2);
    // A text comes whole or not at all: "Tit" would be wrong.
    CHECK((data.title(XLanguage::kEnglish).empty() || data.title(XLanguage::kEnglish) == "Title"));
    // The answer depends on where the cut falls, so what counts here is that the call stays within
    // the part.
    data.GetExistingLanguage(XLanguage::kFrench);
  }

  // The table promises 9 achievements and holds one, so the list must end with the data.
  const Bytes boasting =
      test::WriteXdbf({{XdbfSection::kMetadata, kAchievements, Achievements(9, {1})},
                       test::StringTable(XLanguage::kEnglish, {})});
  CHECK(XdbfGameData(boasting.data(), boasting.size()).GetAchievements().size() == 1);
}

// The size is written as given and not taken from the data: EXEC says 0 here although 141 bytes
// follow.
void AppendChunk(Bytes& bytes, std::string_view tag, u32 size, const Bytes& data) {
  test::AppendText(bytes, tag);
  mkxex::AppendRecord(bytes, be_u32(size));
  mkxex::Append(bytes, data);
}

TEST_CASE("a title's information in chunks needs all three of them") {
  Bytes executable(141);
  executable[0] = 'v';
  executable[33] = 'm';
  Bytes bytes;
  AppendChunk(bytes, "EXEC", 0, executable);
  AppendChunk(bytes, "TITL", 0, {});
  CHECK_FALSE(GameInfo(bytes.data(), bytes.size()).is_valid());
  AppendChunk(bytes, "COMM", 4, {0x12, 0x34, 0x56, 0x78});
  const GameInfo info(bytes.data(), bytes.size());
  REQUIRE(info.is_valid());
  CHECK(info.title_id() == 0x12345678);
  CHECK(info.virtual_title_id() == "v");
  CHECK(info.module_name() == "m");

  // Without its last byte, COMM has 3 of its 4 bytes.
  CHECK_FALSE(GameInfo(bytes.data(), bytes.size() - 1).is_valid());
  // A tag besides the three spoils information that was valid before.
  AppendChunk(bytes, "ELSE", 0, {});
  CHECK_FALSE(GameInfo(bytes.data(), bytes.size()).is_valid());
}

}  // namespace
