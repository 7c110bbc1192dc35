#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// The views of the whole buffer, in the order that SystemBindlessView also has.
enum class EdramView : u32 {
  kRawSRV,
  kR32UintSRV,
  kR32G32UintSRV,
  kR32G32B32A32UintSRV,
  kRawUAV,
  kR32UintUAV,
  kR32G32UintUAV,
  kR32G32B32A32UintUAV,
  kCount,
};

constexpr bool IsEdramElementSize(u32 size_log2) { return size_log2 >= 2 && size_log2 <= 4; }
constexpr EdramView EdramUintSRV(u32 element_size_log2) {
  return static_cast<EdramView>(static_cast<u32>(EdramView::kR32UintSRV) + element_size_log2 - 2);
}
constexpr EdramView EdramUintUAV(u32 element_size_log2) {
  return static_cast<EdramView>(static_cast<u32>(EdramView::kR32UintUAV) + element_size_log2 - 2);
}

// What has written the buffer since its last barrier.
enum class EdramModification : u32 {
  kNone,
  kOrdered,    // draws, which the interlock orders among themselves
  kUnordered,  // dispatches
};

// The buffer that holds the EDRAM in the guest's layout, with tiles enlarged by the resolution
// scale. It tracks its state so that barriers are queued only when needed.
class EdramBuffer {
 public:
  explicit EdramBuffer(D3D12CommandProcessor& command_processor)
      : command_processor_(command_processor) {}

  bool Initialize(u32 scale_area);

  // In a heap that is not shader-visible.
  D3D12_CPU_DESCRIPTOR_HANDLE view(EdramView view) const;
  void CopyView(EdramView view, D3D12_CPU_DESCRIPTOR_HANDLE dest) const;

  void Transition(D3D12_RESOURCE_STATES state);
  void MarkModified(EdramModification level);
  // Queues a UAV barrier and returns true if there are writes of at least that level.
  bool CommitWrites(EdramModification level);
  // Submissions are ordered without a barrier. Returns whether the last one left writes.
  bool BeginSubmission();

 private:
  D3D12CommandProcessor& command_processor_;
  ComPtr<ID3D12Resource> buffer_;
  ComPtr<ID3D12DescriptorHeap> view_heap_;
  D3D12_RESOURCE_STATES state_ = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
  // Only ever above kNone in the unordered access state.
  EdramModification modification_ = EdramModification::kNone;
};

}  // namespace qel::graphics::d3d12
