#pragma once

#include <expected>
#include <string>

#include "d3d12_vulkan/resource.h"

namespace qel::d3d12_vulkan {

// The back buffers are ordinary textures, which Present copies to an image of a Vulkan swap chain.
// That chain follows the window's size by itself, so callers never see it go out of date. One
// thread at a time may use the object.
class SwapChain final : public ComObject<IDXGISwapChain3, IDXGISwapChain1> {
 public:
  // Null on failure.
  static ComPtr<SwapChain> Create(Device& device, HWND window, const DXGI_SWAP_CHAIN_DESC1& desc);

  SwapChain(Device& device, HWND window, const DXGI_SWAP_CHAIN_DESC1& desc)
      : device_(&device), logical_(device.logical()), window_(window), desc_(desc) {}

  HRESULT Present(u32 sync_interval, u32 flags) override;
  HRESULT GetBuffer(u32 index, const IID& iid, void** buffer) override;
  HRESULT ResizeBuffers(u32 buffer_count, u32 width, u32 height, DXGI_FORMAT format,
                        u32 flags) override;
  u32 GetCurrentBackBufferIndex() override { return back_buffer_index_; }

 private:
  struct WindowImage {
    VkImage image;
    Owned<VkSemaphore> copied;
  };
  // A semaphore for acquiring an image can be used again when the submission that waited for it has
  // completed.
  struct Acquisition {
    Owned<VkSemaphore> semaphore;
    u64 serial = 0;
  };

  ~SwapChain() override;

  std::expected<void, std::string> CreateSurface();
  void DestroySurface();
  bool CreateBackBuffers(const DXGI_SWAP_CHAIN_DESC1& desc);
  // Returns VK_NOT_READY when the window has no area.
  VkResult CreateChain();
  void DestroyChain();
  VkSurfaceFormatKHR ChooseFormat() const;
  VkPresentModeKHR ChoosePresentMode() const;
  // Destroys what the next call must make again.
  VkResult TryPresent();
  VkResult PresentBackBuffer();
  void RecordCopy(VkCommandBuffer commands, VkImage window_image) const;

  const ComPtr<Device> device_;
  const LogicalDevice& logical_;
  const HWND window_;
  DXGI_SWAP_CHAIN_DESC1 desc_;
  std::vector<ComPtr<Resource>> back_buffers_;
  u32 back_buffer_index_ = 0;

  VkSurfaceKHR surface_ = VK_NULL_HANDLE;
  Owned<VkSwapchainKHR> chain_;
  VkExtent2D window_extent_ = {};
  VkExtent2D suboptimal_extent_ = {};  // Of the last chain that was replaced for being suboptimal.
  VkResult last_result_ = VK_SUCCESS;
  std::vector<WindowImage> window_images_;
  std::deque<Acquisition> acquisitions_;  // The oldest first.
};

}  // namespace qel::d3d12_vulkan
