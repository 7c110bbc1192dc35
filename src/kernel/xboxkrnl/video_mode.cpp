#include <qel/cvar.h>
#include <qel/graphics/video_mode_util.h>
#include <qel/kernel/video_mode.h>
#include <qel/ppc/export.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <string>

QEL_DEFINE_FLAG(int32_t, window_width, 0, "UI/Window",
                "Window width in logical pixels (0 = use app default)")
    .range(0, 8192);
QEL_DEFINE_FLAG(int32_t, window_height, 0, "UI/Window",
                "Window height in logical pixels (0 = use app default)")
    .range(0, 8192);
QEL_DEFINE_FLAG(int32_t, video_mode_width, 1280, "Display", "Guest video mode width in pixels")
    .range(640, 4095)
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(int32_t, video_mode_height, 720, "Display", "Guest video mode height in pixels")
    .range(480, 4095)
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, resolution, "", "Display",
                "Common resolution preset for both guest video mode and window (for example: 720p, "
                "1080p, 1440p, 4k, 1280x720)");
QEL_DEFINE_FLAG(double, video_mode_refresh_rate, 60, "Display",
                "Guest video mode refresh rate in Hz (the vblank timer follows changes)")
    .range(24, 240);

namespace qel {
namespace graphics::video_mode_util {
namespace {

bool ParsePositive(std::string_view text, i32& value) {
  i32 parsed;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), parsed);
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
    if (!std::isspace(c) && c != '-' && c != '_') name += static_cast<char>(std::tolower(c));
  }
  const std::size_t separator = name.find('x');
  if (separator != name.npos && separator != 0 && separator + 1 != name.size()) {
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
  if (TryParseResolutionPreset(FLAGS_resolution_storage_(), width, height)) return true;
  width = FLAGS_window_width_storage_();
  height = FLAGS_window_height_storage_();
  if (width > 0 && height > 0) return true;
  width = FLAGS_video_mode_width_storage_();
  height = FLAGS_video_mode_height_storage_();
  return width > 0 && height > 0;
}

}  // namespace graphics::video_mode_util

namespace kernel::xboxkrnl {

void VdQueryVideoMode(system::X_VIDEO_MODE* mode) {
  constexpr i32 kHighDefinition = 720;
  constexpr u32 kNtsc = 1;
  i32 width = 1280;
  i32 height = kHighDefinition;
  graphics::video_mode_util::ResolveConfiguredSize(width, height);
  *mode = {
      .display_width = static_cast<u32>(width),
      .display_height = static_cast<u32>(height),
      .is_widescreen = i64{width} * 3 > i64{height} * 4,
      .is_hi_def = height >= kHighDefinition,
      .refresh_rate = static_cast<float>(FLAGS_video_mode_refresh_rate_storage_()),
      .video_standard = kNtsc,
  };
}

void VdQueryVideoMode_entry(MappedPtr<system::X_VIDEO_MODE> mode) {
  VdQueryVideoMode(mode.host_address());
}
QEL_EXPORT(VdQueryVideoMode)

}  // namespace kernel::xboxkrnl
}  // namespace qel
