/*
 * Holds the table that ties each LoadShader to its compute bytecode and to the block sizes needed
 * to bind and dispatch it. GetLoadShaders hands the whole table out as a read-only span, and the
 * table itself is checked at compile time.
 */
#include "graphics/d3d12/texture/texture_load_shaders.h"

#include <algorithm>

#include "shaders/load_101111.h"
#include "shaders/load_101111_scaled.h"
#include "shaders/load_101111_signed.h"
#include "shaders/load_101111_signed_scaled.h"
#include "shaders/load_111110.h"
#include "shaders/load_111110_scaled.h"
#include "shaders/load_111110_signed.h"
#include "shaders/load_111110_signed_scaled.h"
#include "shaders/load_1555.h"
#include "shaders/load_1555_scaled.h"
#include "shaders/load_4444.h"
#include "shaders/load_4444_scaled.h"
#include "shaders/load_565.h"
#include "shaders/load_565_scaled.h"
#include "shaders/load_655.h"
#include "shaders/load_655_scaled.h"
#include "shaders/load_copy128.h"
#include "shaders/load_copy128_scaled.h"
#include "shaders/load_copy16.h"
#include "shaders/load_copy16_scaled.h"
#include "shaders/load_copy32.h"
#include "shaders/load_copy32_scaled.h"
#include "shaders/load_copy64.h"
#include "shaders/load_copy64_scaled.h"
#include "shaders/load_copy8.h"
#include "shaders/load_copy8_scaled.h"
#include "shaders/load_cr_y1_cb_y0.h"
#include "shaders/load_ctx1.h"
#include "shaders/load_depth_float.h"
#include "shaders/load_depth_float_scaled.h"
#include "shaders/load_depth_unorm.h"
#include "shaders/load_depth_unorm_scaled.h"
#include "shaders/load_dxn.h"
#include "shaders/load_dxt1.h"
#include "shaders/load_dxt3.h"
#include "shaders/load_dxt3a.h"
#include "shaders/load_dxt3a_as_1111.h"
#include "shaders/load_dxt5.h"
#include "shaders/load_dxt5a.h"
#include "shaders/load_y1_cr_y0_cb.h"

namespace qel::graphics::d3d12 {

// Each row names its loader, because the enum has gaps and a position in the span is not a
// LoadShader value: kCrY1CbY0 is 13 but stands in the tenth row.
std::span<const LoadShaderInfo> GetLoadShaders() {
  using enum LoadShader;
  using namespace shaders;
  // For kCopy32 a thread handles 8 blocks of 4 bytes, so it reads and writes 32 bytes, or two
  // 16-byte elements. kCopy8 reads 8-byte elements instead, and its 16 blocks fill one 16-byte
  // destination element. For the decompressing loaders a host block is a single texel, as with the
  // 4 bytes of kDXT1. A row without a last value has an empty scaled_code.
  static constexpr LoadShaderInfo kShaders[] = {
      // source_element_size_log2, bytes_per_host_block, guest_blocks_per_thread, code, scaled_code
      {kCopy8, 3, 1, 16, load_copy8, load_copy8_scaled},
      {kCopy16, 4, 2, 16, load_copy16, load_copy16_scaled},
      {kCopy32, 4, 4, 8, load_copy32, load_copy32_scaled},
      {kCopy64, 4, 8, 4, load_copy64, load_copy64_scaled},
      {kCopy128, 4, 16, 2, load_copy128, load_copy128_scaled},
      {k1555, 4, 2, 16, load_1555, load_1555_scaled},
      {k565, 4, 2, 16, load_565, load_565_scaled},
      {k655, 4, 2, 16, load_655, load_655_scaled},
      {k4444, 4, 2, 16, load_4444, load_4444_scaled},
      {kCrY1CbY0, 4, 4, 8, load_cr_y1_cb_y0},
      {kY1CrY0Cb, 4, 4, 8, load_y1_cr_y0_cb},
      {k111110Unsigned, 4, 8, 8, load_111110, load_111110_scaled},
      {k111110Signed, 4, 8, 8, load_111110_signed, load_111110_signed_scaled},
      {k101111Unsigned, 4, 8, 8, load_101111, load_101111_scaled},
      {k101111Signed, 4, 8, 8, load_101111_signed, load_101111_signed_scaled},
      {kDXT1, 4, 4, 4, load_dxt1},
      {kDXT3, 4, 4, 2, load_dxt3},
      {kDXT5, 4, 4, 2, load_dxt5},
      {kDXN, 4, 2, 2, load_dxn},
      {kDXT3A, 4, 1, 4, load_dxt3a},
      {kDXT3AAs1111, 4, 2, 4, load_dxt3a_as_1111},
      {kDXT5A, 4, 1, 4, load_dxt5a},
      {kCTX1, 4, 2, 4, load_ctx1},
      {kDepthUnorm, 4, 4, 8, load_depth_unorm, load_depth_unorm_scaled},
      {kDepthFloat, 4, 4, 8, load_depth_float, load_depth_float_scaled},
  };
  // Keeps every id below kLoadShaderCount, so that arrays of that size can be indexed by loader.
  static_assert(std::ranges::all_of(
      kShaders, [](const LoadShaderInfo& loader) { return loader.shader < kNone; }));
  // The span stays valid for the whole run because the table has static storage.
  return kShaders;
}

}  // namespace qel::graphics::d3d12
