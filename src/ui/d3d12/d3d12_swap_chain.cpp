/*
 * Creates a flip-model swap chain for a window and keeps its buffers matched to the surface size.
 * Creation makes the descriptor heap, then the chain, then fetches the buffers and writes a view
 * of each into the heap; a resize repeats just the last step on the existing chain. Whether
 * tearing is allowed is decided at creation and then feeds the creation, resize and present flags,
 * which have to agree.
 */
#include "ui/d3d12/d3d12_swap_chain.h"

#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_presenter.h>

#include <algorithm>

QEL_DEFINE_FLAG(bool, d3d12_allow_variable_refresh_rate_and_tearing, true, "UI/D3D12",
                "Allow variable refresh rate and tearing");

namespace qel::ui::d3d12 {
namespace {

// The feature query needs version 5 of the factory, so a system without that interface counts as
// having no tearing support.
bool IsTearingSupported(IDXGIFactory2* factory) {
  ComPtr<IDXGIFactory5> factory5;
  BOOL supported = false;
  return SUCCEEDED(factory->QueryInterface(IID_PPV_ARGS(&factory5))) &&
         SUCCEEDED(factory5->CheckFeatureSupport(DXGI_FEATURE_PRESENT_ALLOW_TEARING, &supported,
                                                 sizeof(supported))) &&
         supported;
}

}  // namespace

// D3D12 limits a 2D texture to 16384 pixels per side, so a 20000x1000 surface gets 16384x1000
// buffers.
PixelSize D3D12SwapChain::BufferSizeFor(PixelSize surface) {
  return {std::min(surface.width, D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION),
          std::min(surface.height, D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION)};
}

std::unique_ptr<D3D12SwapChain> D3D12SwapChain::Create(const D3D12Provider& provider, HWND window,
                                                       PixelSize surface) {
  std::unique_ptr<D3D12SwapChain> swap_chain(new D3D12SwapChain(provider));
  const D3D12_DESCRIPTOR_HEAP_DESC heap = {D3D12_DESCRIPTOR_HEAP_TYPE_RTV, kBufferCount};
  if (FAILED(provider.GetDevice()->CreateDescriptorHeap(&heap,
                                                        IID_PPV_ARGS(&swap_chain->rtv_heap_)))) {
    QEL_LOG_ERROR(log::core,
                  "D3D12Presenter: Failed to create an RTV descriptor heap with {} descriptors",
                  kBufferCount);
    return nullptr;
  }
  if (!swap_chain->CreateChain(window, surface) || !swap_chain->AcquireBuffers()) return nullptr;
  return swap_chain;
}

bool D3D12SwapChain::CreateChain(HWND window, PixelSize surface) {
  IDXGIFactory2* factory = provider_.GetDXGIFactory();
  size_ = BufferSizeFor(surface);
  allows_tearing_ =
      FLAGS_d3d12_allow_variable_refresh_rate_and_tearing_storage_() && IsTearingSupported(factory);
  // Scaling is off while the buffers match the surface and turns to stretching when BufferSizeFor
  // had to clamp a side. Flip-model chains do not support multisampled buffers, hence the sample
  // count of 1.
  const DXGI_SWAP_CHAIN_DESC1 desc = {
      .Width = size_.width,
      .Height = size_.height,
      .Format = D3D12Presenter::kSwapChainFormat,
      .SampleDesc = {.Count = 1},
      .BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT,
      .BufferCount = kBufferCount,
      .Scaling = size_ == surface ? DXGI_SCALING_NONE : DXGI_SCALING_STRETCH,
      .SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD,
      .AlphaMode = DXGI_ALPHA_MODE_IGNORE,
      .Flags = flags(),
  };
  ComPtr<IDXGISwapChain1> chain;
  if (FAILED(factory->CreateSwapChainForHwnd(provider_.GetDirectQueue(), window, &desc, nullptr,
                                             nullptr, chain.ReleaseAndGetAddressOf()))) {
    QEL_LOG_ERROR(log::core, "D3D12Presenter: Failed to create a swap chain for the HWND");
    return false;
  }
  // Without this, DXGI reacts to Alt+Enter by itself and switches the window to fullscreen.
  factory->MakeWindowAssociation(window, DXGI_MWA_NO_ALT_ENTER);
  if (FAILED(chain->QueryInterface(IID_PPV_ARGS(&chain_)))) {
    QEL_LOG_ERROR(log::core, "D3D12Presenter: Failed to get version 3 of the swap chain interface");
    return false;
  }
  return true;
}

bool D3D12SwapChain::Resize(PixelSize surface) {
  // ResizeBuffers fails while references to the old buffers are held, so they are released first.
  buffers_ = {};
  size_ = BufferSizeFor(surface);
  // A count of 0 and the unknown format keep the current ones. The flags must repeat those from
  // creation, because the tearing flag cannot be added or removed by a resize.
  if (SUCCEEDED(
          chain_->ResizeBuffers(0, size_.width, size_.height, DXGI_FORMAT_UNKNOWN, flags())) &&
      AcquireBuffers()) {
    return true;
  }
  QEL_LOG_ERROR(log::core, "D3D12Presenter: Failed to resize a swap chain");
  return false;
}

bool D3D12SwapChain::AcquireBuffers() {
  const D3D12_RENDER_TARGET_VIEW_DESC view = {D3D12Presenter::kSwapChainFormat,
                                              D3D12_RTV_DIMENSION_TEXTURE2D};
  for (u32 i = 0; i < kBufferCount; ++i) {
    if (FAILED(chain_->GetBuffer(i, IID_PPV_ARGS(&buffers_[i])))) {
      QEL_LOG_ERROR(log::core, "D3D12Presenter: Failed to get buffer {} of a {}-buffer swap chain",
                    i, kBufferCount);
      return false;
    }
    // Slot i of the heap holds the view of buffer i, so the current back buffer index selects
    // both. A resize overwrites the slots in place.
    provider_.GetDevice()->CreateRenderTargetView(buffers_[i].Get(), &view, GetView(i));
  }
  return true;
}

D3D12_CPU_DESCRIPTOR_HANDLE D3D12SwapChain::GetView(u32 index) const {
  return provider_.OffsetRTVDescriptor(rtv_heap_->GetCPUDescriptorHandleForHeapStart(), index);
}

// DXGI accepts the tearing flag only with a sync interval of 0 and on a chain created with the
// matching flag. The restart flag discards presents that are still queued.
HRESULT D3D12SwapChain::Present() {
  return chain_->Present(0,
                         DXGI_PRESENT_RESTART | (allows_tearing_ ? DXGI_PRESENT_ALLOW_TEARING : 0));
}

}  // namespace qel::ui::d3d12
