#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_submission_tracker.h>
#include <qel/ui/presenter.h>

#include <array>
#include <memory>

namespace qel::ui::d3d12 {

class D3D12GuestOutputPainter;
class D3D12SwapChain;

class D3D12UIDrawContext final : public UIDrawContext {
 public:
  D3D12UIDrawContext(Presenter* presenter, PixelSize render_target,
                     ID3D12GraphicsCommandList* command_list, u64 submission_index_current,
                     u64 submission_index_completed)
      : UIDrawContext(presenter, render_target.width, render_target.height),
        command_list_(command_list),
        current_(submission_index_current),
        completed_(submission_index_completed) {}

  // The render target is bound already.
  ID3D12GraphicsCommandList* command_list() const { return command_list_; }
  // These count paints that run the UI drawers.
  u64 submission_index_current() const { return current_; }
  u64 submission_index_completed() const { return completed_; }

 private:
  ID3D12GraphicsCommandList* command_list_;
  u64 current_;
  u64 completed_;
};

// Refreshes and paints go to the provider's one direct queue, so a paint sees a finished frame
// without any wait on the CPU.
class D3D12Presenter final : public Presenter {
 public:
  static constexpr DXGI_FORMAT kGuestOutputFormat = DXGI_FORMAT_R10G10B10A2_UNORM;
  static constexpr D3D12_RESOURCE_STATES kGuestOutputState =
      D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
  static constexpr DXGI_FORMAT kSwapChainFormat = DXGI_FORMAT_B8G8R8A8_UNORM;

  // What a refresher's GuestOutputRefreshContext really is.
  class D3D12GuestOutputRefreshContext final : public GuestOutputRefreshContext {
   public:
    D3D12GuestOutputRefreshContext(bool& is_8bpc, ID3D12Resource* resource)
        : GuestOutputRefreshContext(is_8bpc), resource_(resource) {}

    // A kGuestOutputFormat texture of the front buffer's size that allows unordered access. The
    // refresher must leave it in kGuestOutputState, and submit its work to the direct queue before
    // it returns.
    ID3D12Resource* resource() const { return resource_; }

   private:
    ID3D12Resource* resource_;
  };

  // Logs the reason and returns null on failure.
  static std::unique_ptr<D3D12Presenter> Create(HostGpuLossCallback host_gpu_loss_callback,
                                                const D3D12Provider& provider);
  ~D3D12Presenter() override;

  u32 GetSupportedSurfaceTypes() const override { return Surface::kTypeFlagWin32Hwnd; }
  bool CaptureGuestOutput(RawImage& image) override;

  void AwaitUISubmissionCompletionFromUIThread(u64 submission_index);

 private:
  static constexpr u32 kPaintsInFlight = 3;

  struct GuestOutputResource {
    u64 last_refresh_submission = 0;
    ComPtr<ID3D12Resource> resource;
  };

  D3D12Presenter(HostGpuLossCallback host_gpu_loss_callback, const D3D12Provider& provider);
  bool InitializeSurfaceIndependent();

  SurfacePaintConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(
      Surface& surface, u32 width, u32 height, bool was_paintable,
      bool& is_vsync_implicit) override;
  void DisconnectPaintingFromSurfaceFromUIThreadImpl() override;
  bool RefreshGuestOutputImpl(u32 slot, u32 frontbuffer_width, u32 frontbuffer_height,
                              const GuestOutputRefresher& refresher, bool& is_8bpc) override;
  PaintResult PaintAndPresentImpl(bool execute_ui_drawers) override;
  VblankWaiter CreateVblankWaiterFromUIThread(u32 monitor) override;

  // Returns the newest frame's texture, or null.
  ComPtr<ID3D12Resource> ConsumeGuestOutputResource(GuestOutputProperties* properties);
  void PaintGuestOutput();
  void AwaitSwapChainUsageCompletion();

  const D3D12Provider& provider_;

  // A slot belongs to whichever thread the mailbox has given it to.
  std::array<GuestOutputResource, kGuestOutputMailboxSize> guest_output_resources_;
  // Guest output thread only.
  D3D12SubmissionTracker refresher_submission_tracker_;

  // UI thread only.
  D3D12SubmissionTracker ui_submission_tracker_;
  ComPtr<IDXGIFactory1> display_factory_;

  // These belong to the thread that paints.
  D3D12SubmissionTracker paint_submission_tracker_;
  D3D12SubmissionTracker present_submission_tracker_;
  std::array<ComPtr<ID3D12CommandAllocator>, kPaintsInFlight> command_allocators_;
  ComPtr<ID3D12GraphicsCommandList> command_list_;
  std::unique_ptr<D3D12GuestOutputPainter> guest_output_painter_;
  std::unique_ptr<D3D12SwapChain> swap_chain_;
};

}  // namespace qel::ui::d3d12
