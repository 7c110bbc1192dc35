#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include "graphics/pipeline/render_target/cache.h"

namespace qel::ui::d3d12 {
class D3D12Provider;
}

namespace qel::graphics::d3d12 {

// How the EDRAM is emulated, as the configuration and the device decide at start-up.
struct RenderTargetOptions {
  static RenderTargetOptions Choose(const ui::d3d12::D3D12Provider& provider, u32 scale_x,
                                    u32 scale_y);

  RenderTargetPath path = RenderTargetPath::kRtv;
  u32 scale_x = 1;
  u32 scale_y = 1;
  // Pixel shaders can write the stencil reference, so a transfer sets the stencil in one pass.
  bool use_native_stencil_output = false;
  bool use_gamma_as_unorm16 = false;
  bool use_depth_float24_round = false;
  bool use_depth_float24_convert_in_ps = false;
  // Without it, the host keeps the depth of D24S8 as 32-bit floats.
  bool has_exact_d24s8 = false;
  // Without it, two samples are kept in samples 0 and 3 of a four-sample target.
  bool use_native_2x_msaa = false;

  bool is_scaled() const { return scale_x > 1 || scale_y > 1; }

  bool emulates_2x_msaa(xenos::MsaaSamples msaa) const {
    return msaa == xenos::MsaaSamples::k2X && !use_native_2x_msaa;
  }
  u32 host_sample_count(xenos::MsaaSamples msaa) const {
    return emulates_2x_msaa(msaa) ? 4 : edram::SampleCount(msaa);
  }
  u32 host_sample_mask(xenos::MsaaSamples msaa) const {
    return emulates_2x_msaa(msaa) ? 0b1001 : ~0u;
  }
};

}  // namespace qel::graphics::d3d12
