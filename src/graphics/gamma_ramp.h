#pragma once

#include <array>

#include "graphics/registers.h"

namespace qel::graphics {

// The display's two gamma ramps, in the layout that the swap uploads. Both start out linear.
struct GammaRamp {
  static constexpr u32 kTableEntries = 256;
  static constexpr u32 kPwlEntries = 128;
  enum Component : u32 { kRed, kGreen, kBlue, kComponentCount };

  constexpr GammaRamp() {
    for (u32 i = 0; i < kTableEntries; ++i) {
      const u32 level = i * 0x3FF / (kTableEntries - 1);
      table[i].value = level | level << 10 | level << 20;
    }
    for (u32 i = 0; i < kPwlEntries; ++i) {
      const u32 base = i * 0xFFFF / (kPwlEntries - 1) & 0xFFC0;
      const u32 delta = i + 1 < kPwlEntries ? 0x200 : 0;
      pwl[i].fill({base | delta << 16});
    }
  }

  std::array<reg::DC_LUT_30_COLOR, kTableEntries> table;
  std::array<std::array<reg::DC_LUT_PWL_DATA, kComponentCount>, kPwlEntries> pwl;
  // The component that the next sequential write goes to.
  u32 component = kRed;
};
static_assert(sizeof(GammaRamp::table) == 1024 && sizeof(GammaRamp::pwl) == 1536);

}  // namespace qel::graphics
