/*
 * Checks the vector helpers that carry out guest instructions on a host register, by comparing
 * them with plain scalar formulas or with bytes counted out by hand. CheckLanes does this for
 * operations on separate elements, while shifts of the whole register are compared with a 128-bit
 * integer. The guest numbers its bytes from the other end of the register, so the permutation and
 * load tests go through FromGuest and ToGuest and state their expectations in guest order.
 */
#include <qel/ppc.h>

#include <algorithm>
#include <array>
#include <bit>
#include <catch2/catch_test_macros.hpp>
#include <cmath>
#include <limits>
#include <vector>

namespace {

using namespace qel::ppc;
using Vector = simde__m128i;

// Has the size of a register for element types of one, two or four bytes, which is what lets
// std::bit_cast convert between the two.
template <typename T>
using Lanes = std::array<T, 16 / sizeof(T)>;

// The casts fold to the element type, so -1 is 255 for u8. Some values then coincide, such as 127
// and the maximum of i8, which merely repeats a pair.
template <typename T>
const std::vector<T> kEdges = {0,
                               1,
                               2,
                               127,
                               static_cast<T>(-1),
                               static_cast<T>(-2),
                               std::numeric_limits<T>::min(),
                               std::numeric_limits<T>::max(),
                               static_cast<T>(std::numeric_limits<T>::max() / 2 + 1)};

// The last count is included: Counts(7) holds the eight values 0 to 7.
std::vector<int> Counts(int last) {
  std::vector<int> counts;
  for (int count = 0; count <= last; ++count) counts.push_back(count);
  return counts;
}

// Applies the operation to every pair of the values, in every element, and compares with a formula.
template <typename T, typename B, typename Formula>
void CheckLanes(Vector (*operation)(Vector, Vector), const std::vector<B>& second_values,
                Formula formula) {
  // The start index rotates the second values through the elements, so that each of them meets the
  // first value in an odd element. Even elements hold the complement of the first value, so
  // neighbours differ and a carry or shift that crosses an element border shows.
  for (T first : kEdges<T>) {
    for (std::size_t start = 0; start < second_values.size(); ++start) {
      Lanes<T> a, b, expected;
      for (std::size_t i = 0; i < a.size(); ++i) {
        a[i] = i % 2 ? first : static_cast<T>(~first);
        b[i] = static_cast<T>(second_values[(start + i) % second_values.size()]);
        // The formula works in a wider type and the cast cuts its result to the element: for u8,
        // 255 << 7 is 0x7F80 and leaves 0x80.
        expected[i] = static_cast<T>(formula(a[i], b[i]));
      }
      CHECK(std::bit_cast<Lanes<T>>(
                operation(std::bit_cast<Vector>(a), std::bit_cast<Vector>(b))) == expected);
    }
  }
}

TEST_CASE("elements are added, averaged and compared over their whole range") {
  // The sum is taken in 64 bits, where 0xFFFFFFFF + 2 does not wrap and can be clamped.
  CheckLanes<u32>(simde_mm_adds_epu32, kEdges<u32>,
                  [](u64 a, u64 b) { return std::min<u64>(a + b, 0xFFFFFFFF); });
  // Halves round up, for negative numbers too: 1 and 2 give 2, -1 and -2 give -1. The wide type
  // keeps the sum of two maxima from overflowing.
  const auto average = [](i64 a, i64 b) { return (a + b + 1) >> 1; };
  CheckLanes<i8>(simde_mm_avg_epi8, kEdges<i8>, average);
  CheckLanes<i16>(simde_mm_avg_epi16, kEdges<i16>, average);
  CheckLanes<i32>(simde_mm_avg_epi32, kEdges<i32>, average);
  // -1 becomes an element of ones. The operands count as unsigned, so 0x80 is greater than 0x7F,
  // which a signed comparison would deny.
  const auto greater = [](u32 a, u32 b) { return a > b ? -1 : 0; };
  CheckLanes<u8>(simde_mm_cmpgt_epu8, kEdges<u8>, greater);
  CheckLanes<u16>(simde_mm_cmpgt_epu16, kEdges<u16>, greater);
}

TEST_CASE("elements shift by every count, and by sixteen to nothing") {
  CheckLanes<u8>(simde_mm_sllv_epi8, Counts(7), [](u32 a, u32 n) { return a << n; });
  CheckLanes<u16>(simde_mm_sllv_epi16, Counts(15), [](u32 a, u32 n) { return a << n; });
  // A count of 16 is defined here because the formula shifts a 32-bit number; it leaves zero, and
  // the helper must do the same.
  CheckLanes<u16>(simde_mm_srlv_epi16, Counts(16), [](u32 a, u32 n) { return a >> n; });
  CheckLanes<i16>(simde_mm_srav_epi16, Counts(15), [](i32 a, i32 n) { return a >> n; });
}

TEST_CASE("the register shifts as one number by every count") {
  using Number = unsigned __int128;
  const Number a = Number{0x8123456789ABCDEF} << 64 | 0xF0E1D2C3B4A59687;
  for (u32 count = 0; count < 256; ++count) {
    CAPTURE(count);
    // Only the last byte counts; the others are noise.
    const Number b = Number{0x5555555555555555} << 64 | 0x7777777777777700 | count;
    const auto shifted = [&](Vector (*operation)(Vector, Vector)) {
      return std::bit_cast<Number>(operation(std::bit_cast<Vector>(a), std::bit_cast<Vector>(b)));
    };
    // The low three bits shift by bits and the next four by whole bytes; the top bit is ignored. A
    // count of 0x93 gives 3 bits and 16 bits, that is two bytes.
    const u32 bits = count & 7;
    const u32 whole_bytes = count & 0x78;
    CHECK((shifted(simde_mm_vsl) == a << bits));
    CHECK((shifted(simde_mm_vsr) == a >> bits));
    CHECK((shifted(simde_mm_vslo) == a << whole_bytes));
    CHECK((shifted(simde_mm_vsro) == a >> whole_bytes));
  }
}

TEST_CASE("numbers become words, saturated at both ends, and words become the nearest number") {
  constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  struct Case {
    float number;
    i32 as_signed;
    u32 as_unsigned;
  };
  // Fractions are cut towards zero, and a NaN gives 0. 2147483520 and 4294967040 are the last
  // floats below 2^31 and 2^32, so they convert exactly, while the next float up saturates.
  for (const Case& c : {Case{kNaN, 0, 0},
                        {-kNaN, 0, 0},
                        {kInfinity, INT32_MAX, UINT32_MAX},
                        {-kInfinity, INT32_MIN, 0},
                        {-0.0f, 0, 0},
                        {-1.9f, -1, 0},
                        {1.9f, 1, 1},
                        {2147483520.0f, 2147483520, 2147483520},
                        {0x1p31f, INT32_MAX, 0x80000000},
                        {-0x1p31f, INT32_MIN, 0},
                        {-3e9f, INT32_MIN, 0},
                        {4294967040.0f, INT32_MAX, 4294967040},
                        {0x1p32f, INT32_MAX, UINT32_MAX}}) {
    CAPTURE(c.number);
    const simde__m128 x = simde_mm_set1_ps(c.number);
    CHECK(std::bit_cast<Lanes<i32>>(simde_mm_vctsxs(x))[3] == c.as_signed);
    CHECK(std::bit_cast<Lanes<u32>>(simde_mm_vctuxs(x))[3] == c.as_unsigned);
  }
  // Words above 2^24 may fall between two floats. 0x1000001 is a tie and goes to the even
  // 0x1000000, the tie 0x1000003 goes up to 0x1000004, and 0x80000081 is just past the middle of a
  // step of 256 and goes up to 0x80000100.
  for (u32 word : {0u, 1u, 0x1000001u, 0x1000003u, 0x7FFFFFFFu, 0x80000000u, 0x80000081u,
                   0xFFFFFF7Fu, 0xFFFFFFFFu}) {
    CAPTURE(word);
    const simde__m128 number = simde_mm_cvtepu32_ps_(simde_mm_set1_epi32(static_cast<i32>(word)));
    CHECK(std::bit_cast<Lanes<float>>(number)[0] == static_cast<float>(word));
  }
}

using GuestBytes = std::array<u8, 16>;

// The array is taken by value, so the reversal leaves the caller's bytes alone.
Vector FromGuest(GuestBytes bytes) {
  std::ranges::reverse(bytes);
  return std::bit_cast<Vector>(bytes);
}

GuestBytes ToGuest(Vector image) {
  auto bytes = std::bit_cast<GuestBytes>(image);
  std::ranges::reverse(bytes);
  return bytes;
}

GuestBytes Counting(int first) {
  GuestBytes bytes;
  for (int i = 0; i < 16; ++i) bytes[i] = static_cast<u8>(first + i);
  return bytes;
}

TEST_CASE("a permutation takes any byte of both registers") {
  GuestBytes control;
  GuestBytes expected;
  for (int i = 0; i < 16; ++i) {
    // Seven is odd, so the sixteen picks differ, and they fall in both registers. The inputs hold
    // 100 plus the index: element 3 picks index 21, the sixth byte of the second register, with
    // the value 121 and the control byte 0xF5.
    const int picked = i * 7 % 32;
    control[i] = static_cast<u8>(picked | (i % 2 ? 0xE0 : 0));  // the upper bits mean nothing
    expected[i] = static_cast<u8>(100 + picked);
  }
  CHECK(ToGuest(simde_mm_perm_epi8_(FromGuest(Counting(100)), FromGuest(Counting(116)),
                                    FromGuest(control))) == expected);
}

// The guest reads unaligned data in one of two ways: by two partial loads, or by two whole ones
// that it joins with a permutation. Both must find the sixteen bytes at the address.
TEST_CASE("unaligned loads find their bytes at every distance from a boundary") {
  alignas(16) std::array<u8, 32> memory;
  for (int i = 0; i < 32; ++i) memory[i] = static_cast<u8>(i + 1);
  // A table has one row of sixteen bytes for each distance, and the load requires the row to be
  // aligned to sixteen.
  const auto row = [](const u8* table, int k) {
    return simde_mm_load_si128((Vector*)&table[k * 16]);
  };
  const auto block = [&](int index) { return simde_mm_load_si128((Vector*)&memory[index * 16]); };
  // Row 0 takes the block whole, which makes this the aligned load whose results the permutations
  // join.
  const Vector first = simde_mm_shuffle_epi8(block(0), row(VectorMaskL, 0));
  const Vector second = simde_mm_shuffle_epi8(block(1), row(VectorMaskL, 0));
  for (int k = 0; k < 16; ++k) {
    CAPTURE(k);
    const Vector left = simde_mm_shuffle_epi8(block(0), row(VectorMaskL, k));
    // At distance 0 the left part already holds the sixteen bytes, so the right part has to be
    // zero for the OR.
    const Vector right =
        k ? simde_mm_shuffle_epi8(block(1), row(VectorMaskR, k)) : simde_mm_setzero_si128();
    CHECK(ToGuest(simde_mm_or_si128(left, right)) == Counting(k + 1));
    CHECK(ToGuest(simde_mm_perm_epi8_(first, second, row(VectorShiftTableL, k))) ==
          Counting(k + 1));
    // The right-hand table counts back from the second block: a distance of 3 starts at the value
    // 14, and 0 gives the second block unchanged.
    CHECK(ToGuest(simde_mm_perm_epi8_(first, second, row(VectorShiftTableR, k))) ==
          Counting(16 - k + 1));
  }
}

TEST_CASE("the packing bounds are the floats of the extreme fields") {
  // Between 2 and 4 neighbouring floats are 2^-22 apart, so a field is a number of such steps away
  // from 3. The signed ten-bit range is symmetric and stops at -511, not at -512.
  CHECK(kPack2101010_Min10 == 3.0f - 511 * 0x1p-22f);
  CHECK(kPack2101010_Max10 == 3.0f + 511 * 0x1p-22f);
  CHECK(kPack2101010_Min2 == 3.0f);
  CHECK(kPack2101010_Max2 == 3.0f + 3 * 0x1p-22f);
}

}  // namespace
