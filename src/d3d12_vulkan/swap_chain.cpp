/*
 * Shows Direct3D back buffers in an SDL window through a Vulkan swap chain. Each Present acquires
 * a window image, copies the current back buffer into it and queues it for display; one semaphore
 * makes the copy wait for the acquisition, another makes the display wait for the copy. TryPresent
 * builds the chain when there is none and drops the chain or surface when a result shows that it
 * no longer fits, so the next attempt starts afresh. The back buffers are independent of this and
 * last until ResizeBuffers replaces them.
 */
#include "d3d12_vulkan/swap_chain.h"

#include <SDL3/SDL_error.h>
#include <SDL3/SDL_vulkan.h>
#include <fmt/format.h>
#include <qel/logging.h>

#include <algorithm>
#include <utility>

namespace qel::d3d12_vulkan {
namespace {

// A compositor can withhold the images of a hidden window for ever.
constexpr u64 kAcquireTimeoutNanoseconds = 1'000'000'000;

}  // namespace

ComPtr<SwapChain> SwapChain::Create(Device& device, HWND window,
                                    const DXGI_SWAP_CHAIN_DESC1& desc) {
  const ComPtr<SwapChain> chain = MakeCom<SwapChain>(device, window, desc);
  // The only place that logs the reason; CreateChain discards it when it makes a lost surface
  // again.
  if (const auto surface = chain->CreateSurface(); !surface) {
    QEL_LOG_ERROR(log::gpu, "{}", surface.error());
    return nullptr;
  }
  const bool is_made =
      chain->CreateBackBuffers(desc) && Succeeded(chain->CreateChain(), "create a swap chain");
  return is_made ? chain : nullptr;
}

SwapChain::~SwapChain() {
  // Vulkan requires a surface to outlive its swap chains.
  DestroyChain();
  DestroySurface();
}

std::expected<void, std::string> SwapChain::CreateSurface() {
  const PhysicalDevice& physical = logical_.physical();
  // Starts as the adapter's own support, so the surface functions are not touched on an adapter
  // without swap chains.
  VkBool32 can_present = physical.has_swap_chain;
  if (can_present) {
    if (!SDL_Vulkan_CreateSurface(window_, logical_.instance().handle(), nullptr, &surface_)) {
      return std::unexpected(
          fmt::format("Failed to create a Vulkan surface for the window: {}", SDL_GetError()));
    }
    logical_.vk().GetPhysicalDeviceSurfaceSupportKHR(physical.handle, physical.queue_family,
                                                     surface_, &can_present);
  }
  if (can_present) return {};
  return std::unexpected(
      fmt::format("{} cannot present to this window; choose another adapter with d3d12_adapter",
                  physical.properties.deviceName));
}

void SwapChain::DestroySurface() {
  if (surface_) logical_.vk().DestroySurfaceKHR(logical_.instance().handle(), surface_, nullptr);
  // Null tells CreateChain to make a new surface.
  surface_ = VK_NULL_HANDLE;
}

bool SwapChain::CreateBackBuffers(const DXGI_SWAP_CHAIN_DESC1& desc) {
  const D3D12_RESOURCE_DESC texture = {.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
                                       .Width = desc.Width,
                                       .Height = desc.Height,
                                       .DepthOrArraySize = 1,
                                       .MipLevels = 1,
                                       .Format = desc.Format,
                                       .SampleDesc = {1},
                                       .Flags = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET};
  // At least one buffer, since Present takes the index modulo their number.
  std::vector<ComPtr<Resource>> buffers(std::max(desc.BufferCount, 1u));
  for (ComPtr<Resource>& buffer : buffers) {
    buffer = Resource::Create(*device_, texture, D3D12_HEAP_TYPE_DEFAULT, true);
    if (!buffer) return false;
  }
  // Members change only after every buffer exists, so a failure leaves the old description,
  // buffers and index in place.
  desc_ = desc;
  back_buffers_ = std::move(buffers);
  back_buffer_index_ = 0;
  return true;
}

// The back buffers hold gamma-encoded values, so an sRGB format would encode them twice.
VkSurfaceFormatKHR SwapChain::ChooseFormat() const {
  const auto formats = Enumerate<VkSurfaceFormatKHR>(
      logical_.vk().GetPhysicalDeviceSurfaceFormatsKHR, logical_.physical().handle, surface_);
  // The outer loop runs over the wanted formats, so this order of preference beats the driver's.
  for (VkFormat wanted : {VK_FORMAT_B8G8R8A8_UNORM, VK_FORMAT_R8G8B8A8_UNORM}) {
    for (const VkSurfaceFormatKHR& format : formats) {
      if (format.format == wanted && format.colorSpace == VK_COLOR_SPACE_SRGB_NONLINEAR_KHR)
        return format;
    }
  }
  return formats.empty() ? VkSurfaceFormatKHR{} : formats.front();
}

VkPresentModeKHR SwapChain::ChoosePresentMode() const {
  const auto modes = Enumerate<VkPresentModeKHR>(
      logical_.vk().GetPhysicalDeviceSurfacePresentModesKHR, logical_.physical().handle, surface_);
  const auto has = [&](VkPresentModeKHR mode) {
    return std::ranges::find(modes, mode) != modes.end();
  };
  // Immediate mode can tear, so the caller must have allowed it.
  if ((desc_.Flags & DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING) && has(VK_PRESENT_MODE_IMMEDIATE_KHR)) {
    return VK_PRESENT_MODE_IMMEDIATE_KHR;
  }
  // Mailbox replaces a waiting image instead of queueing behind it, which suits presenting without
  // a sync interval. FIFO is the mode that Vulkan guarantees.
  return has(VK_PRESENT_MODE_MAILBOX_KHR) ? VK_PRESENT_MODE_MAILBOX_KHR : VK_PRESENT_MODE_FIFO_KHR;
}

VkResult SwapChain::CreateChain() {
  // The surface is missing after TryPresent has destroyed a lost one.
  if (!surface_ && !CreateSurface()) return VK_ERROR_SURFACE_LOST_KHR;
  const VulkanApi& vk = logical_.vk();
  VkSurfaceCapabilitiesKHR surface;
  VkResult result =
      vk.GetPhysicalDeviceSurfaceCapabilitiesKHR(logical_.physical().handle, surface_, &surface);
  if (result != VK_SUCCESS) return result;
  // On Wayland the window takes the size of the chain.
  window_extent_ = surface.currentExtent;
  // This value means that the surface has no size of its own, so the back buffers' size is used,
  // up to the surface's limit.
  if (window_extent_.width == UINT32_MAX) {
    window_extent_ = {std::min(desc_.Width, surface.maxImageExtent.width),
                      std::min(desc_.Height, surface.maxImageExtent.height)};
  }
  // Vulkan forbids a chain without area, as a minimised window would need. This is no error, so
  // Present reports the window as occluded.
  if (window_extent_.width == 0 || window_extent_.height == 0) return VK_NOT_READY;

  const VkSurfaceFormatKHR format = ChooseFormat();
  // A maxImageCount of 0 means no limit: 2 buffers with a minimum of 3 and a maximum of 0 give 3.
  // The images are only copied to, hence the single usage.
  const VkSwapchainCreateInfoKHR info = {
      .sType = VK_STRUCTURE_TYPE_SWAPCHAIN_CREATE_INFO_KHR,
      .surface = surface_,
      .minImageCount = std::clamp(desc_.BufferCount, surface.minImageCount,
                                  surface.maxImageCount ? surface.maxImageCount : UINT32_MAX),
      .imageFormat = format.format,
      .imageColorSpace = format.colorSpace,
      .imageExtent = window_extent_,
      .imageArrayLayers = 1,
      .imageUsage = VK_IMAGE_USAGE_TRANSFER_DST_BIT,
      .preTransform = surface.currentTransform,
      // The lowest bit, which is "opaque" if the surface has it.
      .compositeAlpha = VkCompositeAlphaFlagBitsKHR(surface.supportedCompositeAlpha &
                                                    -surface.supportedCompositeAlpha),
      .presentMode = ChoosePresentMode(),
      .clipped = VK_TRUE};
  VkSwapchainKHR chain;
  result = vk.CreateSwapchainKHR(logical_.handle(), &info, nullptr, &chain);
  if (result != VK_SUCCESS) return result;
  chain_ = {logical_.handle(), chain, vk.DestroySwapchainKHR};

  // The driver may make more images than requested, so the semaphores are counted by the actual
  // images. `copied` belongs to an image because getting that image again shows that its last
  // presentation has finished waiting.
  for (VkImage image : Enumerate<VkImage>(vk.GetSwapchainImagesKHR, logical_.handle(), chain)) {
    if (!window_images_.emplace_back(image, logical_.MakeSemaphore(VK_SEMAPHORE_TYPE_BINARY))
             .copied ||
        !acquisitions_.emplace_back(logical_.MakeSemaphore(VK_SEMAPHORE_TYPE_BINARY)).semaphore) {
      DestroyChain();
      return VK_ERROR_OUT_OF_HOST_MEMORY;
    }
  }
  return VK_SUCCESS;
}

void SwapChain::DestroyChain() {
  if (!chain_) return;
  // Submitted copies may still use the window images and semaphores.
  device_->queue().WaitIdle();
  chain_ = {};
  window_images_.clear();
  acquisitions_.clear();
}

HRESULT SwapChain::GetBuffer(u32 index, const IID& iid, void** buffer) {
  *buffer = nullptr;
  // QueryInterface adds the reference that the caller must release.
  return index < back_buffers_.size() ? back_buffers_[index]->QueryInterface(iid, buffer)
                                      : DXGI_ERROR_INVALID_CALL;
}

HRESULT SwapChain::ResizeBuffers(u32 buffer_count, u32 width, u32 height, DXGI_FORMAT format,
                                 u32 flags) {
  DXGI_SWAP_CHAIN_DESC1 desc = desc_;
  desc.Width = width;
  desc.Height = height;
  desc.Flags = flags;
  // A count of zero or an unknown format keeps the present setting.
  if (buffer_count) desc.BufferCount = buffer_count;
  if (format != DXGI_FORMAT_UNKNOWN) desc.Format = format;
  // This also waits for copies that read the old back buffers. The chain is not remade here but by
  // the next Present, from the new description.
  DestroyChain();
  // Lets the next chain be replaced once for being suboptimal, even at the same size.
  suboptimal_extent_ = {};
  return CreateBackBuffers(desc) ? device_->GetDeviceRemovedReason() : E_FAIL;
}

HRESULT SwapChain::Present(u32 sync_interval, u32 flags) {
  if (sync_interval != 0) return Unsupported("Present with a sync interval");
  VkResult result = TryPresent();
  // TryPresent has dropped what was out of date, so a second call builds it anew. There is no
  // third, or a window in constant resizing could hold the caller here.
  if (result == VK_ERROR_OUT_OF_DATE_KHR || result == VK_ERROR_SURFACE_LOST_KHR)
    result = TryPresent();
  // Moves on even when nothing was shown, so the caller's index advances the same way in every
  // frame.
  back_buffer_index_ = (back_buffer_index_ + 1) % back_buffers_.size();
  const bool is_repeated = std::exchange(last_result_, result) == result;

  switch (result) {
    case VK_SUCCESS:
    case VK_SUBOPTIMAL_KHR:
      return S_OK;
    case VK_NOT_READY:
    case VK_TIMEOUT:
    case VK_ERROR_OUT_OF_DATE_KHR:  // The window is still being resized, and will be painted again.
      return DXGI_STATUS_OCCLUDED;
    case VK_ERROR_DEVICE_LOST:
      // TryPresent then gives up at once in later frames.
      device_->queue().SetLost();
      return DXGI_ERROR_DEVICE_REMOVED;
    default:
      // Once, because every frame may fail until the window is back.
      if (!is_repeated) Succeeded(result, "present");
      return E_FAIL;
  }
}

VkResult SwapChain::TryPresent() {
  if (device_->queue().is_lost()) return VK_ERROR_DEVICE_LOST;
  VkResult result = chain_ ? VK_SUCCESS : CreateChain();
  if (result == VK_SUCCESS) result = PresentBackBuffer();

  // Some drivers call every chain suboptimal, so the successor of one of the same size is kept.
  const bool is_successor = window_extent_.width == suboptimal_extent_.width &&
                            window_extent_.height == suboptimal_extent_.height;
  // For example, a suboptimal 800x600 chain is dropped and its size noted. If its successor is
  // also 800x600 and suboptimal, it stays; one of 1024x768 would be replaced once more.
  if (result == VK_SUBOPTIMAL_KHR && !is_successor) {
    suboptimal_extent_ = window_extent_;
    DestroyChain();
  }
  // Errors are negative. A timeout or a window without area is positive and leaves the chain
  // alone.
  if (result < VK_SUCCESS) DestroyChain();
  // The chain is already gone by now, as the surface's destruction requires.
  if (result == VK_ERROR_SURFACE_LOST_KHR) DestroySurface();
  return result;
}

VkResult SwapChain::PresentBackBuffer() {
  Queue& queue = device_->queue();
  Acquisition& acquisition = acquisitions_.front();
  // The front entry is the oldest. Its semaphore may be signalled again only when the submission
  // that last waited for it has completed.
  queue.Wait(acquisition.serial);
  u32 index;
  const VkResult result =
      logical_.vk().AcquireNextImageKHR(logical_.handle(), chain_, kAcquireTimeoutNanoseconds,
                                        acquisition.semaphore, VK_NULL_HANDLE, &index);
  // Nothing was acquired, so the semaphore is unsignalled and stays at the front for the next try.
  // A suboptimal result did acquire an image, which must go on to be presented.
  if (result != VK_SUCCESS && result != VK_SUBOPTIMAL_KHR) return result;

  const VkSemaphore copied = window_images_[index].copied;
  const auto record = [&](VkCommandBuffer commands) {
    RecordCopy(commands, window_images_[index].image);
  };
  if (!queue.Submit({.record = record, .wait = acquisition.semaphore, .signal = copied}))
    return VK_ERROR_DEVICE_LOST;
  // The semaphore moves to the back with the serial of the submission that waits for it, so no
  // other submission may come in between. Adding to a deque's end keeps `acquisition` valid until
  // the pop.
  acquisitions_.push_back({std::move(acquisition.semaphore), queue.last_serial()});
  acquisitions_.pop_front();

  const VkSwapchainKHR chain = chain_;
  return queue.Present(
      {VK_STRUCTURE_TYPE_PRESENT_INFO_KHR, nullptr, 1, &copied, 1, &chain, &index});
}

void SwapChain::RecordCopy(VkCommandBuffer commands, VkImage window_image) const {
  const VulkanApi& vk = logical_.vk();
  constexpr VkImageLayout kLayout = VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL;
  // The undefined layout discards the image's old contents, which the clear or the blit replaces.
  logical_.RecordLayoutChange(commands, window_image, VK_IMAGE_ASPECT_COLOR_BIT,
                              VK_IMAGE_LAYOUT_UNDEFINED, kLayout);

  VkOffset3D source_end = {i32(desc_.Width), i32(desc_.Height), 1};
  VkOffset3D dest_end = {i32(window_extent_.width), i32(window_extent_.height), 1};
  // Without scaling only the common top left part is copied. A back buffer of 800x600 in a window
  // of 1000x500 is too narrow, so the image is cleared to black first and both ends become
  // 800x500.
  if (desc_.Scaling == DXGI_SCALING_NONE) {
    // The sizes differ between a resize of the window and the caller's ResizeBuffers.
    if (dest_end.x > source_end.x || dest_end.y > source_end.y) {
      const VkClearColorValue black = {.float32 = {0, 0, 0, 1}};
      const VkImageSubresourceRange all = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
      vk.CmdClearColorImage(commands, window_image, kLayout, &black, 1, &all);
      // The clear and the blit write the same image, so they must not overlap.
      logical_.RecordFullBarrier(commands);
    }
    source_end =
        dest_end = {std::min(source_end.x, dest_end.x), std::min(source_end.y, dest_end.y), 1};
  }
  const VkImageSubresourceLayers color = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
  const VkImageBlit blit = {color, {{}, source_end}, color, {{}, dest_end}};
  // With other scaling modes the whole back buffer is stretched over the window, hence the linear
  // filter.
  vk.CmdBlitImage(commands, back_buffers_[back_buffer_index_]->image()->handle(),
                  VK_IMAGE_LAYOUT_GENERAL, window_image, kLayout, 1, &blit,
                  desc_.Scaling == DXGI_SCALING_NONE ? VK_FILTER_NEAREST : VK_FILTER_LINEAR);
  logical_.RecordLayoutChange(commands, window_image, VK_IMAGE_ASPECT_COLOR_BIT, kLayout,
                              VK_IMAGE_LAYOUT_PRESENT_SRC_KHR);
}

}  // namespace qel::d3d12_vulkan
