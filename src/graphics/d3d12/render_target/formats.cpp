/*
 * Maps guest color and depth formats to the DXGI formats of the host texture and its views. Both
 * lookups are plain switches, and a value that matches no case comes back with every field
 * unknown, which the caller has to test for. The integer query asks the color lookup instead of
 * keeping its own list, so the two agree by construction.
 */
#include "graphics/d3d12/render_target/formats.h"

namespace qel::graphics::d3d12 {

HostColorFormat GetHostColorFormat(xenos::ColorRenderTargetFormat format, bool gamma_as_unorm16) {
  // Storage and both views share one format here, so `bit_exact` equals `draw` and one render
  // target view serves both.
  const auto typed = [](DXGI_FORMAT only) { return HostColorFormat{only, only, only}; };
  using enum xenos::ColorRenderTargetFormat;
  switch (format) {
    case k_8_8_8_8:
      return typed(DXGI_FORMAT_R8G8B8A8_UNORM);
    case k_8_8_8_8_GAMMA:
      return typed(gamma_as_unorm16 ? DXGI_FORMAT_R16G16B16A16_UNORM : DXGI_FORMAT_R8G8B8A8_UNORM);
    case k_2_10_10_10:
    case k_2_10_10_10_AS_10_10_10_10:
      return typed(DXGI_FORMAT_R10G10B10A2_UNORM);
    case k_2_10_10_10_FLOAT:
    case k_2_10_10_10_FLOAT_AS_16_16_16_16:
      return typed(DXGI_FORMAT_R16G16B16A16_FLOAT);
    case k_16_16:
      // The storage is typeless because a texture can only be viewed as both SNORM and UINT when
      // its own format leaves the type open.
      return {DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_SNORM, DXGI_FORMAT_R16G16_UINT};
    case k_16_16_16_16:
      return {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_SNORM,
              DXGI_FORMAT_R16G16B16A16_UINT};
    case k_16_16_FLOAT:
      return {DXGI_FORMAT_R16G16_TYPELESS, DXGI_FORMAT_R16G16_FLOAT, DXGI_FORMAT_R16G16_UINT};
    case k_16_16_16_16_FLOAT:
      return {DXGI_FORMAT_R16G16B16A16_TYPELESS, DXGI_FORMAT_R16G16B16A16_FLOAT,
              DXGI_FORMAT_R16G16B16A16_UINT};
    case k_32_FLOAT:
      return {DXGI_FORMAT_R32_TYPELESS, DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32_UINT};
    case k_32_32_FLOAT:
      return {DXGI_FORMAT_R32G32_TYPELESS, DXGI_FORMAT_R32G32_FLOAT, DXGI_FORMAT_R32G32_UINT};
  }
  return {};
}

HostDepthFormat GetHostDepthFormat(xenos::DepthRenderTargetFormat format) {
  switch (format) {
    case xenos::DepthRenderTargetFormat::kD24S8:
      return {DXGI_FORMAT_R24G8_TYPELESS, DXGI_FORMAT_D24_UNORM_S8_UINT,
              DXGI_FORMAT_R24_UNORM_X8_TYPELESS, DXGI_FORMAT_X24_TYPELESS_G8_UINT};
    case xenos::DepthRenderTargetFormat::kD24FS8:
      return {DXGI_FORMAT_R32G8X24_TYPELESS, DXGI_FORMAT_D32_FLOAT_S8X24_UINT,
              DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS, DXGI_FORMAT_X32_TYPELESS_G8X24_UINT};
  }
  return {};
}

bool IsBitExactFormatInteger(xenos::ColorRenderTargetFormat format) {
  const HostColorFormat host = GetHostColorFormat(format, false);
  // The gamma flag does not matter here, as either choice goes through `typed` and yields equal
  // views. An unknown format also gives false, since both fields are unknown.
  return host.bit_exact != host.draw;
}

}  // namespace qel::graphics::d3d12
