/*
 * Turns the configured resolution into a width and height. The text is normalized first, then read
 * as two numbers around an x or looked up among the presets. If it gives nothing, the window size
 * flags and then the video mode flags are tried.
 */
#include <qel/cvar.h>
#include <qel/graphics/video_mode_util.h>
#include <qel/ui/flags.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <string>

namespace qel::graphics::video_mode_util {
namespace {

bool ParsePositive(std::string_view text, i32& value) {
  i32 parsed;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), parsed);
  // The whole text must be a number, so 720p fails here, as do zero and overflow.
  if (error != std::errc() || end != text.data() + text.size() || parsed <= 0) return false;
  value = parsed;
  return true;
}

}  // namespace

bool TryParseResolutionPreset(std::string_view text, i32& width, i32& height) {
  static constexpr struct {
    std::string_view name;
    i32 width;
    i32 height;
  } kPresets[] = {{"480p", 640, 480},    {"540p", 960, 540},    {"720p", 1280, 720},
                  {"900p", 1600, 900},   {"1080p", 1920, 1080}, {"1440p", 2560, 1440},
                  {"1800p", 3200, 1800}, {"2160p", 3840, 2160}, {"4k", 3840, 2160}};
  std::string name;
  for (const unsigned char c : text) {
    // 1920 X 1080 becomes 1920x1080, and 4K becomes 4k.
    if (!std::isspace(c) && c != '-' && c != '_') name += static_cast<char>(std::tolower(c));
  }
  const std::size_t separator = name.find('x');
  if (separator != name.npos && separator != 0 && separator + 1 != name.size()) {
    // The width waits in a local until the height is valid, so failure leaves both outputs
    // unchanged.
    i32 parsed_width;
    if (!ParsePositive(std::string_view(name).substr(0, separator), parsed_width) ||
        !ParsePositive(std::string_view(name).substr(separator + 1), height)) {
      return false;
    }
    width = parsed_width;
    return true;
  }
  const auto preset =
      std::ranges::find(kPresets, name, [](const auto& known) { return known.name; });
  if (preset == std::end(kPresets)) return false;
  width = preset->width;
  height = preset->height;
  return true;
}

bool ResolveConfiguredSize(i32& width, i32& height) {
  if (TryParseResolutionPreset(cvar::CopyString(FLAGS_resolution_storage_), width, height)) {
    return true;
  }
  width = FLAGS_window_width_storage_();
  height = FLAGS_window_height_storage_();
  if (width > 0 && height > 0) return true;
  width = FLAGS_video_mode_width_storage_();
  height = FLAGS_video_mode_height_storage_();
  // On failure, the outputs hold this last unusable pair.
  return width > 0 && height > 0;
}

}  // namespace qel::graphics::video_mode_util
