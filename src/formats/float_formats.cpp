/*
 * Converts single values between 32-bit floats and the packed encodings of the render targets, and
 * names the target formats. Each gamma function saturates its input, picks one of four straight
 * segments and evaluates it. The two unpacking functions mask their input and share one decoder,
 * while packing to 20e4 works directly on the bits of the float.
 */
#include <qel/graphics/float_formats.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace qel::graphics::xenos {
namespace {

// NaN becomes 0.
float Saturate(float value) { return value > 0.0f ? std::min(value, 1.0f) : 0.0f; }

// Exact, because every value of the small formats is a float.
float DecodeSmallFloat(u32 value, int mantissa_bits, int exponent_bias) {
  // An exponent field of 0 marks a denormal: no implicit one, and the scale of exponent 1. The
  // highest exponent is an ordinary one, not infinity, so 7e3 0x3FF gives 255 * 2^(7 - 3 - 7) =
  // 31.875.
  const u32 implicit_one = 1u << mantissa_bits;
  const int exponent = static_cast<int>(value >> mantissa_bits);
  const u32 significand = (value & (implicit_one - 1)) | (exponent ? implicit_one : 0);
  return std::ldexp(static_cast<float>(significand),
                    std::max(exponent, 1) - exponent_bias - mantissa_bits);
}

}  // namespace

float PWLGammaToLinear(float gamma) {
  static constexpr struct Segment {
    float start, scale, offset;
  } kSegments[] = {{192.0f / 255.0f, 1.0f / 128.0f, -1024.0f},
                   {96.0f / 255.0f, 1.0f / 256.0f, -256.0f},
                   {64.0f / 255.0f, 1.0f / 512.0f, -64.0f},
                   {0.0f, 1.0f / 1024.0f, 0.0f}};
  gamma = Saturate(gamma);
  // The last segment starts at 0 and the input is saturated, so the search ends inside the table.
  const Segment* segment = kSegments;
  while (gamma < segment->start) ++segment;
  const float linear = gamma * (255.0f * 1024.0f * segment->scale) + segment->offset;
  // For 1.0, `linear` is 2040 - 1024 = 1016, and the truncated 1016 / 128 adds the 7 that is
  // missing to 1023.
  return (1.0f / 1023.0f) * (std::trunc(segment->scale * linear) + linear);
}

float LinearToPWLGamma(float linear) {
  static constexpr struct Segment {
    float start, scale, base;
  } kSegments[] = {{512.0f / 1023.0f, 1023.0f / 8.0f, 128.0f / 255.0f},
                   {128.0f / 1023.0f, 1023.0f / 4.0f, 64.0f / 255.0f},
                   {64.0f / 1023.0f, 1023.0f / 2.0f, 32.0f / 255.0f},
                   {0.0f, 1023.0f, 0.0f}};
  linear = Saturate(linear);
  const Segment* segment = kSegments;
  while (linear < segment->start) ++segment;
  return std::trunc(linear * segment->scale) * (1.0f / 255.0f) + segment->base;
}

float Float7e3To32(u32 value) { return DecodeSmallFloat(value & 0x3FF, 7, 3); }

float Float20e4To32(u32 value) { return DecodeSmallFloat(value & 0xFFFFFF, 20, 15); }

u32 Float32To20e4(float value, bool round_to_nearest_even) {
  constexpr u32 kLargest = 0x3FFFFFF8;
  constexpr u32 kSmallestNormal = 0x38800000;
  constexpr u32 kBiasDifference = 112;
  // The negated comparison also sends NaN to 0.
  if (!(value > 0.0f)) return 0;
  u32 bits = std::bit_cast<u32>(value);
  if (bits >= kLargest) return 0xFFFFFF;
  if (bits >= kSmallestNormal) {
    bits -= kBiasDifference << 23;
  } else {
    // Denormals get their implicit one made explicit before the shift. The limit of 24 clears the
    // whole significand and keeps the shift below the width of the type.
    bits = ((bits & 0x7FFFFF) | 0x800000) >> std::min(kBiasDifference + 1 - (bits >> 23), 24u);
  }
  // Ties go to even: low bits of 4 become 7 after an even result but carry after an odd one. A
  // carry into the exponent is still the right value.
  if (round_to_nearest_even) bits += 3 + (bits >> 3 & 1);
  return bits >> 3;
}

const char* GetColorRenderTargetFormatName(ColorRenderTargetFormat format) {
  switch (format) {
#define NAME(name)                    \
  case ColorRenderTargetFormat::name: \
    return #name
    NAME(k_8_8_8_8);
    NAME(k_8_8_8_8_GAMMA);
    NAME(k_2_10_10_10);
    NAME(k_2_10_10_10_FLOAT);
    NAME(k_16_16);
    NAME(k_16_16_16_16);
    NAME(k_16_16_FLOAT);
    NAME(k_16_16_16_16_FLOAT);
    NAME(k_2_10_10_10_AS_10_10_10_10);
    NAME(k_2_10_10_10_FLOAT_AS_16_16_16_16);
    NAME(k_32_FLOAT);
    NAME(k_32_32_FLOAT);
#undef NAME
  }
  return "kUnknown";
}

const char* GetDepthRenderTargetFormatName(DepthRenderTargetFormat format) {
  switch (format) {
    case DepthRenderTargetFormat::kD24S8:
      return "kD24S8";
    case DepthRenderTargetFormat::kD24FS8:
      return "kD24FS8";
  }
  return "kUnknown";
}

}  // namespace qel::graphics::xenos
