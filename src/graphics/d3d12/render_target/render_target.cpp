/*
 * Creates the host textures and views that represent EDRAM surfaces, and tracks the state and last
 * use of each. The factory makes the texture first and then the views that its color or depth
 * format calls for, and a failure at any step discards the whole target. From then on Transition
 * keeps the tracked state in line with the recorded commands, so it has to be called in recording
 * order.
 */
#include "graphics/d3d12/render_target/render_target.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/render_target/formats.h"
#include "graphics/d3d12/texture/texture_cache.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// A log2 of 11 means 2048 descriptors in a heap.
constexpr u32 kPoolHeapSizeLog2 = 11;

auto MakePool(const PassContext& context, D3D12_DESCRIPTOR_HEAP_TYPE type) {
  return std::make_shared<ui::d3d12::D3D12CpuDescriptorPool>(context.command_processor.provider(),
                                                             type, kPoolHeapSizeLog2);
}

bool IsMultisampled(const RenderTarget& target) {
  return target.key().msaa != xenos::MsaaSamples::k1X;
}

// Base tile 0 with 80 tiles in a row and four samples gives "RT @ 0t, <80t>, 4xMSAA, " followed by
// the format name.
std::string GetRenderTargetDebugName(EdramSurfaceKey key) {
  return fmt::format("RT @ {}t, <{}t>, {}xMSAA, {}", u32{key.base_tile}, key.row_tiles(),
                     edram::SampleCount(key.msaa), key.format_name());
}

}  // namespace

void D3D12RenderTarget::AddSourceViews(PassViews& views) const {
  views.Add(srv());
  // A shader resource view covers one plane of a depth-stencil texture, so stencil needs a view of
  // its own.
  if (key().is_depth) views.Add(stencil_srv());
}

void D3D12RenderTarget::MarkUsed(const D3D12CommandProcessor& command_processor) {
  last_used_frame_ = command_processor.current_frame();
  last_used_time_ms_ = command_processor.texture_cache().current_submission_time_ms();
}

void D3D12RenderTarget::Transition(D3D12CommandProcessor& command_processor,
                                   D3D12_RESOURCE_STATES state) {
  // Marking comes before the early return, so a target that stays in one state for many frames
  // still counts as recently used.
  MarkUsed(command_processor);
  if (state_ == state) return;
  // The barrier is only queued here. It must be submitted before the command that depends on the
  // new state, as PassContext::Dispatch does.
  command_processor.PushTransitionBarrier(texture_.Get(), state_, state);
  state_ = state;
}

RenderTargetFactory::RenderTargetFactory(const PassContext& context)
    : options_(context.options),
      command_processor_(context.command_processor),
      device_(context.command_processor.device()),
      rtv_pool_(MakePool(context, D3D12_DESCRIPTOR_HEAP_TYPE_RTV)),
      dsv_pool_(MakePool(context, D3D12_DESCRIPTOR_HEAP_TYPE_DSV)),
      srv_pool_(MakePool(context, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV)) {}

std::unique_ptr<D3D12RenderTarget> RenderTargetFactory::Create(EdramSurfaceKey key, u32 height) {
  auto target = std::make_unique<D3D12RenderTarget>(key);
  const bool created = key.is_depth ? CreateDepth(*target, height) : CreateColor(*target, height);
  // On failure the unique_ptr destroys the partly built target on return, along with the texture
  // and descriptors it already holds.
  return created ? std::move(target) : nullptr;
}

RenderTargetFactory::Pool::Descriptor RenderTargetFactory::CreateNullView(bool is_multisampled) {
  // With no resource to infer them from, Direct3D needs an explicit format and dimension for a
  // null view.
  return CreateRTV(nullptr, DXGI_FORMAT_R8G8B8A8_UNORM, is_multisampled);
}

// Creates the texture in the state that the target already tracks, so its first use for drawing
// needs no barrier. The views are left to the callers.
bool RenderTargetFactory::CreateTexture(D3D12RenderTarget& target, u32 height, DXGI_FORMAT format,
                                        const D3D12_CLEAR_VALUE& clear_value) {
  const EdramSurfaceKey key = target.key();
  // The format lookups report an unmatched guest format as unknown, and this is where that turns
  // into a failure.
  if (format == DXGI_FORMAT_UNKNOWN) {
    QEL_LOG_ERROR(log::gpu, "D3D12RenderTargetCache: Unknown {} render target format {}",
                  key.is_depth ? "depth" : "color", u32{key.resource_format});
    return false;
  }
  // The resolution scale enlarges the pixel size, while samples go into the sample count. A 640 x
  // 720 surface at scale 2 x 2 becomes 1280 x 1440, with 4 samples if it is 2x and that mode is
  // emulated.
  const D3D12_RESOURCE_DESC desc =
      util::Texture2DDesc(format, key.width_pixels() * options_.scale_x, height * options_.scale_y,
                          key.is_depth ? D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL
                                       : D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
                          options_.host_sample_count(key.msaa));
  target.texture_ = command_processor_.CreateVideoResource(desc, D3D12_HEAP_FLAG_NONE,
                                                           target.state_, &clear_value);
  if (!target.texture_) return false;
  target.MarkUsed(command_processor_);
  SetDebugName(*target.texture_, GetRenderTargetDebugName(key));
  return true;
}

bool RenderTargetFactory::CreateColor(D3D12RenderTarget& target, u32 height) {
  const HostColorFormat format =
      GetHostColorFormat(target.key().color_format(), options_.use_gamma_as_unorm16);
  // The clear value takes the draw format because Direct3D rejects a typeless format there, and
  // the storage may be typeless.
  if (!CreateTexture(target, height, format.storage, {.Format = format.draw, .Color = {}})) {
    return false;
  }
  ID3D12Resource* texture = target.texture_.Get();
  // When the formats match, no second view is made and bit_exact_view() falls back to the draw
  // view.
  if (format.bit_exact != format.draw) {
    target.bit_exact_view_ = CreateRTV(texture, format.bit_exact, IsMultisampled(target));
    if (!target.bit_exact_view_.IsValid()) return false;
  }
  target.draw_view_ = CreateRTV(texture, format.draw, IsMultisampled(target));
  // Reading goes through the bit-exact format, so shaders that sample this view must expect
  // integers wherever IsBitExactFormatInteger is true.
  target.srv_ = CreateSRV(target, format.bit_exact);
  return target.draw_view_.IsValid() && target.srv_.IsValid();
}

bool RenderTargetFactory::CreateDepth(D3D12RenderTarget& target, u32 height) {
  const xenos::DepthRenderTargetFormat guest_format = target.key().depth_format();
  const HostDepthFormat format = GetHostDepthFormat(guest_format);
  // Games use float depth reversed, with 0 at the far plane.
  const float far_depth = guest_format == xenos::DepthRenderTargetFormat::kD24FS8 ? 0.0f : 1.0f;
  // A clear to the same depth and stencil as this optimized value is the fast case, hence a far
  // depth that depends on the format: 0 for kD24FS8 and 1 for kD24S8.
  if (!CreateTexture(target, height, format.storage,
                     {.Format = format.depth_stencil, .DepthStencil = {far_depth, 0}})) {
    return false;
  }

  target.draw_view_ = dsv_pool_->AllocateDescriptor();
  // Checked at once, unlike the shader views below, because the handle is written to directly in
  // this method. CreateSRV does its own check before writing.
  if (!target.draw_view_.IsValid()) return false;
  const D3D12_DEPTH_STENCIL_VIEW_DESC desc{.Format = format.depth_stencil,
                                           .ViewDimension = IsMultisampled(target)
                                                                ? D3D12_DSV_DIMENSION_TEXTURE2DMS
                                                                : D3D12_DSV_DIMENSION_TEXTURE2D};
  device_->CreateDepthStencilView(target.texture_.Get(), &desc, target.draw_view());
  target.srv_ = CreateSRV(target, format.depth_plane);
  // Plane 1 is the stencil, while the call above uses the default plane 0 for depth.
  target.stencil_srv_ = CreateSRV(target, format.stencil_plane, 1);
  return target.srv_.IsValid() && target.stencil_srv_.IsValid();
}

RenderTargetFactory::Pool::Descriptor RenderTargetFactory::CreateRTV(ID3D12Resource* texture,
                                                                     DXGI_FORMAT format,
                                                                     bool is_multisampled) {
  Pool::Descriptor view = rtv_pool_->AllocateDescriptor();
  const D3D12_RENDER_TARGET_VIEW_DESC desc{.Format = format,
                                           .ViewDimension = is_multisampled
                                                                ? D3D12_RTV_DIMENSION_TEXTURE2DMS
                                                                : D3D12_RTV_DIMENSION_TEXTURE2D};
  // An exhausted pool yields an invalid descriptor, which is returned unwritten, so callers have
  // to test it. `texture` may be null, as CreateNullView relies on.
  if (view.IsValid()) device_->CreateRenderTargetView(texture, &desc, view.GetHandle());
  return view;
}

RenderTargetFactory::Pool::Descriptor RenderTargetFactory::CreateSRV(
    const D3D12RenderTarget& target, DXGI_FORMAT format, u32 plane) {
  Pool::Descriptor view = srv_pool_->AllocateDescriptor();
  // The Texture2D fields matter only without multisampling. A multisampled view has no such
  // fields, and its plane follows from the format alone.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = format,
      .ViewDimension =
          IsMultisampled(target) ? D3D12_SRV_DIMENSION_TEXTURE2DMS : D3D12_SRV_DIMENSION_TEXTURE2D,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Texture2D = {.MipLevels = 1, .PlaneSlice = plane}};
  if (view.IsValid()) {
    device_->CreateShaderResourceView(target.texture_.Get(), &desc, view.GetHandle());
  }
  return view;
}

}  // namespace qel::graphics::d3d12
