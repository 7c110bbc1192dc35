#pragma once

#include <qel/graphics/xenos.h>

#include <array>
#include <span>
#include <vector>

namespace qel::test {

using Texel = std::array<float, 4>;

// What sampling one texel of a guest texture returns, worked out on the CPU. `memory` starts at
// physical address 0. Every component has the sign mode `sign_x`.
Texel ModelTexel(std::span<const u8> memory, const graphics::xenos::pl_gpu_texture_fetch_t& fetch,
                 u32 level, u32 x, u32 y, u32 slice);

}  // namespace qel::test
