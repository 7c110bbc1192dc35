#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "json.h"
#include "platform.h"

namespace orrun {

struct Settings {
  std::optional<std::uint32_t> fps;  // none: automatic; 0: unlimited
  bool native_primary = true;
  bool fullscreen = true;
  std::string resolution;  // empty: the game's default
  bool msvc_license = false;
  std::optional<std::string> repo_root;  // none: found automatically

  // Resets a frame rate or resolution that the page does not offer.
  void sanitize();

  bool operator==(const Settings&) const = default;
};

// Missing fields take their defaults and unknown ones are ignored. A wrong type throws Error.
Settings settings_from_json(const Json& object);
Json settings_to_json(const Settings& settings);

// Returns the defaults if the file is missing or invalid.
Settings load_settings(const fs::path& path);
// Throws Error, and then leaves the old file as it was.
void store_settings(const fs::path& path, const Settings& settings);

// The highest offered frame rate that the display can show. `refresh_hz` is 0 when unknown.
std::uint32_t automatic_fps(std::uint32_t refresh_hz);

}  // namespace orrun
