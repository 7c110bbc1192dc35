/*
 * Paints the guest's current output and the UI drawers into a swap chain and presents it, all on
 * the provider's direct queue. Separate trackers number the paints, presents, guest output
 * refreshes and UI submissions, and code that reuses or frees a resource waits on the tracker
 * covering that use. A refresh fills a guest output slot; a paint consumes a slot, records into
 * the one shared command list with a rotating allocator, executes it and presents. The swap chain
 * is made on connecting to a surface and dropped on disconnecting, and painting uses it directly,
 * so a surface must be connected first.
 */
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_presenter.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>
#include <utility>

#include "ui/d3d12/d3d12_guest_output_painter.h"
#include "ui/d3d12/d3d12_swap_chain.h"

namespace qel::ui::d3d12 {
namespace {

// Walks the outputs of each adapter until one reports this monitor handle. Enumeration fails past
// the last index, which ends each loop; null means that no output matched.
ComPtr<IDXGIOutput> GetDXGIOutputForMonitor(IDXGIFactory1& factory, HMONITOR monitor) {
  ComPtr<IDXGIAdapter> adapter;
  for (u32 a = 0; SUCCEEDED(factory.EnumAdapters(a, adapter.ReleaseAndGetAddressOf())); ++a) {
    ComPtr<IDXGIOutput> output;
    for (u32 o = 0; SUCCEEDED(adapter->EnumOutputs(o, output.ReleaseAndGetAddressOf())); ++o) {
      DXGI_OUTPUT_DESC desc;
      if (SUCCEEDED(output->GetDesc(&desc)) && desc.Monitor == monitor) return output;
    }
  }
  return nullptr;
}

}  // namespace

std::unique_ptr<D3D12Presenter> D3D12Presenter::Create(HostGpuLossCallback host_gpu_loss_callback,
                                                       const D3D12Provider& provider) {
  std::unique_ptr<D3D12Presenter> presenter(
      new D3D12Presenter(std::move(host_gpu_loss_callback), provider));
  // On failure the partly initialized presenter is destroyed on return, so the destructor can also
  // run with trackers that were never initialized.
  return presenter->InitializeSurfaceIndependent() ? std::move(presenter) : nullptr;
}

D3D12Presenter::D3D12Presenter(HostGpuLossCallback host_gpu_loss_callback,
                               const D3D12Provider& provider)
    : Presenter(std::move(host_gpu_loss_callback)),
      provider_(provider),
      guest_output_painter_(
          std::make_unique<D3D12GuestOutputPainter>(provider, paint_submission_tracker_)) {}

D3D12Presenter::~D3D12Presenter() {
  // The GPU may still be using the back buffers and command allocators, so paints and presents
  // have to finish before the members are destroyed.
  AwaitSwapChainUsageCompletion();
  refresher_submission_tracker_.Shutdown();
  ui_submission_tracker_.Shutdown();
}

bool D3D12Presenter::InitializeSurfaceIndependent() {
  // The painter was given the paint tracker at construction, but that tracker is initialized only
  // in the loop below, so the painter's own initialization cannot depend on it.
  if (!guest_output_painter_->Initialize()) return false;
  ID3D12Device* device = provider_.GetDevice();
  for (D3D12SubmissionTracker* tracker :
       {&paint_submission_tracker_, &present_submission_tracker_, &refresher_submission_tracker_,
        &ui_submission_tracker_}) {
    if (!tracker->Initialize(device, provider_.GetDirectQueue())) return false;
  }
  for (ComPtr<ID3D12CommandAllocator>& allocator : command_allocators_) {
    if (FAILED(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                              IID_PPV_ARGS(&allocator)))) {
      QEL_LOG_ERROR(
          log::core,
          "D3D12Presenter: Failed to create a command allocator for drawing to a swap chain");
      return false;
    }
  }
  // One list is enough for all paints because a list can be reset as soon as it is submitted. Its
  // allocator cannot, which is why there are several of those.
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT,
                                       command_allocators_[0].Get(), nullptr,
                                       IID_PPV_ARGS(&command_list_)))) {
    QEL_LOG_ERROR(log::core,
                  "D3D12Presenter: Failed to create the command list for drawing to a swap chain");
    return false;
  }
  // A new list starts out open, while each paint begins with a reset, which needs a closed list.
  command_list_->Close();
  return true;
}

void D3D12Presenter::AwaitUISubmissionCompletionFromUIThread(u64 submission_index) {
  ui_submission_tracker_.AwaitSubmissionCompletion(submission_index);
}

// Rendering into a back buffer and presenting it are tracked separately, so both must be awaited
// before the buffers are resized or released.
void D3D12Presenter::AwaitSwapChainUsageCompletion() {
  present_submission_tracker_.AwaitAllSubmissionsCompletion();
  paint_submission_tracker_.AwaitAllSubmissionsCompletion();
}

Presenter::VblankWaiter D3D12Presenter::CreateVblankWaiterFromUIThread(u32 monitor) {
  // The provider's factory may predate the monitor.
  if (!display_factory_ || !display_factory_->IsCurrent()) {
    display_factory_ = D3D12Provider::CreateDXGIFactory1();
  }
  if (!display_factory_) {
    QEL_LOG_ERROR(log::core, "Presenter: Failed to create a DXGI factory");
    return nullptr;
  }
  const ComPtr<IDXGIOutput> output = GetDXGIOutputForMonitor(*display_factory_, monitor);
  if (!output) return nullptr;
  // The captured reference keeps the output alive, so the waiter still works after
  // display_factory_ has been replaced.
  return [output] { return SUCCEEDED(output->WaitForVBlank()); };
}

Presenter::SurfacePaintConnectResult
D3D12Presenter::ConnectOrReconnectPaintingToSurfaceFromUIThread(Surface& surface, u32 width,
                                                                u32 height, bool was_paintable,
                                                                bool& is_vsync_implicit) {
  using enum SurfacePaintConnectResult;
  is_vsync_implicit = false;
  const PixelSize size = {width, height};
  // A surface that stayed paintable at the same buffer size keeps its contents and needs no
  // repaint. One that was not paintable goes through the resize even if the size is equal.
  if (swap_chain_) {
    if (was_paintable && swap_chain_->size() == D3D12SwapChain::BufferSizeFor(size))
      return kSuccess;
    AwaitSwapChainUsageCompletion();
    if (swap_chain_->Resize(size)) return kSuccessRepaintNeeded;
    // A failed resize falls through to creating a new swap chain. The old one is released first,
    // so that two never target the same window.
    swap_chain_.reset();
  }
  if (surface.GetType() != Surface::kWin32Hwnd) {
    QEL_LOG_ERROR(
        log::core,
        "D3D12Presenter: Tried to create a swap chain for an unsupported Pellandra surface type");
    return kFailureSurfaceUnusable;
  }
  const auto window = static_cast<HWND>(static_cast<Win32HwndSurface&>(surface).hwnd());
  swap_chain_ = D3D12SwapChain::Create(provider_, window, size);
  return swap_chain_ ? kSuccessRepaintNeeded : kFailureRetryAtStateChange;
}

void D3D12Presenter::DisconnectPaintingFromSurfaceFromUIThreadImpl() {
  AwaitSwapChainUsageCompletion();
  swap_chain_.reset();
}

bool D3D12Presenter::RefreshGuestOutputImpl(u32 slot, u32 frontbuffer_width, u32 frontbuffer_height,
                                            const GuestOutputRefresher& refresher, bool& is_8bpc) {
  GuestOutputResource& output = guest_output_resources_[slot];
  // The slot's texture is kept while the size matches. If a slot holding 1280x720 is asked for
  // 1920x1080, its last refresh is awaited, the texture is released and a new one is created
  // below.
  if (output.resource) {
    const D3D12_RESOURCE_DESC desc = output.resource->GetDesc();
    if (desc.Width != frontbuffer_width || desc.Height != frontbuffer_height) {
      // Paints in flight hold references of their own.
      refresher_submission_tracker_.AwaitSubmissionCompletion(output.last_refresh_submission);
      output.resource.Reset();
    }
  }
  if (!output.resource) {
    const D3D12_RESOURCE_DESC desc =
        util::Texture2DDesc(kGuestOutputFormat, frontbuffer_width, frontbuffer_height,
                            D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
    // The texture is created in the state it rests in between uses. CaptureGuestOutput takes it
    // from that state and returns it there, so a refresher has to leave it there too. If creation
    // fails, the slot stays empty and the next refresh tries again.
    if (FAILED(provider_.GetDevice()->CreateCommittedResource(
            &util::kHeapPropertiesDefault, provider_.GetHeapFlagCreateNotZeroed(), &desc,
            kGuestOutputState, nullptr, IID_PPV_ARGS(&output.resource)))) {
      QEL_LOG_ERROR(log::core, "D3D12Presenter: Failed to create the guest output {}x{} texture",
                    frontbuffer_width, frontbuffer_height);
      return false;
    }
  }
  D3D12GuestOutputRefreshContext context(is_8bpc, output.resource.Get());
  const bool refreshed = refresher(context);
  // A refresher that failed may still have submitted work.
  output.last_refresh_submission = refresher_submission_tracker_.GetCurrentSubmission();
  // Advancing comes after the number was stored, so last_refresh_submission names the submission
  // that holds this refresh's work.
  refresher_submission_tracker_.NextSubmission();
  return refreshed;
}

// Returns a reference of its own, so the texture survives if a later refresh replaces the one in
// the slot. It is null when there is no slot to show, but the properties are written even then.
ComPtr<ID3D12Resource> D3D12Presenter::ConsumeGuestOutputResource(
    GuestOutputProperties* properties) {
  const ConsumedGuestOutput output = ConsumeGuestOutput();
  if (properties) *properties = output.properties;
  return output.slot ? guest_output_resources_[*output.slot].resource : nullptr;
}

void D3D12Presenter::PaintGuestOutput() {
  GuestOutputProperties properties;
  const ComPtr<ID3D12Resource> texture = ConsumeGuestOutputResource(&properties);
  const GuestOutputPaintFlow flow = GetGuestOutputPaintFlow(properties, swap_chain_->size());
  if (flow.effect) {
    guest_output_painter_->Draw(command_list_.Get(), texture.Get(), flow, swap_chain_->size());
  }
  guest_output_painter_->ReleaseUnusedTextures(texture.Get());

  // A clear with zero rectangles would cover the whole view and wipe out the image just drawn.
  if (flow.letterbox_clear_rectangle_count == 0) return;
  std::array<D3D12_RECT, std::tuple_size_v<decltype(flow.letterbox_clear_rectangles)>> bars;
  // The whole array is converted, though only the counted entries are cleared. Right and bottom
  // are exclusive edges: a bar at x 1680, y 0 of 240x1080 becomes {1680, 0, 1920, 1080}.
  std::ranges::transform(flow.letterbox_clear_rectangles, bars.begin(), [](const auto& bar) {
    return D3D12_RECT{static_cast<i32>(bar.x), static_cast<i32>(bar.y),
                      static_cast<i32>(bar.x + bar.width), static_cast<i32>(bar.y + bar.height)};
  });
  constexpr float kBlack[] = {0, 0, 0, 1};
  command_list_->ClearRenderTargetView(swap_chain_->back_buffer_view(), kBlack,
                                       flow.letterbox_clear_rectangle_count, bars.data());
}

Presenter::PaintResult D3D12Presenter::PaintAndPresentImpl(bool execute_ui_drawers) {
  const u64 submission = paint_submission_tracker_.GetCurrentSubmission();
  // An allocator may be reset only when the GPU has finished the commands recorded with it. If
  // kPaintsInFlight were 3, submission 7 would use allocator 7 % 3 = 1 and so wait for submission
  // 4, its previous user.
  if (submission >= kPaintsInFlight) {
    paint_submission_tracker_.AwaitSubmissionCompletion(submission - kPaintsInFlight);
  }
  ID3D12CommandAllocator* allocator = command_allocators_[submission % kPaintsInFlight].Get();
  allocator->Reset();
  command_list_->Reset(allocator, nullptr);

  const auto transition = [this](D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after) {
    const auto barrier = util::TransitionBarrier(swap_chain_->back_buffer(), before, after);
    command_list_->ResourceBarrier(1, &barrier);
  };
  // Back buffers rest in the present state between paints and must be back in it before Present is
  // called.
  transition(D3D12_RESOURCE_STATE_PRESENT, D3D12_RESOURCE_STATE_RENDER_TARGET);
  const D3D12_CPU_DESCRIPTOR_HANDLE back_buffer_view = swap_chain_->back_buffer_view();
  command_list_->OMSetRenderTargets(1, &back_buffer_view, true, nullptr);
  // The guest output goes first so that the UI is drawn on top of it.
  PaintGuestOutput();
  if (execute_ui_drawers) {
    // The two submission numbers let drawers tell which of their resources this paint uses and
    // which the GPU is done with.
    D3D12UIDrawContext context(this, swap_chain_->size(), command_list_.Get(),
                               ui_submission_tracker_.GetCurrentSubmission(),
                               ui_submission_tracker_.GetCompletedSubmission());
    ExecuteUIDrawersFromUIThread(context);
  }
  transition(D3D12_RESOURCE_STATE_RENDER_TARGET, D3D12_RESOURCE_STATE_PRESENT);
  command_list_->Close();

  ID3D12CommandList* const list = command_list_.Get();
  provider_.GetDirectQueue()->ExecuteCommandLists(1, &list);
  // The trackers advance after the list is executed, so reaching a number means that its commands
  // have completed. The UI tracker moves only when drawers ran, as other paints use none of their
  // resources.
  if (execute_ui_drawers) ui_submission_tracker_.NextSubmission();
  paint_submission_tracker_.NextSubmission();
  const HRESULT result = swap_chain_->Present();
  // Advanced after Present, so that awaiting this tracker covers the present itself as well as the
  // rendering.
  present_submission_tracker_.NextSubmission();

  // A lost device is reported apart from other failures, which only mean that this frame was not
  // shown.
  if (result == DXGI_ERROR_DEVICE_REMOVED) return PaintResult::kGpuDeviceRemoved;
  if (result == DXGI_ERROR_DEVICE_RESET) return PaintResult::kGpuDeviceReset;
  return SUCCEEDED(result) ? PaintResult::kPresented : PaintResult::kNotPresented;
}

}  // namespace qel::ui::d3d12
