#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

namespace qel::graphics {

// What a pixel shader needs to write a color format on the pixel shader interlock path.
struct PSIColorFormatInfo {
  // The clamp range; NaN for the formats that are not clamped.
  float rgb_low = 0;
  float alpha_low = 0;
  float rgb_high = 0;
  float alpha_high = 0;
  // The bits of a sample's first and second word that keep their stored value. All ones in both
  // means that the target is not written at all.
  u32 keep_low = 0;
  u32 keep_high = 0;

  bool keeps_everything() const { return (keep_low & keep_high) == ~0u; }
};

// `write_mask` has red in bit 0 and alpha in bit 3.
PSIColorFormatInfo GetPSIColorFormatInfo(xenos::ColorRenderTargetFormat format, u32 write_mask);

}  // namespace qel::graphics
