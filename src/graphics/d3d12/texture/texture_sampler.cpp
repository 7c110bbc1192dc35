/*
 * Translates guest sampler state into a D3D12 sampler in two steps. SamplerParameters::From merges
 * the shader instruction with the fetch constant and reduces the result to what the host can
 * express, so that fetches differing only in state without effect give equal parameters. ToDesc
 * then expands those parameters into the full description, which the texture cache uses to create
 * the sampler.
 */
#include "graphics/d3d12/texture/texture_sampler.h"

#include <qel/graphics/texture/util.h>

#include <algorithm>
#include <limits>

#include "graphics/pipeline/texture/flags.h"

namespace qel::graphics::d3d12 {
namespace {

using xenos::AnisoFilter;
using xenos::ClampMode;
using xenos::TextureFilter;

// The host has no halfway modes, and cannot mirror once onto a border.
ClampMode NearestHostMode(ClampMode mode) {
  // Results map to themselves, so From can store the reduced mode and ToAddressMode can apply this
  // again without harm.
  switch (mode) {
    case ClampMode::kClampToHalfway:
      return ClampMode::kClampToEdge;
    case ClampMode::kMirrorClampToHalfway:
    case ClampMode::kMirrorClampToBorder:
      return ClampMode::kMirrorClampToEdge;
    default:
      return mode;
  }
}

D3D12_TEXTURE_ADDRESS_MODE ToAddressMode(ClampMode mode) {
  switch (NearestHostMode(mode)) {
    case ClampMode::kRepeat:
      return D3D12_TEXTURE_ADDRESS_MODE_WRAP;
    case ClampMode::kMirroredRepeat:
      return D3D12_TEXTURE_ADDRESS_MODE_MIRROR;
    case ClampMode::kClampToEdge:
      return D3D12_TEXTURE_ADDRESS_MODE_CLAMP;
    case ClampMode::kClampToBorder:
      return D3D12_TEXTURE_ADDRESS_MODE_BORDER;
    default:
      // After the reduction kMirrorClampToEdge is the mode left for this case.
      return D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE;
  }
}

template <typename Filter>
Filter Choose(Filter of_instruction, Filter of_fetch_constant) {
  return of_instruction == Filter::kUseFetchConst ? of_fetch_constant : of_instruction;
}

}  // namespace

SamplerParameters SamplerParameters::From(const ShaderSamplerBinding& binding,
                                          const xenos::pl_gpu_texture_fetch_t& fetch) {
  ClampMode clamps[3];
  texture_util::GetClampModesForDimension(fetch, clamps[0], clamps[1], clamps[2]);
  // Tested before the modes are reduced. kMirrorClampToBorder does not count, since it becomes an
  // edge mode that never shows the border colour.
  const bool has_border = std::ranges::count(clamps, ClampMode::kClampToBorder) != 0;
  u32 min_level, max_level;
  texture_util::GetSubresourcesFromFetchConstant(fetch, nullptr, nullptr, nullptr, nullptr, nullptr,
                                                 &min_level, &max_level);

  const bool mag_linear = Choose(binding.mag_filter, fetch.mag_filter) == TextureFilter::kLinear;
  const bool min_linear = Choose(binding.min_filter, fetch.min_filter) == TextureFilter::kLinear;
  const TextureFilter mip_filter = Choose(binding.mip_filter, fetch.mip_filter);
  AnisoFilter aniso = Choose(binding.aniso_filter, fetch.aniso_filter);
  // Forcing it on point-sampled or single-level textures would blur fonts and lookup tables.
  if (const i32 forced = FLAGS_anisotropic_override_storage_();
      forced >= 0 && min_level < max_level && mag_linear && min_linear &&
      mip_filter <= TextureFilter::kLinear) {
    // A negative flag leaves the guest choice alone, and a forced 0 turns anisotropy off in
    // ToDesc.
    aniso = static_cast<AnisoFilter>(forced);
  }
  const bool is_anisotropic = aniso != AnisoFilter::kDisabled;

  // The host's anisotropic filter is linear throughout, so the three linear flags are set with it
  // and do not split equal samplers. Without a border mode the colour is fixed to black for the
  // same reason. The minimum bounds both guest and forced values.
  return {.clamp_x = NearestHostMode(clamps[0]),
          .clamp_y = NearestHostMode(clamps[1]),
          .clamp_z = NearestHostMode(clamps[2]),
          .border_color = has_border ? fetch.border_color : xenos::BorderColor::kBlack,
          .mag_linear = is_anisotropic || mag_linear,
          .min_linear = is_anisotropic || min_linear,
          .mip_linear = is_anisotropic || mip_filter == TextureFilter::kLinear,
          .aniso_filter = std::min(aniso, AnisoFilter::kMax_16_1),
          .mip_min_level = min_level,
          .mip_base_map = mip_filter == TextureFilter::kBaseMap};
}

D3D12_SAMPLER_DESC SamplerParameters::ToDesc() const {
  constexpr float kBorderColors[4][4] = {
      {0, 0, 0, 0}, {1, 1, 1, 1}, {0.5f, 0, 0.5f, 0}, {0, 0.5f, 0.5f, 0}};
  const auto type = [](bool is_linear) {
    return is_linear ? D3D12_FILTER_TYPE_LINEAR : D3D12_FILTER_TYPE_POINT;
  };
  const u32 aniso = static_cast<u32>(aniso_filter);
  // An aniso_filter of 3 gives 1 << 2 = 4 samples. MaxLOD starts unlimited, which leaves the end
  // of the mip chain to the view. For a base map with MinLOD 2 it becomes 2.25, which point mip
  // filtering rounds to level 2; the anisotropic filter would blend in level 3, so there the range
  // is zero.
  D3D12_SAMPLER_DESC desc = {
      .Filter =
          aniso ? D3D12_FILTER_ANISOTROPIC
                : D3D12_ENCODE_BASIC_FILTER(type(min_linear), type(mag_linear), type(mip_linear)),
      .AddressU = ToAddressMode(clamp_x),
      .AddressV = ToAddressMode(clamp_y),
      .AddressW = ToAddressMode(clamp_z),
      .MaxAnisotropy = aniso ? 1u << (aniso - 1) : 1,
      .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
      .MinLOD = static_cast<float>(mip_min_level),
      .MaxLOD = std::numeric_limits<float>::max(),
  };
  // A range of 0.25 still rounds to one level, but lets minification be told from magnification.
  if (mip_base_map) desc.MaxLOD = desc.MinLOD + (aniso ? 0.0f : 0.25f);
  // border_color is used as an index without a check and must lie in 0 to 3.
  std::ranges::copy(kBorderColors[static_cast<u32>(border_color)], desc.BorderColor);
  return desc;
}

}  // namespace qel::graphics::d3d12
