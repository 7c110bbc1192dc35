/*
 * Constant tables that turn ids into two-letter codes and translate between the console's
 * numbering and that of the online service. Lookups can be chained: console country 103 gives
 * locale 36, which gives online country 103, and all three have the code "US". The number at the
 * end of a row is the id of its first entry. Nothing here checks a range, so an id must be
 * compared with the size of the table before it is used as an index.
 */
#pragma once

#include <qel/types.h>

// The console's ids of countries, languages and locales; each table is indexed by one of them. The
// online service has longer lists of its own. `{}` marks an id without a code.
namespace qel::kernel::xam {

// clang-format off
// The console's own list of countries is this one up to id 110, and then its last entry.
inline constexpr const char16_t* kOnlineCountryCodes[] = {
    u"ZZ",  u"AE",  u"AL",  u"AM",  u"AR",  u"AT",  u"AU",  u"AZ",  u"BE",  u"BG",   // 0
    u"BH",  u"BN",  u"BO",  u"BR",  u"BY",  u"BZ",  u"CA",  {},     u"CH",  u"CL",  // 10
    u"CN",  u"CO",  u"CR",  u"CZ",  u"DE",  u"DK",  u"DO",  u"DZ",  u"EC",  u"EE",   // 20
    u"EG",  u"ES",  u"FI",  u"FO",  u"FR",  u"GB",  u"GE",  u"GR",  u"GT",  u"HK",   // 30
    u"HN",  u"HR",  u"HU",  u"ID",  u"IE",  u"IL",  u"IN",  u"IQ",  u"IR",  u"IS",   // 40
    u"IT",  u"JM",  u"JO",  u"JP",  u"KE",  u"KG",  u"KR",  u"KW",  u"KZ",  u"LB",   // 50
    u"LI",  u"LT",  u"LU",  u"LV",  u"LY",  u"MA",  u"MC",  u"MK",  u"MN",  u"MO",   // 60
    u"MV",  u"MX",  u"MY",  u"NI",  u"NL",  u"NO",  u"NZ",  u"OM",  u"PA",  u"PE",   // 70
    u"PH",  u"PK",  u"PL",  u"PR",  u"PT",  u"PY",  u"QA",  u"RO",  u"RU",  u"SA",   // 80
    u"SE",  u"SG",  u"SI",  u"SK",  {},     u"SV",  u"SY",  u"TH",  u"TN",  u"TR",  // 90
    u"TT",  u"TW",  u"UA",  u"US",  u"UY",  u"UZ",  u"VE",  u"VN",  u"YE",  u"ZA",   // 100
    u"ZW",  u"AF",  {},     u"AD",  u"AO",  u"AI",  {},     u"AG",  u"AW",  u"BS",  // 110
    u"BD",  u"BB",  u"BJ",  u"BM",  u"BT",  u"BA",  u"BW",  u"BF",  u"BI",  u"KH",   // 120
    u"CM",  u"CV",  u"KY",  u"CF",  u"TD",  u"CX",  u"CC",  u"KM",  u"CG",  u"CD",   // 130
    u"CK",  u"CI",  u"CY",  u"DJ",  u"DM",  {},     u"GQ",  u"ER",  u"ET",  u"FK",  // 140
    u"FJ",  u"GF",  u"PF",  u"GA",  u"GM",  u"GH",  u"GI",  u"GL",  u"GD",  u"GP",   // 150
    {},     u"GG",  u"GN",  u"GW",  u"GY",  u"HT",  u"JE",  u"KI",  u"LA",  u"LS",  // 160
    u"LR",  u"MG",  u"MW",  u"ML",  u"MT",  u"MH",  u"MQ",  u"MR",  u"MU",  u"YT",   // 170
    u"FM",  u"MD",  u"ME",  u"MS",  u"MZ",  u"MM",  u"NA",  u"NR",  u"NP",  u"AN",   // 180
    u"NC",  u"NE",  u"NG",  u"NU",  u"NF",  {},     u"PW",  u"PS",  u"PG",  u"PN",  // 190
    u"RE",  u"RW",  u"WS",  u"SM",  u"ST",  u"SN",  u"RS",  u"SC",  u"SL",  u"SB",   // 200
    u"SO",  u"LK",  u"SH",  u"KN",  u"LC",  u"PM",  u"VC",  u"SR",  u"SZ",  u"TJ",   // 210
    u"TZ",  u"TL",  u"TG",  u"TK",  u"TO",  u"TM",  u"TC",  u"TV",  u"UG",  u"VU",   // 220
    u"VA",  {},     u"VG",  u"WF",  u"EH",  u"ZM",  u"ZZ",                          // 230
};

// Id 10 is a null pointer, so a reader must test for null before using the entry as text. Ids 8
// and 17 both give "zh", so a search by code cannot tell them apart.
inline constexpr const char16_t* kLanguageCodes[] = {
    u"zz",  u"en",  u"ja",  u"de",  u"fr",  u"es",  u"it",  u"ko",  u"zh",  u"pt",   // 0
    {},     u"pl",  u"ru",  u"sv",  u"tr",  u"nb",  u"nl",  u"zh",                  // 10
};

// The ids agree with those of kLanguageCodes up to 9, but only in part after that: 13 is "da" here
// and "sv" there. An id of this list has to go through kLanguageFromOnlineLanguage before it can
// index the console's table.
inline constexpr const char16_t* kOnlineLanguageCodes[] = {
    u"zz",  u"en",  u"ja",  u"de",  u"fr",  u"es",  u"it",  u"ko",  u"zh",  u"pt",   // 0
    u"zh",  u"pl",  u"ru",  u"da",  u"fi",  u"nb",  u"nl",  u"sv",  u"cs",  u"el",   // 10
    u"hu",  u"sk",  u"id",  u"ms",  u"ar",  u"bg",  u"et",  u"hr",  u"he",  u"is",   // 20
    u"kk",  u"lt",  u"lv",  u"ro",  u"sl",  u"th",  u"tr",  u"uk",  u"vi",  u"ps",   // 30
    u"sq",  u"hy",  u"bn",  u"be",  u"km",  u"am",  u"fo",  u"ka",  u"kl",  u"sw",   // 40
    u"ky",  u"lb",  u"mk",  u"mt",  u"mn",  u"ne",  u"ur",  u"rw",  u"wo",  u"si",   // 50
    u"tk",                                                                           // 60
};

// The position is the locale's id. kLocaleFromCountry holds these positions and
// kOnlineCountryFromLocale is indexed by them, so an entry inserted in the middle would shift the
// meaning of both.
inline constexpr const char16_t* kLocaleCodes[] = {
    u"ZZ",  u"AU",  u"AT",  u"BE",  u"BR",  u"CA",  u"CL",  u"CN",  u"CO",  u"CZ",   // 0
    u"DK",  u"FI",  u"FR",  u"DE",  u"GR",  u"HK",  u"HU",  u"IN",  u"IE",  u"IT",   // 10
    u"JP",  u"KR",  u"MX",  u"NL",  u"NZ",  u"NO",  u"PL",  u"PT",  u"SG",  u"SK",   // 20
    u"ZA",  u"ES",  u"SE",  u"CH",  u"TW",  u"GB",  u"US",  u"RU",  u"ZZ",  u"TR",   // 30
    u"AR",  u"SA",  u"IL",  u"AE",                                                   // 40
};

// Has 112 entries, for the console's country ids only. A country without a locale of its own gives
// 0, as 2, "AL", does. The last id, 111, gives locale 38, "ZZ"; in the online list 111 is "AF", so
// online ids above 110 must not be looked up here.
inline constexpr u8 kLocaleFromCountry[] = {
    0,   43,  0,   0,   40,  2,   1,   0,   3,   0,    // 0
    0,   0,   0,   4,   0,   0,   5,   0,   33,  6,    // 10
    7,   8,   0,   9,   13,  10,  0,   0,   0,   0,    // 20
    0,   31,  11,  0,   12,  35,  0,   14,  0,   15,   // 30
    0,   0,   16,  0,   18,  42,  17,  0,   0,   0,    // 40
    19,  0,   0,   20,  0,   0,   21,  0,   0,   0,    // 50
    0,   0,   0,   0,   0,   0,   0,   0,   0,   0,    // 60
    0,   22,  0,   0,   23,  25,  24,  0,   0,   0,    // 70
    0,   0,   26,  0,   27,  0,   0,   0,   37,  41,   // 80
    32,  28,  0,   29,  0,   0,   0,   0,   0,   39,   // 90
    0,   34,  0,   36,  0,   0,   0,   0,   0,   30,   // 100
    0,   38,                                           // 110
};

// The way back from kLocaleFromCountry, but into the online list. From locale 1 on, both sides
// have the same code: 20 is "JP" and gives 53, also "JP". Locale 38 gives 236, the "ZZ" that ends
// the online list, and not the console's 111.
inline constexpr u8 kOnlineCountryFromLocale[] = {
    2,   6,   5,   8,   13,  16,  19,  20,  21,  23,   // 0
    25,  32,  34,  24,  37,  39,  42,  46,  44,  50,   // 10
    53,  56,  71,  74,  76,  75,  82,  84,  91,  93,   // 20
    109, 31,  90,  18,  101, 35,  103, 88,  236, 99,   // 30
    4,   89,  45,  1,                                  // 40
};

// A language that the console lacks becomes 1, English, as 13, "da", does. Three have another
// number on the console: 10 gives 17, 17 gives 13 and 36 gives 14, with the same code on both
// sides. A language added to kOnlineLanguageCodes needs an entry here too, or its id would read
// past the end.
inline constexpr u8 kLanguageFromOnlineLanguage[] = {
    0,   1,   2,   3,   4,   5,   6,   7,   8,   9,    // 0
    17,  11,  12,  1,   1,   15,  16,  13,  1,   1,    // 10
    1,   1,   1,   1,   1,   1,   1,   1,   1,   1,    // 20
    1,   1,   1,   1,   1,   1,   14,  1,   1,   1,    // 30
    1,   1,   1,   1,   1,   1,   1,   1,   1,   1,    // 40
    1,   1,   1,   1,   1,   1,   1,   1,   1,   1,    // 50
    1,                                                 // 60
};
// clang-format on

}  // namespace qel::kernel::xam
