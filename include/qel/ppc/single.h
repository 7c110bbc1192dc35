#pragma once

#include <qel/ppc/context.h>
#include <qel/types.h>

#include <bit>
#include <cmath>

// Single-precision operations of the scalar floating-point unit. Its registers hold doubles.

namespace qel::ppc {

// ---- Loads and stores
//
// The host's conversions turn a signalling NaN into a quiet one. The guest's loads and stores keep
// every bit, and games copy colours and other words through these registers. So the quiet bit is
// cleared again if it was clear. This is not an asm statement, because the compiler cannot move the
// stores to guest registers out of a loop that contains one.

inline constexpr u32 kQuietBit = 0x400000;
// The fraction of a double is this much longer than that of a float.
inline constexpr int kFractionShift = 29;

inline bool IsNan(u32 word) { return word << 1 > 0xFF000000; }

inline double WidenSingle(u32 word) {
  const double value = std::bit_cast<float>(word);
  if (IsNan(word)) [[unlikely]] {
    const u64 clear_bit = u64{~word & kQuietBit} << kFractionShift;
    return std::bit_cast<double>(std::bit_cast<u64>(value) & ~clear_bit);
  }
  return value;
}

inline u32 NarrowSingle(double value) {
  const u32 word = std::bit_cast<u32>(static_cast<float>(value));
  if (IsNan(word)) [[unlikely]] {
    const u64 clear_bit = ~std::bit_cast<u64>(value) >> kFractionShift & kQuietBit;
    return word & ~static_cast<u32>(clear_bit);
  }
  return word;
}

// ---- Multiply-add
//
// The guest rounds the exact result once, to single precision. Rounding it to a double first can
// produce a tie between two floats that the exact result is not, and then the wrong float.

// Whether the conversion to a float is exact.
inline bool IsSingle(double value) {
  return std::bit_cast<u64>(double{static_cast<float>(value)}) == std::bit_cast<u64>(value);
}

// For operands that are not single-precision numbers, which is rare, and for processors without the
// FMA instructions. The const attribute tells the compiler that guest registers stay as they are.
[[gnu::const, gnu::cold, gnu::noinline]] static inline float MultiplyAddSlowly(double a, double c,
                                                                               double b) {
  constexpr u32 kInexactFlag = 0x20;
  const double nearest = std::fma(a, c, b);
  // A tie, also one between denormal floats, has zeros in the last 28 bits.
  if ((std::bit_cast<u64>(nearest) & 0x0FFFFFFF) != 0) return static_cast<float>(nearest);

  // Round to odd: truncate, and set the last bit if the result is inexact. Rounding that once more
  // gives the same float as rounding the exact result. The empty asm statements keep the operations
  // between the changes of the rounding mode.
  const u32 mode = FPSCRRegister::getcsr();
  FPSCRRegister::setcsr((mode & ~kInexactFlag) | FPSCRRegister::kRoundingMask);
  __asm__ volatile("" : "+x"(a));
  double truncated = std::fma(a, c, b);
  __asm__ volatile("" : "+x"(truncated));
  const bool is_exact = (FPSCRRegister::getcsr() & kInexactFlag) == 0;
  FPSCRRegister::setcsr(mode);
  __asm__ volatile("" : "+x"(truncated));
  if (is_exact) return static_cast<float>(nearest);
  return static_cast<float>(std::bit_cast<double>(std::bit_cast<u64>(truncated) | 1));
}

#if defined(__FMA__)
inline constexpr bool kHasFma = true;
#else
inline const bool kHasFma = __builtin_cpu_supports("fma");
#endif

template <bool kSubtract>
double MultiplyAddOrSubtract(double a, double c, double b) {
  if (!kHasFma || !IsSingle(a) || !IsSingle(c) || !IsSingle(b)) [[unlikely]] {
    return MultiplyAddSlowly(a, c, kSubtract ? -b : b);
  }
  const float factors[] = {static_cast<float>(a), static_cast<float>(c)};
  float sum = kSubtract ? -static_cast<float>(b) : static_cast<float>(b);
#if defined(__FMA__)
  sum = __builtin_fmaf(factors[0], factors[1], sum);
#else
  // The compiler would call the C library, which takes several times as long.
  __asm__("vfmadd231ss %2, %1, %0" : "+x"(sum) : "x"(factors[0]), "x"(factors[1]));
#endif
  return sum;
}

// a * c + b
inline double MultiplyAdd(double a, double c, double b) {
  return MultiplyAddOrSubtract<false>(a, c, b);
}

// a * c - b
inline double MultiplySubtract(double a, double c, double b) {
  return MultiplyAddOrSubtract<true>(a, c, b);
}

}  // namespace qel::ppc
