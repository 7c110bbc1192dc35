/*
 * Converts the settings to and from JSON, loads and stores them as a file, and picks a frame rate
 * for a display. Reading checks types only and throws on a mismatch; values of the right type that
 * are not on offer are dropped by sanitize, which load_settings calls and settings_from_json does
 * not.
 */
#include "settings.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "error.h"
#include "file.h"

namespace orrun {
namespace {

// Must stay in descending order, because automatic_fps returns the first rate that fits.
constexpr std::uint32_t kFrameRates[] = {144, 120, 60, 30};

// The second parameter is unused and only selects the overload by the field's type.
bool holds(const Json& value, const bool&) { return value.is_boolean(); }
bool holds(const Json& value, const std::string&) { return value.is_string(); }
bool holds(const Json& value, const std::uint32_t&) {
  // Compared as 64 bits, because reading 4294967296 straight into 32 bits would give 0, which
  // means unlimited. Negative numbers and fractions already fail the first test.
  return value.is_number_unsigned() && value.get<std::uint64_t>() <= UINT32_MAX;
}

template <typename T>
void read_field(const Json& object, const char* name, T& field) {
  const auto value = object.find(name);
  if (value == object.end()) return;
  if (!holds(*value, field)) {
    throw Error("invalid value " + to_json_text(*value) + " for " + name + " in struct Settings");
  }
  field = value->get<T>();
}

template <typename T>
void read_field(const Json& object, const char* name, std::optional<T>& field) {
  // A missing field and an explicit null both leave the option empty. Otherwise emplace makes a
  // value for the plain overload to check and fill.
  if (!object.value(name, Json()).is_null()) read_field(object, name, field.emplace());
}

template <typename T>
Json or_null(const std::optional<T>& value) {
  return value ? Json(*value) : Json();
}

}  // namespace

void Settings::sanitize() {
  // An empty option differs from 0 and gets here too, but resetting it changes nothing.
  if (fps != 0u && std::ranges::count(kFrameRates, fps.value_or(0)) == 0) fps.reset();
  if (resolution != "1080p" && resolution != "1440p" && resolution != "4k") resolution.clear();
}

Settings settings_from_json(const Json& object) {
  if (!object.is_object()) {
    throw Error(std::string("invalid type ") + object.type_name() + ", expected struct Settings");
  }
  Settings settings;
  read_field(object, "fps", settings.fps);
  read_field(object, "native_primary", settings.native_primary);
  read_field(object, "fullscreen", settings.fullscreen);
  read_field(object, "resolution", settings.resolution);
  read_field(object, "msvc_license", settings.msvc_license);
  read_field(object, "repo_root", settings.repo_root);
  return settings;
}

Json settings_to_json(const Settings& settings) {
  return {
      {"fps", or_null(settings.fps)},          {"native_primary", settings.native_primary},
      {"fullscreen", settings.fullscreen},     {"resolution", settings.resolution},
      {"msvc_license", settings.msvc_license}, {"repo_root", or_null(settings.repo_root)},
  };
}

Settings load_settings(const fs::path& path) {
  try {
    Settings settings = settings_from_json(parse_json(read_file(path)));
    settings.sanitize();
    return settings;
  } catch (const Error&) {
    // One field of the wrong type discards the whole file, not just that field.
    return {};
  }
}

void store_settings(const fs::path& path, const Settings& settings) {
  create_folders(path.parent_path());
  replace_file(path, to_json_text(settings_to_json(settings), 2));
}

// Examples: 59 gives 60, as 60 - 1 <= 59, while 58 gives 30; 100 gives 60 and 143 gives 144.
std::uint32_t automatic_fps(std::uint32_t refresh_hz) {
  if (refresh_hz == 0) return 60;
  // One hertz of slack: a 59.94 Hz display may report 59.
  for (const std::uint32_t rate : kFrameRates) {
    if (rate - 1 <= refresh_hz) return rate;
  }
  // Reached only for displays below 29 Hz.
  return 30;
}

}  // namespace orrun
