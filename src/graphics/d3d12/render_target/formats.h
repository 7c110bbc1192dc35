#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/graphics/xenos.h>

// The host formats of render targets. All are DXGI_FORMAT_UNKNOWN for a value that names no guest
// format.
namespace qel::graphics::d3d12 {

struct HostColorFormat {
  DXGI_FORMAT storage = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT draw = DXGI_FORMAT_UNKNOWN;
  // The view that transfers, dumps and clears use. It is an integer one where a float or a signed
  // normalized view would alter NaNs, denormals or -32768.
  DXGI_FORMAT bit_exact = DXGI_FORMAT_UNKNOWN;
};

struct HostDepthFormat {
  DXGI_FORMAT storage = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT depth_stencil = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT depth_plane = DXGI_FORMAT_UNKNOWN;
  DXGI_FORMAT stencil_plane = DXGI_FORMAT_UNKNOWN;
};

HostColorFormat GetHostColorFormat(xenos::ColorRenderTargetFormat format, bool gamma_as_unorm16);
HostDepthFormat GetHostDepthFormat(xenos::DepthRenderTargetFormat format);

// Whether the bit-exact view holds the guest's bits as integers.
bool IsBitExactFormatInteger(xenos::ColorRenderTargetFormat format);

}  // namespace qel::graphics::d3d12
