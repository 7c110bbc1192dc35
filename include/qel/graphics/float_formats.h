#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

// The guest GPU's own number encodings. Shaders that convert them must agree with these functions.
namespace qel::graphics::xenos {

// Piecewise-linear gamma: 8-bit gamma codes against 10-bit linear values, both normalised to [0,
// 1].
float PWLGammaToLinear(float gamma);
float LinearToPWLGamma(float linear);

// 7e3: an unsigned 10-bit float with 3 exponent bits, up to 31.875. Higher bits are ignored.
float Float7e3To32(u32 value);

// 20e4: an unsigned 24-bit float with 4 exponent bits, below 2. Negative values and NaN become 0.
u32 Float32To20e4(float value, bool round_to_nearest_even);
float Float20e4To32(u32 value);

const char* GetColorRenderTargetFormatName(ColorRenderTargetFormat format);
const char* GetDepthRenderTargetFormatName(DepthRenderTargetFormat format);

}  // namespace qel::graphics::xenos
