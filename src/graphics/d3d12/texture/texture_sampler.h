#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <bit>

#include "graphics/pipeline/shader/dxbc/bindings.h"

namespace qel::graphics::d3d12 {

// A sampler's whole state in one word, normalised so that equal samplers have equal words.
struct SamplerParameters {
  // Combines the filters of a shader's fetch instruction with the state in its fetch constant.
  static SamplerParameters From(const ShaderSamplerBinding& binding,
                                const xenos::pl_gpu_texture_fetch_t& fetch);

  u32 value() const { return std::bit_cast<u32>(*this); }
  bool operator==(const SamplerParameters& other) const { return value() == other.value(); }
  D3D12_SAMPLER_DESC ToDesc() const;

  xenos::ClampMode clamp_x : 3 = {};
  xenos::ClampMode clamp_y : 3 = {};
  xenos::ClampMode clamp_z : 3 = {};
  xenos::BorderColor border_color : 2 = {};
  u32 mag_linear : 1 = 0;
  u32 min_linear : 1 = 0;
  u32 mip_linear : 1 = 0;
  xenos::AnisoFilter aniso_filter : 3 = {};
  u32 mip_min_level : 4 = 0;
  u32 mip_base_map : 1 = 0;  // only the first level is sampled
  u32 padding : 10 = 0;
};

}  // namespace qel::graphics::d3d12
