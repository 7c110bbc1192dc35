/*
 * Works out where the guest's picture goes on the host render target and which areas around it to
 * clear. The picture is fitted to the surface by aspect ratio, rescaled to the target's pixels and
 * corrected for rounding gaps, and the strips left around it become clear rectangles. When no part
 * of the picture would be visible, the result just clears the whole target. Letterboxing and the
 * safe area are read from the settings on each computation, while overscan cutoff and dithering
 * come from the configuration passed in.
 */
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/ui/guest_output_paint_flow.h>

#include <algorithm>
#include <atomic>
#include <string>

QEL_DEFINE_FLAG(bool, present_letterbox, true, "UI/Presenter",
                "Enable letterboxing for non-native aspect ratios");
QEL_DEFINE_FLAG(i32, present_safe_area_x, 90, "UI/Presenter",
                "Horizontal safe area percentage (0-100)")
    .range(0, 100);
QEL_DEFINE_FLAG(i32, present_safe_area_y, 90, "UI/Presenter",
                "Vertical safe area percentage (0-100)")
    .range(0, 100);
QEL_DEFINE_FLAG(std::string, present_effect, "bilinear", "UI/Presenter",
                "Guest output effect: bilinear")
    .allowed({"bilinear"})
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(bool, present_dither, false, "UI/Presenter",
                "Enable output dithering in the final present pass")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(bool, present_allow_overscan_cutoff, false, "UI/Presenter",
                "Allow overscan cutoff based on safe area settings")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);

namespace qel::ui {
namespace {

// The picture's extent along one axis.
struct Span {
  // Negative when overscan cutoff makes the picture larger than the surface, which is why the
  // spans are signed.
  i64 start;
  i64 size;

  i64 end() const { return start + size; }
};

// One axis of the surface, and the guest's aspect ratio along it.
struct Axis {
  i64 surface;
  i64 aspect;
  i32 safe_area_percent;
};

// Rounds to the nearest integer, with halves going away from zero, for a positive divisor: 7 / 2
// gives 4 and -7 / 2 gives -4. Plain division would round negative starts towards zero.
i64 DivideRounded(i64 dividend, i64 divisor) {
  return (dividend + (dividend < 0 ? -divisor : divisor) / 2) / divisor;
}

Span Centered(i64 size, const Axis& axis) { return {(axis.surface - size) / 2, size}; }

// Scaling the picture to fill the surface along `slack` overflows it along `tight`. It is shrunk
// until its safe area fits there. Returns the spans along `slack` and `tight`.
std::pair<Span, Span> Fit(const Axis& slack, const Axis& tight, bool allow_cutoff) {
  // A safe area of 0 would make the divisions below divide by zero, and 100 leaves nothing to cut,
  // so both count as no cutoff.
  const bool cuts_off =
      allow_cutoff && tight.safe_area_percent > 0 && tight.safe_area_percent < 100;
  const i64 percent = cuts_off ? tight.safe_area_percent : 100;
  i64 slack_size = slack.surface;
  // A 1280x720 guest on a 2560x1080 surface would need a height of 1440 to fill the width. Without
  // cutoff, the height becomes 1080 and the width 1920. With a 90% safe area, the height becomes
  // 1200, of which 60 rows are lost at the top and bottom, and the width 2133.
  i64 tight_size = DivideRounded(slack.surface * tight.aspect, slack.aspect);
  if (tight.surface * 100 < percent * tight_size) {
    tight_size = DivideRounded(tight.surface * 100, percent);
    // With letterboxing off, the slack axis keeps the full surface, so the picture is stretched
    // instead of getting bars.
    if (FLAGS_present_letterbox_storage_()) {
      slack_size = DivideRounded(tight.surface * 100 * slack.aspect, tight.aspect * percent);
    }
  }
  return {Centered(slack_size, slack), Centered(tight_size, tight)};
}

Span Rescale(Span span, i64 from, i64 to) {
  return {DivideRounded(span.start * to, from), DivideRounded(span.size * to, from)};
}

// Rounding can leave a picture in the corner with a gap on the two opposite sides.
void ExpandIfInCorner(Span& x, Span& y, PixelSize target) {
  const auto falls_short = [](Span span, u32 size) {
    return (span.start == 0 || span.start == 1) && span.size < size;
  };
  // Both axes must fall short, since a picture that is short along one axis alone is ordinary
  // letterboxing.
  if (!falls_short(x, target.width) || !falls_short(y, target.height)) return;
  // The flag is shared by all calls, so the warning appears once per run and not with every frame.
  static std::atomic_flag warned;
  if (!warned.test_and_set()) {
    QEL_LOG_WARN(log::core,
                 "Presenter: expanding guest output from {}x{} to host render target {}x{} to "
                 "avoid top-left-only presentation",
                 x.size, y.size, target.width, target.height);
  }
  x.size = target.width;
  y.size = target.height;
}

// Strips without area are dropped here, which lets the caller pass edges that lie outside the
// target without testing them.
void AddClearRectangle(GuestOutputPaintFlow& flow, i64 left, i64 top, i64 right, i64 bottom) {
  if (left >= right || top >= bottom) return;
  flow.letterbox_clear_rectangles[flow.letterbox_clear_rectangle_count++] = {
      static_cast<u32>(left), static_cast<u32>(top), static_cast<u32>(right - left),
      static_cast<u32>(bottom - top)};
}

GuestOutputPaintFlow ClearEverything(PixelSize target) {
  return {.letterbox_clear_rectangle_count = 1,
          .letterbox_clear_rectangles = {{{0, 0, target.width, target.height}}}};
}

}  // namespace

GuestOutputPaintConfig GuestOutputPaintConfig::FromSettings() {
  // present_effect has a single allowed value, which is the default effect.
  GuestOutputPaintConfig config;
  config.SetAllowOverscanCutoff(FLAGS_present_allow_overscan_cutoff_storage_());
  config.SetDither(FLAGS_present_dither_storage_());
  return config;
}

GuestOutputPaintFlow GetGuestOutputPaintFlow(const GuestOutputProperties& properties,
                                             PixelSize surface, PixelSize target,
                                             const GuestOutputPaintConfig& config) {
  // Besides having nothing to show, zero sizes must not get further, because the surface sizes are
  // divisors in Rescale.
  if (!properties.IsActive() || !target.width || !target.height || !surface.width ||
      !surface.height) {
    return ClearEverything(target);
  }

  const Axis horizontal = {surface.width, properties.screen_width,
                           FLAGS_present_safe_area_x_storage_()};
  const Axis vertical = {surface.height, properties.screen_height,
                         FLAGS_present_safe_area_y_storage_()};
  Span x, y;
  // Compares the aspect ratios by cross-multiplication, which stays exact in integers. When the
  // surface is wider than the guest's picture, the horizontal axis has the slack. Fit returns the
  // slack span first, hence the swapped order in the other branch.
  if (horizontal.aspect * vertical.surface < vertical.aspect * horizontal.surface) {
    std::tie(x, y) = Fit(horizontal, vertical, config.GetAllowOverscanCutoff());
  } else {
    std::tie(y, x) = Fit(vertical, horizontal, config.GetAllowOverscanCutoff());
  }
  x = Rescale(x, surface.width, target.width);
  y = Rescale(y, surface.height, target.height);
  ExpandIfInCorner(x, y, target);
  // A tiny target can round a side down to zero, and a picture that lies fully outside leaves
  // nothing to draw.
  if (!x.size || !y.size || x.end() <= 0 || y.end() <= 0 || x.start >= target.width ||
      y.start >= target.height) {
    return ClearEverything(target);
  }

  // Dithering an unscaled 8-bit picture would only add noise to exact values.
  const bool is_exact_copy = properties.is_8bpc && x.size == properties.frontbuffer_width &&
                             y.size == properties.frontbuffer_height;
  GuestOutputPaintFlow flow = {
      .effect = config.GetDither() && !is_exact_copy ? GuestOutputPaintEffect::kBilinearDither
                                                     : GuestOutputPaintEffect::kBilinear,
      .output_x = static_cast<i32>(x.start),
      .output_y = static_cast<i32>(y.start),
      .output_size = {static_cast<u32>(x.size), static_cast<u32>(y.size)},
  };
  // The top and bottom strips span the full width and the side strips fill just the rows between
  // them, so no pixel is cleared twice. A 1920x1080 picture at x = 320 on a 2560x1080 target gives
  // two strips, 0 to 320 and 2240 to 2560.
  const i64 top = std::max<i64>(y.start, 0);
  const i64 bottom = std::min<i64>(y.end(), target.height);
  AddClearRectangle(flow, 0, 0, target.width, top);
  AddClearRectangle(flow, 0, top, x.start, bottom);
  AddClearRectangle(flow, x.end(), top, target.width, bottom);
  AddClearRectangle(flow, 0, bottom, target.width, target.height);
  return flow;
}

}  // namespace qel::ui
