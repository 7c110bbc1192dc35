#include <qel/kernel/video_mode.h>
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_presenter.h>

#include <algorithm>
#include <atomic>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/swap_renderer.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/flags.h"
#include "graphics/graphics_system.h"

namespace qel::graphics::d3d12 {
namespace {

// The front buffer is the texture of fetch constant 0.
std::optional<SwapRenderer::Source> RequestFrontBuffer(D3D12TextureCache& texture_cache,
                                                       u32 shown_width, u32 shown_height) {
  SwapRenderer::Source source{};
  u32 guest_width = 0, guest_height = 0;
  source.texture =
      texture_cache.RequestSwapTexture(source.view, source.format, &guest_width, &guest_height);
  if (!source.texture) return std::nullopt;
  const D3D12_RESOURCE_DESC host = source.texture->GetDesc();
  source.width =
      SwapRenderer::GetOutputExtent(static_cast<u32>(host.Width), guest_width, shown_width);
  source.height = SwapRenderer::GetOutputExtent(host.Height, guest_height, shown_height);

  static std::atomic<bool> warned{false};
  if (texture_cache.IsDrawResolutionScaled() && host.Width == guest_width &&
      host.Height == guest_height && !warned.exchange(true)) {
    QEL_LOG_WARN(log::gpu,
                 "D3D12 draw resolution scaling is enabled, but the swap source is unscaled "
                 "({}x{}). This title may be presenting from an unscaled resolve path.",
                 source.width, source.height);
  }
  return source;
}

}  // namespace

// A swap that shows nothing still ends the frame: until then, the frame's uploads and descriptors
// cannot be reused and nothing keeps the guest from running ahead of the GPU.
void D3D12CommandProcessor::IssueSwap(u32 frontbuffer_ptr, u32 frontbuffer_width,
                                      u32 frontbuffer_height) {
  ui::Presenter* presenter = graphics_system_->presenter();
  if (!presenter) {
    QEL_LOG_ERROR(log::gpu, "IssueSwap: presenter is null");
    EndSubmission(true);
    return;
  }
  if (!BeginSubmission(true)) {
    QEL_LOG_ERROR(log::gpu, "IssueSwap: BeginSubmission failed");
    return;
  }
  if (FLAGS_gpu_skip_draws_storage_()) {
    EndSubmission(true);
    return;
  }
  const auto source = RequestFrontBuffer(*texture_cache_, frontbuffer_width, frontbuffer_height);
  if (!source) {
    const auto fetch = register_file_->GetTextureFetch(0);
    QEL_LOG_ERROR(
        log::gpu,
        "IssueSwap: RequestSwapTexture failed - fetch0: {:08X} {:08X} {:08X} {:08X} {:08X} {:08X}",
        fetch.dwords[0], fetch.dwords[1], fetch.dwords[2], fetch.dwords[3], fetch.dwords[4],
        fetch.dwords[5]);
    EndSubmission(true);
    return;
  }

  SetDebugMarker("Swap of %08X", frontbuffer_ptr);
  system::X_VIDEO_MODE mode;
  kernel::xboxkrnl::VdQueryVideoMode(&mode);
  const bool refreshed = presenter->RefreshGuestOutput(
      source->width, source->height, std::max<u32>(mode.display_width, 1),
      std::max<u32>(mode.display_height, 1),
      [this, &source](ui::Presenter::GuestOutputRefreshContext& context) {
        auto& output =
            static_cast<ui::d3d12::D3D12Presenter::D3D12GuestOutputRefreshContext&>(context);
        bool is_8bpc;
        if (!swap_renderer_->Render(*source, swap_post_effect(), output.resource(), is_8bpc))
          return false;
        output.SetIs8bpc(is_8bpc);
        // The presenter expects the work on the queue when the refresher returns.
        return EndSubmission(true);
      });
  // There may have been no room for the presenter's image.
  if (!refreshed) ReportFullVideoMemory(/*is_dispensable=*/false);
  // In case the refresher did not get that far.
  EndSubmission(true);
}

}  // namespace qel::graphics::d3d12
