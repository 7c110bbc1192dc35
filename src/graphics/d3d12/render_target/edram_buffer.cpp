/*
 * Owns the buffer that stands for EDRAM, its descriptors and the tracking that decides when a
 * barrier is due. Users call Transition() before access, MarkModified() after recording writes,
 * and CommitWrites() before work that must see or follow them. A state change, a UAV barrier or a
 * new submission each resets the recorded writes, so one write isn't waited for twice.
 */
#include "graphics/d3d12/render_target/edram_buffer.h"

#include <qel/graphics/xenos.h>
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <algorithm>

#include "graphics/d3d12/command_processor.h"

namespace qel::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool EdramBuffer::Initialize(u32 scale_area) {
  ID3D12Device* device = command_processor_.device();
  const u32 size = xenos::kEdramSizeBytes * scale_area;
  const auto desc = util::BufferDesc(size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  // The resource is created in the tracked state, so the first Transition() starts from the real
  // one.
  if (FAILED(device->CreateCommittedResource(&util::kHeapPropertiesDefault, D3D12_HEAP_FLAG_NONE,
                                             &desc, state_, nullptr, IID_PPV_ARGS(&buffer_)))) {
    QEL_LOG_ERROR(log::gpu, "D3D12RenderTargetCache: Failed to create the EDRAM buffer");
    return false;
  }
  buffer_->SetName(u"EDRAM Buffer");

  const D3D12_DESCRIPTOR_HEAP_DESC heap_desc{.Type = D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                             .NumDescriptors = static_cast<u32>(EdramView::kCount)};
  if (FAILED(device->CreateDescriptorHeap(&heap_desc, IID_PPV_ARGS(&view_heap_)))) {
    QEL_LOG_ERROR(
        log::gpu,
        "D3D12RenderTargetCache: Failed to create the descriptor heap for EDRAM buffer views");
    return false;
  }
  util::CreateBufferRawSRV(device, view(EdramView::kRawSRV), buffer_.Get(), size);
  util::CreateBufferRawUAV(device, view(EdramView::kRawUAV), buffer_.Get(), size);
  for (const auto [size_log2, format] :
       {std::pair{2u, DXGI_FORMAT_R32_UINT}, std::pair{3u, DXGI_FORMAT_R32G32_UINT},
        std::pair{4u, DXGI_FORMAT_R32G32B32A32_UINT}}) {
    // Every typed view covers the whole buffer, so the count falls as elements grow: 16-byte
    // elements need a quarter of the 4-byte count. The loop's sizes 2 to 4 are those that
    // EdramUintSRV() and EdramUintUAV() can map to a view.
    const u32 count = size >> size_log2;
    util::CreateBufferTypedSRV(device, view(EdramUintSRV(size_log2)), buffer_.Get(), format, count);
    util::CreateBufferTypedUAV(device, view(EdramUintUAV(size_log2)), buffer_.Get(), format, count);
  }
  return true;
}

// The enum value is the slot in the heap, so views are created and looked up by the same number.
D3D12_CPU_DESCRIPTOR_HANDLE EdramBuffer::view(EdramView view) const {
  return command_processor_.provider().OffsetViewDescriptor(
      view_heap_->GetCPUDescriptorHandleForHeapStart(), static_cast<u32>(view));
}

void EdramBuffer::CopyView(EdramView source, D3D12_CPU_DESCRIPTOR_HANDLE dest) const {
  command_processor_.device()->CopyDescriptorsSimple(1, dest, view(source),
                                                     D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

void EdramBuffer::Transition(D3D12_RESOURCE_STATES state) {
  // A real transition also makes earlier writes visible, so no UAV barrier is owed after it.
  // Without one, the writes stay recorded for CommitWrites().
  if (command_processor_.PushTransitionBarrier(buffer_.Get(), state_, state)) {
    modification_ = EdramModification::kNone;
  }
  state_ = state;
}

void EdramBuffer::MarkModified(EdramModification level) {
  if (state_ == D3D12_RESOURCE_STATE_UNORDERED_ACCESS) {
    // The stronger level wins: a draw after a dispatch leaves kUnordered, or the dispatch's writes
    // would be missed.
    modification_ = std::max(modification_, level);
  }
}

bool EdramBuffer::CommitWrites(EdramModification level) {
  // With only kOrdered writes, asking for kUnordered queues nothing and keeps them recorded;
  // asking for kOrdered catches both kinds.
  if (modification_ < level) return false;
  command_processor_.PushUAVBarrier(buffer_.Get());
  modification_ = EdramModification::kNone;
  return true;
}

bool EdramBuffer::BeginSubmission() {
  return std::exchange(modification_, EdramModification::kNone) != EdramModification::kNone;
}

}  // namespace qel::graphics::d3d12
