#pragma once

#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/guest_output_paint_flow.h>

#include <array>
#include <memory>

namespace qel::ui::d3d12 {

// A window's swap chain with its buffers and their render target views. The GPU must have finished
// with the buffers before the chain is resized or destroyed.
class D3D12SwapChain {
 public:
  // The largest buffers are stretched over a window that is larger still.
  static PixelSize BufferSizeFor(PixelSize surface);

  // Both log the reason of a failure. A chain that could not be resized is unusable.
  static std::unique_ptr<D3D12SwapChain> Create(const D3D12Provider& provider, HWND window,
                                                PixelSize surface);
  bool Resize(PixelSize surface);

  PixelSize size() const { return size_; }
  ID3D12Resource* back_buffer() const {
    return buffers_[chain_->GetCurrentBackBufferIndex()].Get();
  }
  D3D12_CPU_DESCRIPTOR_HANDLE back_buffer_view() const {
    return GetView(chain_->GetCurrentBackBufferIndex());
  }

  // Does not wait for vblank.
  HRESULT Present();

 private:
  static constexpr u32 kBufferCount = 3;

  explicit D3D12SwapChain(const D3D12Provider& provider) : provider_(provider) {}

  bool CreateChain(HWND window, PixelSize surface);
  bool AcquireBuffers();
  D3D12_CPU_DESCRIPTOR_HANDLE GetView(u32 index) const;
  u32 flags() const { return allows_tearing_ ? DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING : 0; }

  const D3D12Provider& provider_;
  PixelSize size_;
  bool allows_tearing_ = false;
  ComPtr<IDXGISwapChain3> chain_;
  std::array<ComPtr<ID3D12Resource>, kBufferCount> buffers_;
  ComPtr<ID3D12DescriptorHeap> rtv_heap_;
};

}  // namespace qel::ui::d3d12
