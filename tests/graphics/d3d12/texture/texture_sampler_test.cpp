/*
 * Checks which D3D12 sampler comes out of a texture fetch constant, first with a forced anisotropy
 * and then with fields that should make no difference.
 */
#include "graphics/d3d12/texture/texture_sampler.h"

#include <catch2/catch_test_macros.hpp>

#include "graphics/pipeline/texture/flags.h"
#include "graphics/pipeline/texture/texture_fetch.h"

namespace {

using namespace qel::graphics;
using d3d12::SamplerParameters;
using enum xenos::TextureFilter;

// Leaves the filters to the fetch constant, so each case controls them through `fetch`.
constexpr ShaderSamplerBinding kFromFetchConstant = {
    0, 0, kUseFetchConst, kUseFetchConst, kUseFetchConst, xenos::AnisoFilter::kUseFetchConst};

TEST_CASE("anisotropy is forced only on linear textures with mips") {
  // Only the first row meets all the conditions: a setting of 3 gives 4 samples there. The others
  // lack mips, a linear minification filter, mip filtering or, with -1, the override itself.
  const struct {
    i32 forced;
    u32 max_level;
    xenos::TextureFilter min, mip;
    D3D12_FILTER filter;
    u32 anisotropy;
  } cases[] = {{3, 4, kLinear, kPoint, D3D12_FILTER_ANISOTROPIC, 4},
               {3, 0, kLinear, kLinear, D3D12_FILTER_MIN_MAG_MIP_LINEAR, 1},
               {3, 4, kPoint, kLinear, D3D12_FILTER_MIN_POINT_MAG_MIP_LINEAR, 1},
               {3, 4, kLinear, kBaseMap, D3D12_FILTER_MIN_MAG_LINEAR_MIP_POINT, 1},
               {-1, 4, kLinear, kLinear, D3D12_FILTER_MIN_MAG_MIP_LINEAR, 1}};
  for (const auto& [forced, max_level, min, mip, filter, anisotropy] : cases) {
    CAPTURE(forced, max_level, min, mip);
    FLAGS_anisotropic_override_storage_() = forced;
    auto fetch = qel::test::TextureFetch(0x1000, 64, 64);
    fetch.mip_page = 0x10;
    fetch.mip_max_level = max_level;
    fetch.mag_filter = kLinear;
    fetch.min_filter = min;
    fetch.mip_filter = mip;
    const D3D12_SAMPLER_DESC desc = SamplerParameters::From(kFromFetchConstant, fetch).ToDesc();
    CHECK(desc.Filter == filter);
    CHECK(desc.MaxAnisotropy == anisotropy);
    // The LOD limit of 0.25 is expected with `kBaseMap` and in no other case.
    CHECK((desc.MaxLOD == 0.25f) == (mip == kBaseMap));
  }
  // The loop wrote to the global setting, which would otherwise carry over into later tests.
  qel::cvar::ResetToDefault("anisotropic_override");
}

TEST_CASE("state that has no effect makes no other sampler") {
  const auto plain = qel::test::TextureFetch(0x1000, 64, 64);
  auto fetch = plain;
  fetch.border_color = xenos::BorderColor::kWhite;
  fetch.clamp_z = xenos::ClampMode::kClampToBorder;
  // Equal parameters let both fetches share one sampler, so the border color and the z mode have
  // to be dropped here.
  CHECK(SamplerParameters::From(kFromFetchConstant, fetch) ==
        SamplerParameters::From(kFromFetchConstant, plain));
}

}  // namespace
