// Operands as the Assembler takes them. The factories are named after the registers in assembly
// text: `mov r1.xy, -cb0[0][10].zwzz` is OpMov(Dest::R(1, 0b0011), -Src::CB(0, 0, 10,
// Swizzle("zw"))).
#pragma once

#include <qel/types.h>

#include <algorithm>
#include <bit>
#include <string_view>
#include <vector>

#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

// Packs a swizzle from its text. The last letter repeats: "zw" is zwww.
consteval u32 Swizzle(std::string_view text) {
  u32 swizzle = 0;
  for (std::size_t i = 0; i < 4; ++i) {
    const std::size_t component = std::string_view("xyzw").find(text[std::min(i, text.size() - 1)]);
    if (component > 3 || text.size() > 4) throw "a swizzle is one to four of x, y, z and w";
    swizzle |= static_cast<u32>(component) << (2 * i);
  }
  return swizzle;
}

struct Index {
  static constexpr u32 kNotRelative = 0xFFFFFFFF;

  constexpr Index(u32 index = 0) : index(index) {}
  // r[temp].[component] + offset.
  static constexpr Index Relative(u32 temp, u32 component, u32 offset = 0) {
    Index result(offset);
    result.relative_temp = temp << 2 | component;
    return result;
  }
  constexpr bool is_relative() const { return relative_temp != kNotRelative; }

  u32 index;
  u32 relative_temp = kNotRelative;
};

// What destinations and sources have in common.
struct OperandAddress {
  OperandType type = OperandType::kNull;
  u32 index_dimension = 0;
  Index index[3] = {};
};

struct Dest : OperandAddress {
  u32 write_mask = 0;

  static constexpr Dest R(u32 index, u32 mask = 0b1111) {
    return {{OperandType::kTemp, 1, {index}}, mask};
  }
  static constexpr Dest O(Index index, u32 mask = 0b1111) {
    return {{OperandType::kOutput, 1, {index}}, mask};
  }
  static constexpr Dest X(u32 array, Index index, u32 mask = 0b1111) {
    return {{OperandType::kIndexableTemp, 2, {array, index}}, mask};
  }
  // `id` is that of the declaration, `reg` the absolute register. Atomics take the mask 0.
  static constexpr Dest U(u32 id, Index reg, u32 mask = 0b1111) {
    return {{OperandType::kUnorderedAccessView, 2, {id, reg}}, mask};
  }
  static constexpr Dest M(u32 stream) { return {{OperandType::kStream, 1, {stream}}}; }
  static constexpr Dest Null() { return {{OperandType::kNull}}; }
  static constexpr Dest ODepth() { return {{OperandType::kOutputDepth}, 1}; }
  static constexpr Dest ODepthLE() { return {{OperandType::kOutputDepthLessEqual}, 1}; }
  static constexpr Dest OMask() { return {{OperandType::kOutputCoverageMask}, 1}; }
  static constexpr Dest OStencilRef() { return {{OperandType::kOutputStencilRef}, 1}; }

  // Inputs, for their declarations.
  static constexpr Dest V(u32 index, u32 mask = 0b1111) {
    return {{OperandType::kInput, 1, {index}}, mask};
  }
  static constexpr Dest V2D(u32 vertex_count, u32 index, u32 mask = 0b1111) {
    return {{OperandType::kInput, 2, {vertex_count, index}}, mask};
  }
  static constexpr Dest VICP(u32 control_point_count, u32 index, u32 mask = 0b1111) {
    return {{OperandType::kInputControlPoint, 2, {control_point_count, index}}, mask};
  }
  static constexpr Dest VDomain(u32 mask) { return {{OperandType::kInputDomainPoint}, mask}; }
  static constexpr Dest VThreadID(u32 mask) { return {{OperandType::kInputThreadID}, mask}; }
  static constexpr Dest VCoverage() { return {{OperandType::kInputCoverageMask}, 1}; }
  static constexpr Dest VPrim() { return {{OperandType::kInputPrimitiveID}, 1}; }

  // The same register with another write mask.
  [[nodiscard]] constexpr Dest Mask(u32 mask) const { return {*this, mask}; }
  // The components that an ALU instruction with this destination reads from its sources.
  u32 EffectiveMask() const;
  void Write(std::vector<u32>& code, bool in_declaration = false) const;
};

struct Src : OperandAddress {
  static constexpr u32 kXYZW = 0xE4;
  static constexpr u32 kXXXX = 0x00;
  static constexpr u32 kYYYY = 0x55;
  static constexpr u32 kZZZZ = 0xAA;
  static constexpr u32 kWWWW = 0xFF;

  u32 swizzle = kXYZW;
  bool absolute = false;
  bool negate = false;
  u32 immediate[4] = {};

  static constexpr Src R(u32 index, u32 swizzle = kXYZW) {
    return {{OperandType::kTemp, 1, {index}}, swizzle};
  }
  static constexpr Src V(Index index, u32 swizzle = kXYZW) {
    return {{OperandType::kInput, 1, {index}}, swizzle};
  }
  static constexpr Src V2D(Index vertex, Index index, u32 swizzle = kXYZW) {
    return {{OperandType::kInput, 2, {vertex, index}}, swizzle};
  }
  static constexpr Src VICP(Index control_point, Index index, u32 swizzle = kXYZW) {
    return {{OperandType::kInputControlPoint, 2, {control_point, index}}, swizzle};
  }
  static constexpr Src VDomain(u32 swizzle = kXYZW) {
    return {{OperandType::kInputDomainPoint}, swizzle};
  }
  static constexpr Src VThreadID(u32 swizzle = kXYZW) {
    return {{OperandType::kInputThreadID}, swizzle};
  }
  static constexpr Src VCoverage() { return {{OperandType::kInputCoverageMask}, kXXXX}; }
  static constexpr Src VPrim() { return {{OperandType::kInputPrimitiveID}, kXXXX}; }
  static constexpr Src X(u32 array, Index index, u32 swizzle = kXYZW) {
    return {{OperandType::kIndexableTemp, 2, {array, index}}, swizzle};
  }

  // Literals: unsigned, signed and float. One value fills all four components.
  static constexpr Src LU(u32 x, u32 y, u32 z, u32 w) {
    return {{OperandType::kImmediate32}, kXYZW, false, false, {x, y, z, w}};
  }
  static constexpr Src LU(u32 x) { return LU(x, x, x, x); }
  static constexpr Src LI(i32 x, i32 y, i32 z, i32 w) { return LU(u32(x), u32(y), u32(z), u32(w)); }
  static constexpr Src LI(i32 x) { return LU(u32(x)); }
  static constexpr Src LF(float x, float y, float z, float w) {
    return LU(std::bit_cast<u32>(x), std::bit_cast<u32>(y), std::bit_cast<u32>(z),
              std::bit_cast<u32>(w));
  }
  static constexpr Src LF(float x) { return LF(x, x, x, x); }

  // Resources in instructions: `id` is that of the declaration, `reg` the absolute register.
  static constexpr Src CB(u32 id, Index reg, Index row, u32 swizzle = kXYZW) {
    return {{OperandType::kConstantBuffer, 3, {id, reg, row}}, swizzle};
  }
  static constexpr Src T(u32 id, Index reg, u32 swizzle = kXYZW) {
    return {{OperandType::kResource, 2, {id, reg}}, swizzle};
  }
  static constexpr Src U(u32 id, Index reg, u32 swizzle = kXYZW) {
    return {{OperandType::kUnorderedAccessView, 2, {id, reg}}, swizzle};
  }
  static constexpr Src S(u32 id, Index reg) { return {{OperandType::kSampler, 2, {id, reg}}}; }

  // Resources in declarations: the id and the range of registers; `last` may be kUnbounded.
  static constexpr Src DclCB(u32 id, u32 first, u32 last) {
    return {{OperandType::kConstantBuffer, 3, {id, first, last}}};
  }
  static constexpr Src DclT(u32 id, u32 first, u32 last) {
    return {{OperandType::kResource, 3, {id, first, last}}};
  }
  static constexpr Src DclU(u32 id, u32 first, u32 last) {
    return {{OperandType::kUnorderedAccessView, 3, {id, first, last}}};
  }
  static constexpr Src DclS(u32 id, u32 first, u32 last) {
    return {{OperandType::kSampler, 3, {id, first, last}}};
  }

  // |x| of the value that this operand has, so an earlier negation is dropped.
  [[nodiscard]] constexpr Src Abs() const {
    Src result = *this;
    result.absolute = true;
    result.negate = false;
    return result;
  }
  [[nodiscard]] constexpr Src operator-() const {
    Src result = *this;
    result.negate = !negate;
    return result;
  }
  // The register's component that the swizzle puts at `position`.
  constexpr u32 ComponentAt(u32 position) const { return swizzle >> (2 * position) & 3; }
  // Applies a second swizzle on top of the present one.
  [[nodiscard]] constexpr Src Swizzled(u32 outer) const {
    Src result = *this;
    result.swizzle = 0;
    for (u32 i = 0; i < 4; ++i) result.swizzle |= ComponentAt(outer >> (2 * i) & 3) << (2 * i);
    return result;
  }
  // Broadcasts one component of the swizzled value.
  [[nodiscard]] constexpr Src Select(u32 position) const { return Swizzled(position * 0x55); }

  // How an instruction reads a source, which decides its encoding.
  struct Usage {
    u32 mask;
    bool is_integer;
    bool force_vector;
    bool in_declaration;
  };
  void Write(std::vector<u32>& code, const Usage& usage) const;
};

}  // namespace qel::graphics::dxbc
