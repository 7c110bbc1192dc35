/*
 * Converts between the ids of countries, languages and locales by table, and writes their text
 * codes into guest buffers. The plXam functions do the lookups, and the id exports are references
 * to them, so host and guest callers share the same code. The string exports look up one or two
 * codes and hand them to WriteCodes, which turns an unknown id into an error. The current locale
 * comes from the user's country setting, with the game region as fallback.
 */
#include <qel/kernel/xam.h>
#include <qel/kernel/xam_locale.h>
#include <qel/ppc/export.h>
#include <qel/system/flags.h>

#include <initializer_list>
#include <iterator>
#include <string>

#include "kernel/xam/guest_text.h"
#include "kernel/xam/locale_tables.h"
#include "kernel/xam/results.h"

// The exports take their ids as u8, because only the low byte counts.

namespace qel::kernel::xam {
namespace {

// The last id of each list of countries means "other".
constexpr u8 kOtherCountry = 111;
// Derived from the table's length, so this id moves when online countries are added, whereas the
// console's own "other" stays 111.
constexpr u8 kOtherOnlineCountry = std::size(kOnlineCountryCodes) - 1;
constexpr u8 kLastLocale = std::size(kLocaleCodes) - 1;

template <typename T, std::size_t kSize>
T LookUp(const T (&table)[kSize], u8 id) {
  // The size is deduced from the array, so the bound always fits the table. An id past the end
  // gives null from a table of strings and 0 from a table of ids.
  return id < kSize ? table[id] : T{};
}

u8 RegionDefaultLocale() {
  constexpr u8 kAsia = 1, kEurope = 2;
  constexpr u32 kJapanRegion = 0x0101;
  constexpr u8 kJapan = 20, kKorea = 21, kGreatBritain = 35, kUnitedStates = 36;
  const u32 region = plXGetGameRegion();
  // The second byte selects the continent: 0x0101 gives 1 and matches Japan exactly, 0x0102 also
  // gives 1 but falls to Korea, and 0x0201 gives 2, Great Britain. Everything else becomes the
  // United States.
  const u8 continent = static_cast<u8>(region >> 8);
  if (continent == kAsia) return region == kJapanRegion ? kJapan : kKorea;
  return continent == kEurope ? kGreatBritain : kUnitedStates;
}

// Joins the codes with "-". Writes the whole text or nothing.
X_HRESULT WriteCodes(std::initializer_list<const char16_t*> codes, i32 capacity, be_u16* buffer) {
  // Must come before the cast below, where -1 would turn into a huge capacity and pass.
  if (capacity < 0) return kInvalidArgument;
  std::u16string text;
  for (const char16_t* code : codes) {
    // One unknown code fails the whole text, even if an earlier one was found.
    if (!code) return hresult::kNotFound;
    text.append(text.empty() ? u"" : u"-").append(code);
  }
  // Demands one unit more than the text, for the terminator: "en-US" has 5 and needs a capacity of
  // 6.
  if (static_cast<u32>(capacity) <= text.size()) {
    return hresult::FromError(error::kInsufficientBuffer);
  }
  // Tested last, so a null buffer with too little capacity reports the capacity instead.
  if (!buffer) return kInvalidArgument;
  WriteWideText(buffer, static_cast<u32>(capacity), text);
  return hresult::kSuccess;
}

}  // namespace

const char16_t* plXamGetCountryString(u8 country) {
  // Ids above 111 must stop here, since the larger online table may hold entries for them that are
  // not console countries.
  if (country > kOtherCountry) return nullptr;
  return kOnlineCountryCodes[country == kOtherCountry ? kOtherOnlineCountry : country];
}

const char16_t* plXamGetOnlineCountryString(u8 online_country) {
  return LookUp(kOnlineCountryCodes, online_country);
}

const char16_t* plXamGetLanguageString(u8 language) { return LookUp(kLanguageCodes, language); }

const char16_t* plXamGetOnlineLanguageString(u8 online_language) {
  return LookUp(kOnlineLanguageCodes, online_language);
}

const char16_t* plXamGetLocaleString(u8 locale) { return LookUp(kLocaleCodes, locale); }

u8 plXamGetLocaleFromCountry(u8 country) { return LookUp(kLocaleFromCountry, country); }

u8 plXamGetLocaleFromOnlineCountry(u8 online_country) {
  // Goes through the console's country. An online country without a counterpart becomes country 0
  // and gets that country's locale.
  return plXamGetLocaleFromCountry(plXamGetCountryFromOnlineCountry(online_country));
}

// The online list begins with the console's own.
u8 plXamGetCountryFromOnlineCountry(u8 online_country) {
  if (online_country == kOtherOnlineCountry) return kOtherCountry;
  // An id below 111 maps to itself if the table has a code for it. Gaps and online-only countries
  // give 0. The "other" id was handled above because its number differs between the lists.
  return online_country < kOtherCountry && kOnlineCountryCodes[online_country] ? online_country : 0;
}

u8 plXamGetOnlineCountryFromLocale(u8 locale) { return LookUp(kOnlineCountryFromLocale, locale); }

u8 plXamGetLanguageFromOnlineLanguage(u8 online_language) {
  return LookUp(kLanguageFromOnlineLanguage, online_language);
}

u8 plXamGetLocaleEx(u8 max_country, u8 max_locale) {
  const u8 country = static_cast<u8>(FLAGS_user_country_storage_());
  const u8 locale = plXamGetLocaleFromCountry(country);
  // Both ids must be within the caller's limits. With a max_country of 50, a setting of 60 is
  // dropped for the region's default, which is returned without being held to max_locale.
  return country <= max_country && locale <= max_locale ? locale : RegionDefaultLocale();
}

u8 plXamGetLocale() { return plXamGetLocaleEx(kOtherCountry, kLastLocale); }

constexpr auto& XamGetLocale_entry = plXamGetLocale;
QEL_EXPORT(XamGetLocale)

constexpr auto& XamGetLocaleEx_entry = plXamGetLocaleEx;
QEL_EXPORT(XamGetLocaleEx)

constexpr auto& XamGetOnlineCountryFromLocale_entry = plXamGetOnlineCountryFromLocale;
QEL_EXPORT(XamGetOnlineCountryFromLocale)

constexpr auto& XamGetLocaleFromOnlineCountry_entry = plXamGetLocaleFromOnlineCountry;
QEL_EXPORT(XamGetLocaleFromOnlineCountry)

constexpr auto& XamGetLanguageFromOnlineLanguage_entry = plXamGetLanguageFromOnlineLanguage;
QEL_EXPORT(XamGetLanguageFromOnlineLanguage)

constexpr auto& XamGetCountryFromOnlineCountry_entry = plXamGetCountryFromOnlineCountry;
QEL_EXPORT(XamGetCountryFromOnlineCountry)

X_HRESULT XamGetCountryString_entry(u8 country, i32 capacity, be_u16* buffer) {
  return WriteCodes({plXamGetCountryString(country)}, capacity, buffer);
}
QEL_EXPORT(XamGetCountryString)

X_HRESULT XamGetOnlineCountryString_entry(u8 online_country, i32 capacity, be_u16* buffer) {
  return WriteCodes({plXamGetOnlineCountryString(online_country)}, capacity, buffer);
}
QEL_EXPORT(XamGetOnlineCountryString)

X_HRESULT XamGetLanguageString_entry(u8 language, i32 capacity, be_u16* buffer) {
  return WriteCodes({plXamGetLanguageString(language)}, capacity, buffer);
}
QEL_EXPORT(XamGetLanguageString)

X_HRESULT XamGetOnlineLanguageString_entry(u8 online_language, i32 capacity, be_u16* buffer) {
  return WriteCodes({plXamGetOnlineLanguageString(online_language)}, capacity, buffer);
}
QEL_EXPORT(XamGetOnlineLanguageString)

X_HRESULT XamGetLocaleString_entry(u8 locale, i32 capacity, be_u16* buffer) {
  return WriteCodes({plXamGetLocaleString(locale)}, capacity, buffer);
}
QEL_EXPORT(XamGetLocaleString)

X_HRESULT XamGetLanguageLocaleString_entry(u8 language, u8 locale, i32 capacity, be_u16* buffer) {
  // The language comes first, and the capacity must cover both codes, the dash and the terminator.
  return WriteCodes({plXamGetLanguageString(language), plXamGetLocaleString(locale)}, capacity,
                    buffer);
}
QEL_EXPORT(XamGetLanguageLocaleString)

X_HRESULT XamGetOnlineLanguageAndCountryString_entry(u8 online_language, u8 online_country,
                                                     i32 capacity, be_u16* buffer) {
  return WriteCodes(
      {plXamGetOnlineLanguageString(online_language), plXamGetOnlineCountryString(online_country)},
      capacity, buffer);
}
QEL_EXPORT(XamGetOnlineLanguageAndCountryString)

}  // namespace qel::kernel::xam
