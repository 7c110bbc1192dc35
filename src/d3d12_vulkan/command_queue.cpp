#include "d3d12_vulkan/command_queue.h"

#include "d3d12_vulkan/command_list.h"
#include "d3d12_vulkan/fence.h"

namespace qel::d3d12_vulkan {

void CommandQueue::ExecuteCommandLists(u32 count, ID3D12CommandList* const* lists) {
  std::vector<VkCommandBuffer> commands;
  for (ID3D12CommandList* list : std::span(lists, count)) {
    if (const VkCommandBuffer closed = static_cast<CommandList*>(list)->closed_commands()) {
      commands.push_back(closed);
    } else {
      Unsupported("executing a list that was not closed successfully");
    }
  }
  device().queue().Submit({.lists = commands});
}

HRESULT CommandQueue::Signal(ID3D12Fence* fence, u64 value) {
  static_cast<Fence*>(fence)->QueueSignal(value);
  return device().GetDeviceRemovedReason();
}

}  // namespace qel::d3d12_vulkan
