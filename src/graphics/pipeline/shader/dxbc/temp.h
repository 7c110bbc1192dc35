#pragma once

#include <qel/types.h>

#include "dxbc/operands.h"

// Temporary registers as operands. Both types convert to a destination and to a source, so that
// `add r1.x, r1.x, -r1.y` is OpAdd(t.x(), t.x(), -t.y()).
namespace qel::graphics::dxbc {

// One component of a temporary register; as a source it is replicated.
struct TempComponent {
  u32 reg;
  u32 component;

  constexpr Src src() const { return Src::R(reg).Select(component); }
  constexpr operator Src() const { return src(); }
  constexpr operator Dest() const { return Dest::R(reg, 1u << component); }
  constexpr Src operator-() const { return -src(); }
  constexpr Src Abs() const { return src().Abs(); }
  // This component's value plus `offset`, as the index of another operand.
  constexpr Index AsIndex(u32 offset = 0) const { return Index::Relative(reg, component, offset); }

  bool operator==(const TempComponent&) const = default;
};

// A temporary register with a write mask; as a source it has the identity swizzle.
struct Temp {
  u32 reg = 0;
  u32 mask = 0b1111;

  constexpr Src src() const { return Src::R(reg); }
  constexpr operator Src() const { return src(); }
  constexpr operator Dest() const { return Dest::R(reg, mask); }
  constexpr Src operator-() const { return -src(); }
  constexpr Src Abs() const { return src().Abs(); }
  constexpr Src Swizzled(u32 swizzle) const { return Src::R(reg, swizzle); }

  constexpr Temp Mask(u32 new_mask) const { return {reg, new_mask}; }
  constexpr Temp xy() const { return Mask(0b0011); }
  constexpr Temp zw() const { return Mask(0b1100); }
  constexpr Temp xyz() const { return Mask(0b0111); }

  constexpr TempComponent operator[](u32 component) const { return {reg, component}; }
  constexpr TempComponent x() const { return {reg, 0}; }
  constexpr TempComponent y() const { return {reg, 1}; }
  constexpr TempComponent z() const { return {reg, 2}; }
  constexpr TempComponent w() const { return {reg, 3}; }
};

}  // namespace qel::graphics::dxbc
