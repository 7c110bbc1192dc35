/*
 * Clears a rectangle of a host target so that it holds the guest's packed clear value. Clear()
 * unpacks depth and stencil, or tries to express the color as four floats, and uses the API's own
 * clear functions. When a 32-bit word has no exact float, ClearByDrawing() passes the raw words to
 * a pixel shader as root constants instead. The pipelines from Initialize() must exist before that
 * path is taken, and it goes through the binder, which then forgets the guest's bound targets.
 */
#include "graphics/d3d12/render_target/clear_pass.h"

#include <fmt/format.h>
#include <qel/graphics/float_formats.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/render_target/formats.h"
#include "shaders/clear_words_frag.h"
#include "shaders/clear_words_vert.h"

namespace qel::graphics::d3d12 {
namespace {

using xenos::ColorRenderTargetFormat;
using xenos::MsaaSamples;

// Floating-point guest depth is halved for the host. For the 24-bit integer format, adding the top
// bit stretches the range so that both ends are exact: 0xFFFFFF becomes 0x1000000, which gives
// 1.0, while 0 stays 0. No sum exceeds 2^24, so the conversion to float doesn't round.
float GetClearDepth(xenos::DepthRenderTargetFormat format, u32 field) {
  if (format == xenos::DepthRenderTargetFormat::kD24FS8) return xenos::Float20e4To32(field) * 0.5f;
  return static_cast<float>(field + (field >> 23)) * 0x1p-24f;
}

// The color that makes the bit-exact view hold `value`. There is none when a 32-bit word does not
// survive the conversion to float that ClearRenderTargetView demands.
std::optional<std::array<float, 4>> GetClearColor(ColorRenderTargetFormat format, u64 value) {
  const std::array<u32, 4> bits = edram::ComponentBits(format);
  std::array<float, 4> color{};
  // Fields are taken from the lowest bits up, and each step shifts out the width just read. The
  // first component with zero width ends the loop, leaving the others at 0.
  for (u32 i = 0; i < 4 && bits[i] != 0; value >>= bits[i++]) {
    const u64 max = (u64{1} << bits[i]) - 1;
    const u32 field = static_cast<u32>(value & max);
    const bool is_alpha = i == 3;
    if (IsBitExactFormatInteger(format)) {
      color[i] = static_cast<float>(field);
      // A float has 24 significant bits, so 0x01000001 turns into 0x01000000 and fails the test.
      // The comparison is in 64 bits because 0xFFFFFFFF rounds up to 2^32, which doesn't fit in a
      // u32.
      if (static_cast<u64>(color[i]) != field) return std::nullopt;
    } else if (edram::Is7e3(format) && !is_alpha) {
      color[i] = xenos::Float7e3To32(field);
    } else {
      // The largest field maps to exactly 1, as 255 / 255 does for 8 bits. Gamma applies to red,
      // green and blue, while alpha stays linear.
      color[i] = static_cast<float>(field) / static_cast<float>(max);
      if (format == ColorRenderTargetFormat::k_8_8_8_8_GAMMA && !is_alpha) {
        color[i] = xenos::PWLGammaToLinear(color[i]);
      }
    }
  }
  return color;
}

}  // namespace

bool ClearPass::Initialize() {
  root_signature_ = context_.CreateRootSignature(
      {{ui::d3d12::util::RootConstants(0, 2, D3D12_SHADER_VISIBILITY_PIXEL)}});
  if (!CheckCreated(root_signature_,
                    "the k_32_FLOAT / k_32_32_FLOAT render target clearing root signature")) {
    return false;
  }

  // Only these two formats can need a draw: GetClearColor() fails just for integer fields that a
  // float can't hold, and narrower fields of up to 24 bits always convert exactly.
  for (const auto format :
       {ColorRenderTargetFormat::k_32_FLOAT, ColorRenderTargetFormat::k_32_32_FLOAT}) {
    for (const MsaaSamples msaa : {MsaaSamples::k1X, MsaaSamples::k2X, MsaaSamples::k4X}) {
      auto desc = context_.DescribeFillPipeline(root_signature_.Get(), shaders::clear_words_vert,
                                                shaders::clear_words_frag, msaa);
      desc.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
      desc.NumRenderTargets = 1;
      desc.RTVFormats[0] = GetHostColorFormat(format, false).bit_exact;

      auto& pipeline =
          pipelines_[xenos::IsColorRenderTargetFormat64bpp(format)][static_cast<u32>(msaa)];
      pipeline = context_.CreateGraphicsPipeline(desc);
      const char* name = xenos::GetColorRenderTargetFormatName(format);
      const u32 samples = edram::SampleCount(msaa);
      if (!CheckCreated(pipeline, fmt::format("the {} {}-sample render target clearing pipeline",
                                              name, samples))) {
        return false;
      }
      SetDebugName(*pipeline, fmt::format("Resolve Clear {} {}xMSAA", name, samples));
    }
  }
  return true;
}

void ClearPass::Clear(D3D12RenderTarget& target, u64 value, const PixelRect& rect) {
  D3D12CommandProcessor& command_processor = context_.command_processor;
  DeferredCommandList& list = command_processor.deferred_command_list();
  const EdramSurfaceKey key = target.key();
  const D3D12_RECT host_rect = context_.ToHostRect(rect);
  target.TransitionForDrawing(command_processor);
  // The clear functions are recorded straight into the list, so the queued transition has to be
  // submitted ahead of them.
  command_processor.SubmitBarriers();

  if (key.is_depth) {
    const u32 word = static_cast<u32>(value);
    // Depth is in the upper 24 bits of the word and stencil in the lower 8. For the integer
    // format, 0xFFFFFF80 clears depth to 1.0 and stencil to 0x80.
    list.ClearDepthStencilView(
        target.draw_view(), D3D12_CLEAR_FLAG_DEPTH | D3D12_CLEAR_FLAG_STENCIL,
        GetClearDepth(key.depth_format(), word >> 8), static_cast<u8>(word), 1, &host_rect);
  } else if (const auto color = GetClearColor(key.color_format(), value)) {
    list.ClearRenderTargetView(target.bit_exact_view(), color->data(), 1, &host_rect);
  } else {
    ClearByDrawing(target, value, host_rect);
  }
}

void ClearPass::ClearByDrawing(D3D12RenderTarget& target, u64 value, const D3D12_RECT& rect) {
  D3D12CommandProcessor& command_processor = context_.command_processor;
  DeferredCommandList& list = command_processor.deferred_command_list();
  // This must go through the binder: setting the target directly on the list would leave the
  // binder believing that the guest's targets are still bound.
  binder_.BindAlone(target);
  command_processor.SetViewport({.TopLeftX = static_cast<float>(rect.left),
                                 .TopLeftY = static_cast<float>(rect.top),
                                 .Width = static_cast<float>(rect.right - rect.left),
                                 .Height = static_cast<float>(rect.bottom - rect.top),
                                 .MaxDepth = 1});
  command_processor.SetScissorRect(rect);
  command_processor.SetExternalGraphicsRootSignature(root_signature_.Get());
  // The two constants are the halves of `value`, low word first. The upper one matters only to
  // k_32_32_FLOAT.
  list.SetGraphicsRoot32BitConstants(0, 2, &value, 0);
  const EdramSurfaceKey key = target.key();
  command_processor.SetExternalPipeline(
      pipelines_[key.is_64bpp()][static_cast<u32>(key.msaa)].Get());
  command_processor.SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  list.DrawInstanced(3, 1, 0, 0);
}

}  // namespace qel::graphics::d3d12
