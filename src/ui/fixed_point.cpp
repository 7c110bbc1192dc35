#include <qel/ui/fixed_point.h>

#include <bit>
#include <cmath>

namespace qel::ui {

// Integer arithmetic, because the calling thread's rounding mode may be the guest's.
i32 FloatToD3D11Fixed16p8(float value) {
  if (!(std::fabs(value) >= 1.0f / 512)) return 0;
  if (value >= 32767.99609375f) return 0x7FFFFF;
  if (value <= -32768.0f) return -0x800000;

  // The biased exponent at which the mantissa's last bit is worth 1/256. The range checks leave
  // only smaller ones.
  constexpr u32 kUnitExponent = 142;
  const u32 bits = std::bit_cast<u32>(value);
  const i32 mantissa = i32((bits & 0x7FFFFF) | 0x800000);
  const i32 scaled = value < 0 ? -mantissa : mantissa;
  const u32 shift = kUnitExponent - ((bits >> 23) & 0xFF);
  return (scaled + (1 << (shift - 1)) - 1 + ((scaled >> shift) & 1)) >> shift;
}

}  // namespace qel::ui
