#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include "graphics/d3d12/render_target/options.h"
#include "graphics/d3d12/render_target/shader_builder.h"
#include "graphics/pipeline/shader/dxbc/temp.h"

namespace qel::graphics::d3d12 {

// Emits the code that transfer and dump shaders share: finding an EDRAM sample in a host render
// target, and converting between host values and the guest's words. A result of type u32 is the
// number of a new temporary register.
class SampleEmitter {
 public:
  // Where a sample is in a host render target.
  struct Location {
    u32 texel;   // x and y, with 0 in z and w
    u32 sample;  // x
    bool is_multisampled;
  };

  SampleEmitter(ShaderBuilder& builder, const RenderTargetOptions& options)
      : builder_(builder), a_(builder.code()), options_(options) {}

  // The size of a tile in host samples of 32 bits.
  u32 tile_width() const { return xenos::kEdramTileWidthSamples * options_.scale_x; }
  u32 tile_height() const { return xenos::kEdramTileHeightSamples * options_.scale_y; }

  dxbc::Src DeclareTarget(std::string_view name, u32 reg, xenos::MsaaSamples msaa, bool is_integer,
                          u32 components);

  // Moves a 32-bit column to the other half of its tile, where depth surfaces keep it.
  void SwapTileHalves(dxbc::TempComponent column);

  // `position` has the 32-bit column and the row within the tile in x and y. `tile` is counted from
  // the base of the surface and may be outside the ring; `pitch` is in tiles.
  Location Locate(const dxbc::Src& position, const dxbc::Src& tile, const dxbc::Src& pitch,
                  xenos::MsaaSamples msaa, bool is_64bpp);
  void Load(const dxbc::Dest& dest, const dxbc::Src& texture, const Location& location);

  // Replaces the host color in the register with the guest's words, in x and, at 64 bpp, y. The
  // bits of components outside `components` are undefined.
  void PackColor(u32 color, xenos::ColorRenderTargetFormat format, u32 components = 0b1111);
  u32 UnpackColor(u32 words, xenos::ColorRenderTargetFormat format);

  // Between a host depth and the guest's 24-bit field, which is in the low bits.
  void EncodeDepth(dxbc::TempComponent field, dxbc::TempComponent depth,
                   xenos::DepthRenderTargetFormat format);
  void DecodeDepth(dxbc::TempComponent depth, dxbc::TempComponent field,
                   xenos::DepthRenderTargetFormat format);
  // Replaces the host depth in x and the stencil in y with the guest's word, in x.
  void PackDepthStencil(u32 depth_stencil, xenos::DepthRenderTargetFormat format);

 private:
  dxbc::TempComponent scratch(u32 component) const { return {scratch_, component}; }

  ShaderBuilder& builder_;
  dxbc::Assembler& a_;
  const RenderTargetOptions& options_;
  // Holds nothing between calls.
  const u32 scratch_ = builder_.NewTemp();
};

}  // namespace qel::graphics::d3d12
