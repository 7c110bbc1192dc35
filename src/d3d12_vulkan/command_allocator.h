#pragma once

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

// Owns everything that a recording needs while it runs, because its list may already be recording
// the next one.
class CommandAllocator final : public DeviceChild<ID3D12CommandAllocator> {
 public:
  // Null on failure.
  static ComPtr<CommandAllocator> Create(Device& device);

  using DeviceChild::DeviceChild;

  // Returns a command buffer in the recording state; null on failure or while another list records.
  VkCommandBuffer BeginRecording();
  void EndRecording() { is_recording_ = false; }

  // Copies root constants to a uniform buffer. The buffer is null on failure.
  VkDescriptorBufferInfo Upload(std::span<const u32> constants);
  // Direct3D copies a target's descriptor when it is bound, so the caller may overwrite it at once.
  const View* Retain(const ViewPtr& view);

  HRESULT Reset() override;

 private:
  static constexpr u64 kUploadPageSize = 64 << 10;

  Owned<VkCommandPool> pool_;
  std::vector<VkCommandBuffer> command_buffers_;
  size_t used_command_buffers_ = 0;
  bool is_recording_ = false;

  std::vector<std::shared_ptr<Buffer>> upload_pages_;
  u64 upload_position_ = 0;  // Across all pages.
  std::vector<ViewPtr> retained_views_;
};

}  // namespace qel::d3d12_vulkan
