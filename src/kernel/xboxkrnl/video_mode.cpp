/*
 * Answers a guest's query for the display mode by filling its record from the configured size and
 * refresh rate, always with the NTSC standard.
 */
#include <qel/graphics/video_mode_util.h>
#include <qel/kernel/video_mode.h>
#include <qel/ppc/export.h>
#include <qel/ui/flags.h>

namespace qel::kernel::xboxkrnl {

void VdQueryVideoMode(system::X_VIDEO_MODE* mode) {
  constexpr i32 kHighDefinition = 720;
  constexpr u32 kNtsc = 1;
  i32 width = 1280;
  i32 height = kHighDefinition;
  // At 1280 by 720, the record says widescreen, since 3840 exceeds 2880, and high definition,
  // since 720 meets the limit.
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

}  // namespace qel::kernel::xboxkrnl
