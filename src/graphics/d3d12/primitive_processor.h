/*
 * Gives draws the GPU addresses of built-in and converted index buffers, and ties the memory
 * behind them to submissions and frames. The submission methods move the built-in indices to the
 * GPU once, while the frame methods recycle the upload memory. A handle means different things for
 * the two kinds, so it must go to the getter that matches its buffer.
 */
#pragma once

#include <qel/d3d12/d3d12.h>

#include <memory>
#include <vector>

#include "graphics/primitive_processor.h"

namespace qel::ui::d3d12 {
class D3D12UploadBufferPool;
}

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

// Owns the built-in index buffer and the upload memory of each frame's converted indices.
class D3D12PrimitiveProcessor final : public PrimitiveProcessor {
 public:
  D3D12PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                          SharedMemory& shared_memory, D3D12CommandProcessor& command_processor);
  ~D3D12PrimitiveProcessor() override;

  bool Initialize();
  void ClearCache();

  void CompletedSubmissionUpdated();
  void BeginSubmission();
  void BeginFrame();
  void EndFrame();

  // Both take a result's `host_index_buffer_handle`.
  D3D12_GPU_VIRTUAL_ADDRESS GetBuiltinIndexBufferGpuAddress(u64 handle) const {
    // This handle is a byte offset into the one built-in buffer.
    return builtin_index_buffer_gpu_address_ + handle;
  }
  D3D12_GPU_VIRTUAL_ADDRESS GetConvertedIndexBufferGpuAddress(u64 handle) const {
    // This handle is a position in the current frame's list, so it must be used before EndFrame
    // clears it.
    return frame_index_buffers_[handle];
  }

 private:
  // As the largest value, it compares above any completed submission.
  static constexpr u64 kNotSubmitted = ~u64{0};

  bool InitializeBuiltinIndexBuffer(size_t size_bytes,
                                    const std::function<void(void* mapping)>& fill) override;
  void* RequestHostConvertedIndexBufferForCurrentFrame(xenos::IndexFormat format, u32 index_count,
                                                       bool coalign_for_simd,
                                                       u32 coalignment_source_address,
                                                       u64& handle_out) override;

  D3D12CommandProcessor& command_processor_;

  ComPtr<ID3D12Resource> builtin_index_buffer_;
  D3D12_GPU_VIRTUAL_ADDRESS builtin_index_buffer_gpu_address_ = 0;
  // Kept until the submission that copies it has completed.
  ComPtr<ID3D12Resource> builtin_index_buffer_upload_;
  u64 builtin_index_buffer_upload_submission_ = kNotSubmitted;

  std::unique_ptr<ui::d3d12::D3D12UploadBufferPool> frame_index_buffer_pool_;
  std::vector<D3D12_GPU_VIRTUAL_ADDRESS> frame_index_buffers_;
};

}  // namespace qel::graphics::d3d12
