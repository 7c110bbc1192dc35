/*
 * Chooses the EDRAM emulation settings from the flags and from what the device reports. The
 * stencil output is settled first because both paths keep it. The rasterizer-ordered path then
 * returns early with the remaining fields at their defaults, and only the render target path goes
 * on to query depth and multisampling support.
 */
#include "graphics/d3d12/render_target/options.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_provider.h>

#include <algorithm>

#include "graphics/d3d12/render_target/formats.h"
#include "graphics/flags.h"
#include "graphics/pipeline/render_target/flags.h"

namespace qel::graphics::d3d12 {
namespace {

constexpr u32 kVendorIntel = 0x8086;

// A query that fails counts as no support. The runtime reports zero quality levels when it cannot
// combine the format with this sample count.
bool SupportsTwoSamples(ID3D12Device* device, DXGI_FORMAT format) {
  D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS levels{.Format = format, .SampleCount = 2};
  return SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS, &levels,
                                               sizeof(levels))) &&
         levels.NumQualityLevels != 0;
}

bool SupportsExactD24S8(ID3D12Device* device) {
  D3D12_FEATURE_DATA_D3D12_OPTIONS options{};
  return SUCCEEDED(
             device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS, &options, sizeof(options))) &&
         options.ExactD24S8Supported;
}

// Transfers connect any two formats, so two samples are native either for all of them or for none.
bool SupportsTwoSamplesInAllFormats(ID3D12Device* device, bool gamma_as_unorm16) {
  using enum xenos::DepthRenderTargetFormat;
  std::vector<DXGI_FORMAT> formats = {GetHostDepthFormat(kD24S8).depth_stencil,
                                      GetHostDepthFormat(kD24FS8).depth_stencil};
  // Walks all codes from 0 to 15 rather than a list of names. Codes without a host format are
  // skipped, and formats that appear twice merely repeat a query.
  for (u32 code = 0; code < 16; ++code) {
    const HostColorFormat host =
        GetHostColorFormat(static_cast<xenos::ColorRenderTargetFormat>(code), gamma_as_unorm16);
    if (host.draw != DXGI_FORMAT_UNKNOWN)
      formats.insert(formats.end(), {host.draw, host.bit_exact});
  }
  return std::ranges::all_of(
      formats, [&](DXGI_FORMAT format) { return SupportsTwoSamples(device, format); });
}

}  // namespace

RenderTargetOptions RenderTargetOptions::Choose(const ui::d3d12::D3D12Provider& provider,
                                                u32 scale_x, u32 scale_y) {
  const bool is_intel = provider.GetAdapterVendorID() == kVendorIntel;
  RenderTargetOptions options{.scale_x = scale_x, .scale_y = scale_y};
  // On Intel adapters the general flag is not enough: the Intel flag must be set as well. Device
  // support is required in either case.
  options.use_native_stencil_output =
      FLAGS_native_stencil_value_output_storage_() &&
      provider.IsPSSpecifiedStencilReferenceSupported() &&
      (!is_intel || FLAGS_native_stencil_value_output_d3d12_intel_storage_());

  const std::string& path = FLAGS_render_target_path_d3d12_storage_();
  // "rov" asks for the interlock on any adapter and "rtv" declines it on any. Any other value
  // leaves the choice to the vendor, which means yes on Intel and no elsewhere.
  const bool prefers_interlock = path == "rov" || (path != "rtv" && is_intel);
  // Without device support even an explicit "rov" falls through to the default path, kRtv.
  if (prefers_interlock && provider.AreRasterizerOrderedViewsSupported()) {
    options.path = RenderTargetPath::kRov;
    // The two depth flags are not consulted on this path.
    options.use_depth_float24_round = true;
    options.use_depth_float24_convert_in_ps = true;
    return options;
  }

  options.use_gamma_as_unorm16 = FLAGS_gamma_render_target_as_unorm16_storage_();
  options.use_depth_float24_round = FLAGS_depth_float24_round_storage_();
  options.use_depth_float24_convert_in_ps = FLAGS_depth_float24_convert_in_pixel_shader_storage_();
  options.has_exact_d24s8 = SupportsExactD24S8(provider.GetDevice());
  // The gamma option has to be set before this, since it decides whether the 16-bit UNORM format
  // is among those tested. When the flag is off, the device is not queried at all.
  options.use_native_2x_msaa =
      FLAGS_native_2x_msaa_storage_() &&
      SupportsTwoSamplesInAllFormats(provider.GetDevice(), options.use_gamma_as_unorm16);
  if (!options.use_native_2x_msaa) {
    QEL_LOG_WARN(log::gpu,
                 "2x MSAA is not supported, emulated via top-left and bottom-right samples of 4x "
                 "MSAA");
  }
  return options;
}

}  // namespace qel::graphics::d3d12
