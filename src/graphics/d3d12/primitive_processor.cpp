/*
 * Provides the index buffers of D3D12 draws: a built-in one in GPU memory and upload memory for
 * the indices converted in each frame. The built-in data takes three steps:
 * InitializeBuiltinIndexBuffer fills an upload buffer, the next BeginSubmission records the copy,
 * and CompletedSubmissionUpdated frees the upload buffer when that copy is done. Initialize has to
 * succeed before the frame methods run, as they use the pool it creates.
 */
#include "graphics/d3d12/primitive_processor.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/command_processor.h"

namespace qel::graphics::d3d12 {

namespace util = ui::d3d12::util;

D3D12PrimitiveProcessor::D3D12PrimitiveProcessor(const RegisterFile& register_file,
                                                 memory::Memory& memory,
                                                 SharedMemory& shared_memory,
                                                 D3D12CommandProcessor& command_processor)
    : PrimitiveProcessor(register_file, memory, shared_memory),
      command_processor_(command_processor) {}

D3D12PrimitiveProcessor::~D3D12PrimitiveProcessor() = default;

bool D3D12PrimitiveProcessor::Initialize() {
  // Sixteen of the largest conversion: a fan of 65,535 32-bit indices.
  constexpr u64 kFramePageSize = 0xBFFDC0;
  // Geometry shaders draw the quads, points and rectangles.
  if (!InitializeCommon({.full_32bit_indices = true,
                         .quad_lists = true,
                         .point_sprites = true,
                         .rectangle_lists = true})) {
    return false;
  }
  // A fan of 65,535 indices has 65,533 triangles, so as a list it takes 196,599 indices or 786,396
  // bytes; sixteen of these are 0xBFFDC0 bytes.
  frame_index_buffer_pool_ = std::make_unique<ui::d3d12::D3D12UploadBufferPool>(
      command_processor_.provider(), kFramePageSize);
  return true;
}

void D3D12PrimitiveProcessor::ClearCache() { frame_index_buffer_pool_->ClearCache(); }

void D3D12PrimitiveProcessor::CompletedSubmissionUpdated() {
  // Until the copy is recorded, the submission is kNotSubmitted, the largest value, which keeps
  // the upload buffer alive.
  if (command_processor_.completed_submission() >= builtin_index_buffer_upload_submission_) {
    builtin_index_buffer_upload_.Reset();
  }
}

void D3D12PrimitiveProcessor::BeginSubmission() {
  if (!builtin_index_buffer_upload_ || builtin_index_buffer_upload_submission_ != kNotSubmitted)
    return;
  // The destination was created in the copy destination state, so a barrier is needed only after
  // the copy. CopyResource requires equal sizes, which the shared description guarantees.
  command_processor_.deferred_command_list().CopyResource(builtin_index_buffer_.Get(),
                                                          builtin_index_buffer_upload_.Get());
  command_processor_.PushTransitionBarrier(builtin_index_buffer_.Get(),
                                           D3D12_RESOURCE_STATE_COPY_DEST,
                                           D3D12_RESOURCE_STATE_INDEX_BUFFER);
  builtin_index_buffer_upload_submission_ = command_processor_.current_submission();
}

void D3D12PrimitiveProcessor::BeginFrame() {
  frame_index_buffer_pool_->Reclaim(command_processor_.completed_frame());
}

void D3D12PrimitiveProcessor::EndFrame() {
  PrimitiveProcessor::EndFrame();
  // Handles are indices into this list, so they end with the frame. The memory behind them stays
  // until BeginFrame sees that the GPU has completed the frame.
  frame_index_buffers_.clear();
}

bool D3D12PrimitiveProcessor::InitializeBuiltinIndexBuffer(
    size_t size_bytes, const std::function<void(void* mapping)>& fill) {
  const auto fail = [&](const char* action, const char* resource) {
    QEL_LOG_ERROR(log::gpu,
                  "D3D12 primitive processor: Failed to {} the built-in index buffer {} resource "
                  "with {} bytes",
                  action, resource, size_bytes);
    return false;
  };
  const auto create = [&](const D3D12_HEAP_PROPERTIES& heap, D3D12_RESOURCE_STATES state) {
    const D3D12_RESOURCE_DESC desc = util::BufferDesc(size_bytes);
    ComPtr<ID3D12Resource> buffer;
    command_processor_.device()->CreateCommittedResource(
        &heap, command_processor_.provider().GetHeapFlagCreateNotZeroed(), &desc, state, nullptr,
        IID_PPV_ARGS(&buffer));
    // The result of the creation call is not checked here, because a failure leaves the pointer
    // null and the caller tests that.
    return buffer;
  };

  const auto buffer = create(util::kHeapPropertiesDefault, D3D12_RESOURCE_STATE_COPY_DEST);
  if (!buffer) return fail("create", "GPU");
  const auto upload = create(util::kHeapPropertiesUpload, D3D12_RESOURCE_STATE_GENERIC_READ);
  if (!upload) return fail("create", "upload");
  // An empty read range tells D3D12 that the CPU will not read the mapping.
  const D3D12_RANGE nothing_read = {};
  void* mapping;
  if (FAILED(upload->Map(0, &nothing_read, &mapping))) return fail("map", "upload");
  fill(mapping);
  upload->Unmap(0, nullptr);

  // The members are set only after everything has succeeded, so a failure leaves them as they
  // were.
  builtin_index_buffer_ = buffer;
  builtin_index_buffer_gpu_address_ = buffer->GetGPUVirtualAddress();
  builtin_index_buffer_upload_ = upload;
  builtin_index_buffer_upload_submission_ = kNotSubmitted;
  return true;
}

void* D3D12PrimitiveProcessor::RequestHostConvertedIndexBufferForCurrentFrame(
    xenos::IndexFormat format, u32 index_count, bool coalign_for_simd,
    u32 coalignment_source_address, u64& handle_out) {
  const u32 index_size = xenos::IndexSize(format);
  D3D12_GPU_VIRTUAL_ADDRESS gpu_address;
  u8* const mapping = frame_index_buffer_pool_->Request(
      command_processor_.current_frame(),
      index_count * index_size + (coalign_for_simd ? kSimdAlignment : 0), index_size, nullptr,
      nullptr, &gpu_address);
  if (!mapping) return nullptr;
  // The padding gives the result the same offset within a SIMD block as the source. If the
  // alignment is 16, a source ending in 0x4 and a mapping ending in 0xC give (4 - 12) mod 16 = 8,
  // and 0xC + 8 ends in 0x4 again. The padding is always below the alignment, so the extra bytes
  // requested above cover it.
  const size_t padding =
      coalign_for_simd
          ? (coalignment_source_address - reinterpret_cast<uintptr_t>(mapping)) % kSimdAlignment
          : 0;
  handle_out = frame_index_buffers_.size();
  frame_index_buffers_.push_back(gpu_address + padding);
  return mapping + padding;
}

}  // namespace qel::graphics::d3d12
