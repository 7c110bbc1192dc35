/*
 * Turns queue calls into work on the device's shared Vulkan queue. Closed command lists go out as
 * one batch, a signal is left to the fence, and a tile mapping becomes a single bind of a whole
 * heap to a sparse buffer. Requests outside these forms are reported through Unsupported.
 */
#include "d3d12_vulkan/command_queue.h"

#include "d3d12_vulkan/command_list.h"
#include "d3d12_vulkan/fence.h"
#include "d3d12_vulkan/heap.h"
#include "d3d12_vulkan/resource.h"

namespace qel::d3d12_vulkan {

void CommandQueue::ExecuteCommandLists(u32 count, ID3D12CommandList* const* lists) {
  std::vector<VkCommandBuffer> commands;
  for (ID3D12CommandList* list : std::span(lists, count)) {
    // A list without closed commands is reported and left out, while the others are still
    // submitted in their order.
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

void CommandQueue::UpdateTileMappings(ID3D12Resource* resource, u32 region_count,
                                      const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                                      const D3D12_TILE_REGION_SIZE* region_sizes,
                                      ID3D12Heap* heap_interface, u32 range_count,
                                      const D3D12_TILE_RANGE_FLAGS* range_flags,
                                      const u32* heap_range_starts, const u32* range_tile_counts,
                                      D3D12_TILE_MAPPING_FLAGS flags) {
  constexpr u64 kTile = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;
  const Buffer* buffer = static_cast<Resource*>(resource)->buffer();
  // A reserved buffer without a sparse handle has no tiles to bind, so the call does nothing.
  if (!buffer || !buffer->sparse_handle()) return;
  auto* heap = static_cast<Heap*>(heap_interface);
  const u64 size = region_sizes->NumTiles * kTile, buffer_offset = region_starts->X * kTile;
  // One region must take one entire heap from its first tile. With tiles of 64 KiB, X = 2 and
  // NumTiles = 16 give offset 131072 and size 1048576, so the heap must be exactly 1 MiB.
  if (region_count != 1 || range_count != 1 || *range_tile_counts != region_sizes->NumTiles ||
      !heap || !heap->is_resident() || *heap_range_starts != 0 || size != heap->size() ||
      buffer_offset + size > buffer->size()) {
    Unsupported("this mapping of tiles");
    return;
  }
  heap->Bind(*buffer, buffer_offset);
}

}  // namespace qel::d3d12_vulkan
