#pragma once

#include <qel/types.h>

// The console's ids of countries, languages and locales, and their two-letter codes. An unknown id
// maps to 0, or to a null code.
namespace qel::kernel::xam {

const char16_t* plXamGetCountryString(u8 country);
const char16_t* plXamGetOnlineCountryString(u8 online_country);
const char16_t* plXamGetLanguageString(u8 language);
const char16_t* plXamGetOnlineLanguageString(u8 online_language);
const char16_t* plXamGetLocaleString(u8 locale);

u8 plXamGetLocaleFromCountry(u8 country);
u8 plXamGetLocaleFromOnlineCountry(u8 online_country);
u8 plXamGetCountryFromOnlineCountry(u8 online_country);
u8 plXamGetOnlineCountryFromLocale(u8 locale);
u8 plXamGetLanguageFromOnlineLanguage(u8 online_language);

// The locale of `user_country`. A title that supports only ids up to these limits gets the default
// of the game region for newer ones.
u8 plXamGetLocaleEx(u8 max_country, u8 max_locale);
u8 plXamGetLocale();

}  // namespace qel::kernel::xam
