#pragma once

#include <qel/types.h>

#include <array>
#include <optional>

// The position of the guest's picture in the window, and the borders to clear around it.

namespace qel::ui {

struct GuestOutputProperties {
  u32 frontbuffer_width = 0;
  u32 frontbuffer_height = 0;
  // Only their ratio matters: it is the aspect ratio to show the picture at.
  u32 screen_width = 0;
  u32 screen_height = 0;
  bool is_8bpc = false;

  bool IsActive() const {
    return frontbuffer_width && frontbuffer_height && screen_width && screen_height;
  }
};

class GuestOutputPaintConfig {
 public:
  enum class Effect : u32 { kBilinear };

  static GuestOutputPaintConfig FromSettings();

  bool GetAllowOverscanCutoff() const { return allow_overscan_cutoff_; }
  void SetAllowOverscanCutoff(bool allow) { allow_overscan_cutoff_ = allow; }
  Effect GetEffect() const { return effect_; }
  void SetEffect(Effect effect) { effect_ = effect; }
  bool GetDither() const { return dither_; }
  void SetDither(bool dither) { dither_ = dither; }

  bool operator==(const GuestOutputPaintConfig&) const = default;

 private:
  bool allow_overscan_cutoff_ = false;
  Effect effect_ = Effect::kBilinear;
  bool dither_ = false;
};

enum class GuestOutputPaintEffect : u32 { kBilinear, kBilinearDither };
inline constexpr u32 kGuestOutputPaintEffectCount = 2;

struct PixelSize {
  u32 width = 0;
  u32 height = 0;

  bool operator==(const PixelSize&) const = default;
};

struct GuestOutputPaintFlow {
  struct ClearRectangle {
    u32 x, y, width, height;

    bool operator==(const ClearRectangle&) const = default;
  };

  // Empty when no part of the picture is visible.
  std::optional<GuestOutputPaintEffect> effect;
  // In render target pixels. With overscan cut-off the picture extends beyond the target.
  i32 output_x = 0;
  i32 output_y = 0;
  PixelSize output_size;

  u32 letterbox_clear_rectangle_count = 0;
  std::array<ClearRectangle, 4> letterbox_clear_rectangles = {};
};

// Fits the picture to the surface, then scales the result to the render target, which the back end
// stretches over the surface if their sizes differ.
GuestOutputPaintFlow GetGuestOutputPaintFlow(const GuestOutputProperties& properties,
                                             PixelSize surface, PixelSize render_target,
                                             const GuestOutputPaintConfig& config);

}  // namespace qel::ui
