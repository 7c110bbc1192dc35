/*
 * Checks the XAM exports that answer questions about language, country, time and the running
 * title. Most tests go through a table of inputs, set a flag or the TZ variable first where the
 * answer depends on it, and compare the result with the text or number left in guest memory.
 * Buffers start with known contents, so that writing too much, or writing after an error, is
 * noticed as well.
 */
#include <cstdlib>
#include <ctime>

#include "kernel/xam/xam_fixture.h"
#include "ui/fakes.h"

namespace {

using namespace qel;
using namespace qel::test;

TEST_CASE_METHOD(XamFixture, "the locale follows the low byte of the user's country") {
  const struct {
    const char* country;
    u32 locale, locale_up_to_country_50;
  } cases[] = {{"24", 13, 13}, {"53", 20, 36}, {"17", 0, 0}, {"112", 36, 36}, {"359", 36, 36}};
  for (const auto& row : cases) {
    CAPTURE(row.country);
    const ScopedFlag flag("user_country", row.country);
    CHECK(Run("XamGetLocale") == row.locale);
    // The limit is cut to its low byte as well: 0x100 + 50 counts as 50. Country 53 is above that
    // and falls back to 36, where a limit of 306 would have let it keep 20.
    CHECK(Run("XamGetLocaleEx", 0x100 + 50, 43) == row.locale_up_to_country_50);
  }
  // Every locale's country leads back to it.
  for (u32 locale = 1; locale <= 43; ++locale) {
    // Goes from locale to country and back, so two locales that shared a country would fail here.
    CHECK(Run("XamGetLocaleFromOnlineCountry", Run("XamGetOnlineCountryFromLocale", locale)) ==
          locale);
  }
}

TEST_CASE_METHOD(XamFixture, "locale codes are written whole or not at all") {
  const struct {
    const char* name;
    u32 language, place, capacity, result;
    // Rows that expect an error keep this default, the buffer's first contents, to show that
    // nothing was written.
    std::u16string text = u"-----";
  } cases[] = {
      {"XamGetLanguageLocaleString", 0x101, 36, 6, 0, u"en-US"},
      {"XamGetLanguageLocaleString", 1, 36, 5, 0x8007007A},
      {"XamGetLanguageLocaleString", 10, 36, 6, 0x80070490},
      {"XamGetLanguageLocaleString", 10, 36, 0x80000000, 0x80070057},
      {"XamGetOnlineLanguageAndCountryString", 60, 235, 6, 0, u"tk-ZM"},
      {"XamGetOnlineLanguageAndCountryString", 1, 237, 6, 0x80070490},
  };
  // "en-US" needs 6 characters with its terminator, so 5 are too few. Language 10 has no code, yet
  // a capacity of 0x80000000 gives another error for it, so the capacity is checked first.
  for (const auto& row : cases) {
    CAPTURE(row.name, row.language, row.place, row.capacity);
    const auto buffer = NewWideText(u"-----");
    CHECK(Run(row.name, row.language, row.place, row.capacity, buffer) == row.result);
    CHECK(WideText(buffer) == row.text);
  }
}

TEST_CASE_METHOD(XamFixture, "each kind of id has a table of codes of its own") {
  const struct {
    const char* name;
    u32 id;
    std::u16string code;
    u32 id_without_code;
  } cases[] = {{"XamGetCountryString", 111, u"ZZ", 112},
               {"XamGetOnlineCountryString", 111, u"AF", 112},
               {"XamGetLanguageString", 13, u"sv", 10},
               {"XamGetOnlineLanguageString", 13, u"da", 61},
               {"XamGetLocaleString", 13, u"DE", 44}};
  // Room for a code of two letters and its terminator.
  const auto buffer = NewArray<be_u16>(3);
  for (const auto& row : cases) {
    CAPTURE(row.name);
    CHECK(Run(row.name, row.id, 3, buffer) == 0);
    CHECK(WideText(buffer) == row.code);
    CHECK(Run(row.name, row.id_without_code, 3, buffer) == 0x80070490);
  }
  CHECK(Run("XamGetLanguageFromOnlineLanguage", 17) == 13);
}

TEST_CASE_METHOD(XamFixture, "dates and times are local, and truncated to the buffer") {
  constexpr u64 kNoon = 127771344000000000;  // 22 November 2005, UTC
  // POSIX counts hours west of Greenwich, so -13:05 lies east. Noon UTC becomes 01:05 on the next
  // day, which shows in both the date and the time.
  setenv("TZ", "EAST-13:05", 1);
  tzset();
  const auto buffer = NewArray<be_u16>(16);
  Run("XamFormatDateString", 0, kNoon, buffer, 16);
  CHECK(WideText(buffer) == u"11/23/2005");
  Run("XamFormatTimeString", 0, kNoon, buffer, 6);
  CHECK(WideText(buffer) == u"01:05");
  Run("XamFormatTimeString", 0, kNoon, buffer, 3);
  CHECK(WideText(buffer) == u"01");
  // The zero is left over from "01:05". A capacity of 3 covers "01" and its terminator, and
  // nothing behind them may change.
  CHECK(buffer.host_address()[3] == u'0');
  unsetenv("TZ");
  tzset();
}

TEST_CASE_METHOD(XamFixture, "games see the user's language, or English") {
  // 12 is the highest setting passed on. Zero, 13 and the largest 32-bit number all become 1, and
  // both ways of asking must agree.
  const std::pair<const char*, u32> languages[] = {{"1", 1}, {"3", 3},  {"12", 12},
                                                   {"0", 1}, {"13", 1}, {"4294967295", 1}};
  for (const auto& [setting, language] : languages) {
    const ScopedFlag flag("user_language", setting);
    const auto console_setting = New<be_u32>();
    CHECK(Run("XGetLanguage") == language);
    CHECK(Run("ExGetXConfigSetting", 3, 9, console_setting, 4, 0) == 0);
    CHECK(*console_setting == language);
  }
}

TEST_CASE_METHOD(XamFixture, "a resource locator names a module or a local file") {
  const auto buffer = NewArray<be_u16>(64);
  // Only the low 32 bits of the module are printed, so 0x100000ABC becomes ABC.
  Run("XamBuildResourceLocator", 0x100000ABC, NewWideText(u"skin"), NewWideText(u"main"), buffer,
      64);
  CHECK(WideText(buffer) == u"section://ABC,skin#main");
  Run("XamBuildGamercardResourceLocator", 0, buffer, 64);
  CHECK(WideText(buffer) == u"file://media:/gamercrd.xzp#");
}

TEST_CASE_METHOD(XamFixture, "the system library hands out guest memory, or says that it cannot") {
  const auto address = New<be_u32>();
  REQUIRE(Run("XamGetExecutionId", address) == 0);
  // Word 3 is at byte 12, where the fixture stored the title id in the execution info.
  CHECK(memory.TranslateVirtual<be_u32*>(*address)[3] == kTitleId);
  const u32 schema = Run("XamGetOnlineSchema");
  CHECK(Run("XamGetOnlineSchema") == schema);
  // The first word is a guest address that points just behind an 8-byte header, in the same block.
  CHECK(*memory.TranslateVirtual<be_u32*>(schema) == schema + 8);

  CHECK(Run("XamAlloc", 0, 16, address) == 0);
  CHECK(*address != 0);
  for (const u32 size : {0x70000000u, 0xFFFFFFFFu}) {
    CHECK(Run("XamAlloc", 0, size, address) == 0x8007000E);
    // The address still held the earlier allocation, so a failed call must clear it, or a game
    // could go on to use the old block.
    CHECK(*address == 0);
  }
}

}  // namespace
