#include "oracle/vmx128_models.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>
#include <string_view>

#include "oracle/fields.h"

namespace qel::oracle {
namespace {

// Formats of vertex data, numbered as the instructions number them.
enum class PackedFormat {
  kColor = 0,     // Four bytes
  kShort2 = 1,    // Two halfwords
  kPacked32 = 2,  // Three fields of 10 bits and one of 2
  kHalf2 = 3,     // Two halves
  kShort4 = 4,
  kHalf4 = 5,
  kPacked64 = 6,  // Three fields of 20 bits and one of 4
};

// Numbers to be packed come as 3.0 with the number added to its bit pattern. Unsigned fields are
// unpacked as 1.0 with the field added to its bit pattern.
constexpr i32 kThree = std::bit_cast<i32>(3.0f);
constexpr i32 kOne = std::bit_cast<i32>(1.0f);

u32 ClampedField(float value, int lowest, int highest, int bits) {
  const float low = std::bit_cast<float>(kThree + lowest);
  const float high = std::bit_cast<float>(kThree + highest);
  if (value < low) value = low;
  if (value > high) value = high;
  return std::bit_cast<u32>(value) & ((1u << bits) - 1);
}

u16 ToShort(float value) {
  // The difference wraps, so what is negative and far from 3.0 becomes the highest number.
  return static_cast<u16>(std::clamp(std::bit_cast<i32>(value) - kThree, -32767, 32767));
}

// Cuts off what a half cannot hold. Its highest exponent has no meaning of its own, so what is too
// large, or no number, becomes the largest pattern.
u16 ToHalf(float value) {
  const u16 sign = std::signbit(value) ? 0x8000 : 0;
  const float magnitude = std::fabs(value);
  if (!(magnitude <= 65504.0f)) return sign | 0x7FFF;
  if (magnitude < 0x1p-14f) return sign | static_cast<u16>(magnitude * 0x1p24f);
  const int exponent = std::ilogb(magnitude);
  return sign | (exponent + 15) << 10 |
         (static_cast<u16>(std::ldexp(magnitude, 10 - exponent)) & 0x3FF);
}

float FromHalf(u16 half) {
  const int exponent = half >> 10 & 0x1F;
  const float magnitude = exponent == 0 ? 0 : std::ldexp(1024.0f + (half & 0x3FF), exponent - 25);
  return half & 0x8000 ? -magnitude : magnitude;
}

float PlusThree(i32 number) { return std::bit_cast<float>(kThree + number); }
float OrOne(u32 bits) { return std::bit_cast<float>(kOne | bits); }

i32 SignedField(u64 packed, int lowest_bit, int bits) {
  return static_cast<i32>(static_cast<i64>(packed << (64 - bits - lowest_bit)) >> (64 - bits));
}

// The part of an unaligned vector in the block of its first or of its last byte. The block is the
// 16 aligned bytes around the address, `offset` the address's offset in it.
GuestVector LoadLeft(std::span<const u8, 16> block, int offset) {
  GuestVector result{};
  std::copy(block.begin() + offset, block.end(), result.bytes.begin());
  return result;
}

GuestVector LoadRight(std::span<const u8, 16> block, int offset) {
  GuestVector result{};
  std::copy(block.begin(), block.begin() + offset, result.bytes.end() - offset);
  return result;
}

void StoreLeft(const GuestVector& source, std::span<u8, 16> block, int offset) {
  std::copy(source.bytes.begin(), source.bytes.end() - offset, block.begin() + offset);
}

void StoreRight(const GuestVector& source, std::span<u8, 16> block, int offset) {
  std::copy(source.bytes.end() - offset, source.bytes.end(), block.begin());
}

GuestVector PermuteWords(const GuestVector& source, int control) {
  GuestVector result{};
  for (int i = 0; i < 4; ++i) result.Set(i, source.Get<u32>(control >> (6 - 2 * i) & 3));
  return result;
}

GuestVector RotateAndInsertWords(const GuestVector& dest, const GuestVector& source, int mask,
                                 int rotation) {
  GuestVector result = dest;
  for (int i = 0; i < 4; ++i) {
    if (mask & 8 >> i) result.Set(i, source.Get<u32>((i + rotation) % 4));
  }
  return result;
}

// The sum of the products of the first `count` words, in every word.
GuestVector DotProduct(const GuestVector& a, const GuestVector& b, int count) {
  double sum = 0;
  for (int i = 0; i < count; ++i) sum += double{a.Get<float>(i)} * b.Get<float>(i);
  GuestVector result{};
  for (int i = 0; i < 4; ++i) result.Set(i, static_cast<float>(sum));
  return result;
}

// Known to emulators, but not exactly enough far from 1. Denormal results are zeros.
GuestVector PowersOfTwo(const GuestVector& exponents) {
  GuestVector result{};
  for (int i = 0; i < 4; ++i) {
    const float power = std::exp2(exponents.Get<float>(i));
    result.Set(i, power < 0x1p-126f ? 0.0f : power);
  }
  return result;
}

// Packs the four words of `source` to the right of `dest`, `position` words away from its end.
// `mode` may clear the word before a color.
GuestVector Pack(const GuestVector& dest, const GuestVector& source, PackedFormat format, int mode,
                 int position) {
  const float x = source.Get<float>(0), y = source.Get<float>(1);
  const float z = source.Get<float>(2), w = source.Get<float>(3);
  GuestVector result = dest;
  // What reaches past the register's start is lost.
  auto put_word = [&](int distance_from_end, u32 word) {
    if (distance_from_end < 4) result.Set(3 - distance_from_end, word);
  };
  auto put_halfwords = [&](u16 (*convert)(float)) {
    put_word(position, u32{convert(z)} << 16 | convert(w));
    put_word(position + 1, u32{convert(x)} << 16 | convert(y));
  };

  switch (format) {
    case PackedFormat::kColor: {
      if (mode == 3 && position == 3) {
        put_word(0, 0);
        break;
      }
      auto channel = [](float value) {
        return ClampedField(std::isnan(value) ? 0 : value, 0, 255, 8);
      };
      put_word(position, channel(w) << 24 | channel(x) << 16 | channel(y) << 8 | channel(z));
      if (mode >= 2) put_word(position + 1, 0);
      break;
    }
    case PackedFormat::kShort2:
      put_word(position, u32{ToShort(x)} << 16 | ToShort(y));
      break;
    case PackedFormat::kPacked32: {
      auto field = [](float value) { return ClampedField(value, -511, 511, 10); };
      put_word(position,
               ClampedField(w, 0, 3, 2) << 30 | field(z) << 20 | field(y) << 10 | field(x));
      break;
    }
    case PackedFormat::kHalf2:
      put_word(position, u32{ToHalf(x)} << 16 | ToHalf(y));
      break;
    case PackedFormat::kShort4:
      put_halfwords(ToShort);
      break;
    case PackedFormat::kHalf4:
      put_halfwords(ToHalf);
      break;
    case PackedFormat::kPacked64: {
      auto field = [](float value) {
        return u64{static_cast<u32>(static_cast<i32>(value))} & 0xFFFFF;
      };
      result.Set(position < 2 ? 1 : 0, field(x) << 60 | field(y) << 40 | field(z) << 20 | field(w));
      break;
    }
  }
  return result;
}

GuestVector Unpack(const GuestVector& source, PackedFormat format) {
  auto halfword = [&](int i) { return source.Get<u16>(i); };
  auto vector = [](float x, float y, float z, float w) {
    GuestVector result{};
    result.Set(0, x);
    result.Set(1, y);
    result.Set(2, z);
    result.Set(3, w);
    return result;
  };
  auto from_short = [&](int i) { return PlusThree(static_cast<i16>(halfword(i))); };
  auto from_half = [&](int i) { return FromHalf(halfword(i)); };

  const u32 word = source.Get<u32>(3);
  const u64 doubleword = source.Get<u64>(0);
  switch (format) {
    case PackedFormat::kColor:
      return vector(OrOne(word >> 16 & 0xFF), OrOne(word >> 8 & 0xFF), OrOne(word & 0xFF),
                    OrOne(word >> 24));
    case PackedFormat::kShort2:
      return vector(from_short(6), from_short(7), 0, 1);
    case PackedFormat::kPacked32: {
      // The lowest value of the first field means that there is none.
      const i32 first = SignedField(word, 0, 10);
      return vector(first == -512 ? std::bit_cast<float>(0x7FC00000) : PlusThree(first),
                    PlusThree(SignedField(word, 10, 10)), PlusThree(SignedField(word, 20, 10)),
                    OrOne(word >> 30));
    }
    case PackedFormat::kHalf2:
      return vector(from_half(6), from_half(7), 0, 1);
    case PackedFormat::kShort4:
      return vector(from_short(4), from_short(5), from_short(6), from_short(7));
    case PackedFormat::kHalf4:
      return vector(from_half(4), from_half(5), from_half(6), from_half(7));
    case PackedFormat::kPacked64:
      return vector(static_cast<float>(doubleword >> 60),
                    static_cast<float>(SignedField(doubleword, 40, 20)),
                    static_cast<float>(SignedField(doubleword, 20, 20)),
                    static_cast<float>(SignedField(doubleword, 0, 20)));
  }
}

}  // namespace

bool AnswerByModel(const codegen::Opcode& opcode, u32 word, GuestState& state) {
  const std::string_view name = opcode.name;
  auto operand = [&](int i) { return FieldOf(opcode.operands[i]).Read(word); };
  GuestVector& target = state.v[operand(0)];
  if (name.starts_with("lvlx") || name.starts_with("lvrx") || name.starts_with("stvlx") ||
      name.starts_with("stvrx")) {
    const u64 base = operand(1) == 0 ? 0 : state.r[operand(1)].get();
    const u32 offset = static_cast<u32>(base + state.r[operand(2)]) - kStateAddress;
    const std::span<u8, 16> block(state.memory.data() + (offset & ~15u), 16);
    const int distance = offset & 15;
    if (name[0] == 'l') {
      target = name[2] == 'l' ? LoadLeft(block, distance) : LoadRight(block, distance);
    } else if (name[3] == 'l') {
      StoreLeft(target, block, distance);
    } else {
      StoreRight(target, block, distance);
    }
    return true;
  }

  const GuestVector source = state.v[operand(1)];
  if (name == "vpermwi128") {
    target = PermuteWords(source, operand(2));
  } else if (name == "vrlimi128") {
    target = RotateAndInsertWords(target, source, operand(2), operand(3));
  } else if (name == "vmsum3fp128" || name == "vmsum4fp128") {
    target = DotProduct(source, state.v[operand(2)], name[5] - '0');
  } else if (name.starts_with("vexptefp")) {
    target = PowersOfTwo(source);
  } else if (name == "vpkd3d128") {
    target = Pack(target, source, PackedFormat(operand(2)), operand(3), operand(4));
  } else if (name == "vupkd3d128") {
    target = Unpack(source, PackedFormat(operand(2) >> 2));
  } else {
    return false;
  }
  return true;
}

}  // namespace qel::oracle
