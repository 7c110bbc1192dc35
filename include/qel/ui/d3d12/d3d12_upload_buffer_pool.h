#pragma once

#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/graphics_upload_buffer_pool.h>

namespace qel::ui::d3d12 {

class D3D12UploadBufferPool final : public GraphicsUploadBufferPool {
 public:
  // The page size is rounded up to 64 KiB.
  explicit D3D12UploadBufferPool(const D3D12Provider& provider, u64 page_size = kDefaultPageSize);

  // Both return the mapped address of the reserved bytes, or null. Any output may be null;
  // `buffer_out` gets no reference of its own.
  u8* Request(u64 submission, u64 size, u64 alignment, ID3D12Resource** buffer_out, u64* offset_out,
              D3D12_GPU_VIRTUAL_ADDRESS* gpu_address_out);
  // `size_out` is a multiple of the alignment, so it can be less or slightly more than `size`.
  u8* RequestPartial(u64 submission, u64 size, u64 alignment, ID3D12Resource** buffer_out,
                     u64* offset_out, u64* size_out, D3D12_GPU_VIRTUAL_ADDRESS* gpu_address_out);

 private:
  struct D3D12Page;

  std::unique_ptr<Page> CreatePageImplementation() override;

  const D3D12Provider& provider_;
};

}  // namespace qel::ui::d3d12
