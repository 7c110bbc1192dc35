#pragma once

#include <qel/types.h>
#include <simde/x86/avx2.h>

#include <bit>
#include <climits>

// Vector operations of the guest that are no single instruction on the host, and the tables that
// generated code uses with the host's byte shuffle. Arguments and results are register images, with
// the guest's elements in reverse order (see PPCVRegister). They are written for a host that has
// SSE4.2 and no more.

namespace qel::ppc {

// ---- Arithmetic and comparison

// The sum is the full one unless `a` is larger than what `b` leaves room for.
inline simde__m128i simde_mm_adds_epu32(simde__m128i a, simde__m128i b) {
  const simde__m128i room = simde_mm_xor_si128(b, simde_mm_set1_epi32(-1));
  return simde_mm_add_epi32(simde_mm_min_epu32(a, room), b);
}

// The host averages unsigned numbers only. Flipping the sign bits turns one scale into the other.
inline simde__m128i simde_mm_avg_epi8(simde__m128i a, simde__m128i b) {
  const simde__m128i sign = simde_mm_set1_epi8(SCHAR_MIN);
  const simde__m128i average =
      simde_mm_avg_epu8(simde_mm_xor_si128(a, sign), simde_mm_xor_si128(b, sign));
  return simde_mm_xor_si128(average, sign);
}

inline simde__m128i simde_mm_avg_epi16(simde__m128i a, simde__m128i b) {
  const simde__m128i sign = simde_mm_set1_epi16(SHRT_MIN);
  const simde__m128i average =
      simde_mm_avg_epu16(simde_mm_xor_si128(a, sign), simde_mm_xor_si128(b, sign));
  return simde_mm_xor_si128(average, sign);
}

inline simde__m128i simde_mm_avg_epi32(simde__m128i a, simde__m128i b) {
  const simde__m128i half_difference = simde_mm_srai_epi32(simde_mm_xor_si128(a, b), 1);
  return simde_mm_sub_epi32(simde_mm_or_si128(a, b), half_difference);
}

inline simde__m128i simde_mm_cmpgt_epu8(simde__m128i a, simde__m128i b) {
  const simde__m128i sign = simde_mm_set1_epi8(SCHAR_MIN);
  return simde_mm_cmpgt_epi8(simde_mm_xor_si128(a, sign), simde_mm_xor_si128(b, sign));
}

inline simde__m128i simde_mm_cmpgt_epu16(simde__m128i a, simde__m128i b) {
  const simde__m128i sign = simde_mm_set1_epi16(SHRT_MIN);
  return simde_mm_cmpgt_epi16(simde_mm_xor_si128(a, sign), simde_mm_xor_si128(b, sign));
}

// ---- Conversion between numbers and words

// The host answers everything it cannot convert with the lowest integer. That is right below the
// range; above it the bits are flipped to the highest, and what is not a number becomes 0.
inline simde__m128i simde_mm_vctsxs(simde__m128 x) {
  const simde__m128 too_high = simde_mm_cmpge_ps(x, simde_mm_set1_ps(0x1p31f));
  const simde__m128 is_number = simde_mm_cmpord_ps(x, x);
  const simde__m128i word =
      simde_mm_xor_si128(simde_mm_cvttps_epi32(x), simde_mm_castps_si128(too_high));
  return simde_mm_and_si128(word, simde_mm_castps_si128(is_number));
}

// The host converts to signed words only, so the upper half of the range is converted without its
// top bit.
inline simde__m128i simde_mm_vctuxs(simde__m128 x) {
  // The order of the operands matters: the second is the result when the first is not a number.
  x = simde_mm_max_ps(x, simde_mm_setzero_ps());
  const simde__m128 half = simde_mm_set1_ps(0x1p31f);
  const simde__m128 in_upper_half = simde_mm_cmpge_ps(x, half);
  const simde__m128 too_high = simde_mm_cmpge_ps(x, simde_mm_set1_ps(0x1p32f));
  const simde__m128i low_bits =
      simde_mm_cvttps_epi32(simde_mm_sub_ps(x, simde_mm_and_ps(in_upper_half, half)));
  const simde__m128i top_bit = simde_mm_slli_epi32(simde_mm_castps_si128(in_upper_half), 31);
  return simde_mm_or_si128(simde_mm_xor_si128(low_bits, top_bit), simde_mm_castps_si128(too_high));
}

// Both halves of a word convert exactly, so their sum is the only rounding.
inline simde__m128 simde_mm_cvtepu32_ps_(simde__m128i x) {
  const simde__m128 high = simde_mm_cvtepi32_ps(simde_mm_srli_epi32(x, 16));
  const simde__m128 low = simde_mm_cvtepi32_ps(simde_mm_and_si128(x, simde_mm_set1_epi32(0xFFFF)));
  return simde_mm_add_ps(simde_mm_mul_ps(high, simde_mm_set1_ps(0x1p16f)), low);
}

// ---- Permutation

// Each control byte selects one of the 32 guest bytes of `a` and `b`: its low four bits are the
// index, in guest order, and the next bit selects the register.
inline simde__m128i simde_mm_perm_epi8_(simde__m128i a, simde__m128i b, simde__m128i control) {
  const simde__m128i index = simde_mm_andnot_si128(control, simde_mm_set1_epi8(15));
  const simde__m128i from_b = simde_mm_slli_epi16(control, 3);
  return simde_mm_blendv_epi8(simde_mm_shuffle_epi8(a, index), simde_mm_shuffle_epi8(b, index),
                              from_b);
}

// ---- Shifts of elements by their own counts

namespace detail {

// 1 << n for n from 0 to 7. As the table of a byte shuffle it yields 0 for 8 to 15 and for negative
// numbers.
inline simde__m128i BytePowers() {
  return simde_mm_setr_epi8(1, 2, 4, 8, 16, 32, 64, SCHAR_MIN, 0, 0, 0, 0, 0, 0, 0, 0);
}

// 1 << count in each halfword, for counts up to 15. The bit falls into the low byte for counts
// below 8 and into the high byte for the others, which that byte looks up less 8.
inline simde__m128i HalfwordPowers(simde__m128i counts) {
  const simde__m128i in_both_bytes = simde_mm_or_si128(counts, simde_mm_slli_epi16(counts, 8));
  const simde__m128i index = simde_mm_sub_epi8(in_both_bytes, simde_mm_set1_epi16(0x0800));
  return simde_mm_shuffle_epi8(BytePowers(), index);
}

}  // namespace detail

// Counts up to 7. The host multiplies halfwords only, so even and odd bytes take turns.
inline simde__m128i simde_mm_sllv_epi8(simde__m128i a, simde__m128i counts) {
  const simde__m128i powers = simde_mm_shuffle_epi8(detail::BytePowers(), counts);
  const simde__m128i low_byte = simde_mm_set1_epi16(0x00FF);
  const simde__m128i even = simde_mm_mullo_epi16(a, simde_mm_and_si128(powers, low_byte));
  const simde__m128i odd =
      simde_mm_mullo_epi16(simde_mm_andnot_si128(low_byte, a), simde_mm_srli_epi16(powers, 8));
  return simde_mm_or_si128(simde_mm_and_si128(even, low_byte), odd);
}

// Counts up to 15.
inline simde__m128i simde_mm_sllv_epi16(simde__m128i a, simde__m128i counts) {
  return simde_mm_mullo_epi16(a, detail::HalfwordPowers(counts));
}

// Counts up to 16, as a rotation by 0 needs. A right shift is the upper half of the product with
// the opposite power; only a count of 0 has none and takes the element itself.
inline simde__m128i simde_mm_srlv_epi16(simde__m128i a, simde__m128i counts) {
  const simde__m128i opposite = simde_mm_sub_epi16(simde_mm_set1_epi16(16), counts);
  const simde__m128i shifted = simde_mm_mulhi_epu16(a, detail::HalfwordPowers(opposite));
  const simde__m128i unshifted = simde_mm_cmpeq_epi16(counts, simde_mm_setzero_si128());
  return simde_mm_or_si128(shifted, simde_mm_and_si128(a, unshifted));
}

// Counts up to 15. Negative elements are shifted as their complement, so that ones enter.
inline simde__m128i simde_mm_srav_epi16(simde__m128i a, simde__m128i counts) {
  const simde__m128i sign = simde_mm_srai_epi16(a, 15);
  return simde_mm_xor_si128(simde_mm_srlv_epi16(simde_mm_xor_si128(a, sign), counts), sign);
}

// ---- Shifts of the whole register; the count is in the last guest byte of `b`

// By 0 to 7 bits: the low three bits of the count.
inline simde__m128i simde_mm_vsl(simde__m128i a, simde__m128i b) {
  const simde__m128i count = simde_mm_and_si128(b, simde_mm_set_epi64x(0, 7));
  const simde__m128i opposite = simde_mm_sub_epi64(simde_mm_set_epi64x(0, 64), count);
  const simde__m128i carried = simde_mm_srl_epi64(simde_mm_slli_si128(a, 8), opposite);
  return simde_mm_or_si128(simde_mm_sll_epi64(a, count), carried);
}

inline simde__m128i simde_mm_vsr(simde__m128i a, simde__m128i b) {
  const simde__m128i count = simde_mm_and_si128(b, simde_mm_set_epi64x(0, 7));
  const simde__m128i opposite = simde_mm_sub_epi64(simde_mm_set_epi64x(0, 64), count);
  const simde__m128i carried = simde_mm_sll_epi64(simde_mm_srli_si128(a, 8), opposite);
  return simde_mm_or_si128(simde_mm_srl_epi64(a, count), carried);
}

namespace detail {

inline simde__m128i ByteShiftCount(simde__m128i b) {
  const simde__m128i count = simde_mm_and_si128(simde_mm_srli_epi16(b, 3), simde_mm_set1_epi8(15));
  return simde_mm_shuffle_epi8(count, simde_mm_setzero_si128());
}

inline simde__m128i BytePositions() {
  return simde_mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
}

}  // namespace detail

// By 0 to 15 bytes: the next four bits of the count. For bytes outside the register the shuffle
// index has its top bit set, which yields 0.
inline simde__m128i simde_mm_vslo(simde__m128i a, simde__m128i b) {
  return simde_mm_shuffle_epi8(
      a, simde_mm_sub_epi8(detail::BytePositions(), detail::ByteShiftCount(b)));
}

inline simde__m128i simde_mm_vsro(simde__m128i a, simde__m128i b) {
  const simde__m128i index = simde_mm_add_epi8(detail::BytePositions(), detail::ByteShiftCount(b));
  return simde_mm_shuffle_epi8(a, simde_mm_add_epi8(index, simde_mm_set1_epi8(0x70)));
}

// ---- Tables for memory access

namespace detail {

// Sixteen register images, one for each distance of an address from the 16-byte boundary below it.
struct alignas(16) RegisterTable {
  u8 bytes[16 * 16];
};

template <typename Element>
consteval RegisterTable MakeRegisterTable(Element element) {
  RegisterTable table{};
  for (int row = 0; row < 16; ++row) {
    for (int guest_byte = 0; guest_byte < 16; ++guest_byte) {
      table.bytes[row * 16 + 15 - guest_byte] = static_cast<u8>(element(row, guest_byte));
    }
  }
  return table;
}

inline constexpr u8 kZeroByte = 0x80;  // as a shuffle control

inline constexpr RegisterTable kMaskL =
    MakeRegisterTable([](int row, int i) { return row + i < 16 ? row + i : kZeroByte; });
inline constexpr RegisterTable kMaskR =
    MakeRegisterTable([](int row, int i) { return row + i >= 16 ? row + i - 16 : kZeroByte; });
inline constexpr RegisterTable kShiftL = MakeRegisterTable([](int row, int i) { return row + i; });
inline constexpr RegisterTable kShiftR =
    MakeRegisterTable([](int row, int i) { return 16 - row + i; });

}  // namespace detail
}  // namespace qel::ppc

// Shuffle controls that turn an aligned block of guest memory into the register of an unaligned
// load: the bytes from the address to the end of the block, moved to the register's start, and
// those before the address, moved to its end. Row 0 of the first only reverses the bytes, as every
// aligned load and store does.
inline constexpr auto& VectorMaskL = qel::ppc::detail::kMaskL.bytes;
inline constexpr auto& VectorMaskR = qel::ppc::detail::kMaskR.bytes;

// The permutation controls that the guest itself loads to join two aligned blocks.
inline constexpr auto& VectorShiftTableL = qel::ppc::detail::kShiftL.bytes;
inline constexpr auto& VectorShiftTableR = qel::ppc::detail::kShiftR.bytes;

// The guest packs 10:10:10:2 fields from floats whose lowest bits are the field. These are the
// floats for the minimum and maximum of each field.
inline constexpr float kPack2101010_Min10 = std::bit_cast<float>(0x403FFE01u);
inline constexpr float kPack2101010_Max10 = std::bit_cast<float>(0x404001FFu);
inline constexpr float kPack2101010_Min2 = std::bit_cast<float>(0x40400000u);
inline constexpr float kPack2101010_Max2 = std::bit_cast<float>(0x40400003u);
