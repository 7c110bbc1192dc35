/*
 * Backs the general upload pool with D3D12 upload buffers that stay mapped for as long as they
 * exist. The base class chooses a page and an offset for a request, calling back here when it
 * needs a new page, and this code turns the result into a CPU pointer, a resource and a GPU
 * address for the same bytes.
 */
#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <qel/ui/d3d12/d3d12_util.h>

namespace qel::ui::d3d12 {

struct D3D12UploadBufferPool::D3D12Page : Page {
  // The outputs are optional and skipped when null. With an offset of 512, the returned pointer
  // and the GPU address both lie 512 bytes past the start of the page.
  u8* Locate(u64 offset, ID3D12Resource** buffer_out, u64* offset_out,
             D3D12_GPU_VIRTUAL_ADDRESS* gpu_address_out) const {
    if (buffer_out) *buffer_out = buffer.Get();
    if (offset_out) *offset_out = offset;
    if (gpu_address_out) *gpu_address_out = gpu_address + offset;
    return static_cast<u8*>(mapping) + offset;
  }

  ComPtr<ID3D12Resource> buffer;
  void* mapping = nullptr;
  D3D12_GPU_VIRTUAL_ADDRESS gpu_address = 0;
};

// Committed buffers take up memory in 64 KB steps, so rounding up makes use of the remainder:
// 100000 bytes become 131072.
D3D12UploadBufferPool::D3D12UploadBufferPool(const D3D12Provider& provider, u64 page_size)
    : GraphicsUploadBufferPool(round_up(page_size, D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT)),
      provider_(provider) {}

u8* D3D12UploadBufferPool::Request(u64 submission, u64 size, u64 alignment,
                                   ID3D12Resource** buffer_out, u64* offset_out,
                                   D3D12_GPU_VIRTUAL_ADDRESS* gpu_address_out) {
  u64 offset;
  Page* page = GraphicsUploadBufferPool::Request(submission, size, alignment, offset);
  if (!page) return nullptr;
  // The downcast holds because the base class gets its pages from CreatePageImplementation, which
  // makes a D3D12Page.
  return static_cast<D3D12Page*>(page)->Locate(offset, buffer_out, offset_out, gpu_address_out);
}

u8* D3D12UploadBufferPool::RequestPartial(u64 submission, u64 size, u64 alignment,
                                          ID3D12Resource** buffer_out, u64* offset_out,
                                          u64* size_out,
                                          D3D12_GPU_VIRTUAL_ADDRESS* gpu_address_out) {
  u64 offset, size_obtained;
  Page* page =
      GraphicsUploadBufferPool::RequestPartial(submission, size, alignment, offset, size_obtained);
  // On failure none of the outputs has been written, so the caller must check the returned pointer
  // before using them.
  if (!page) return nullptr;
  if (size_out) *size_out = size_obtained;
  return static_cast<D3D12Page*>(page)->Locate(offset, buffer_out, offset_out, gpu_address_out);
}

std::unique_ptr<GraphicsUploadBufferPool::Page> D3D12UploadBufferPool::CreatePageImplementation() {
  auto page = std::make_unique<D3D12Page>();
  const D3D12_RESOURCE_DESC desc = util::BufferDesc(page_size());
  if (FAILED(provider_.GetDevice()->CreateCommittedResource(
          &util::kHeapPropertiesUpload, provider_.GetHeapFlagCreateNotZeroed(), &desc,
          D3D12_RESOURCE_STATE_GENERIC_READ, nullptr, IID_PPV_ARGS(&page->buffer)))) {
    QEL_LOG_ERROR(log::core, "Failed to create a D3D upload buffer with {} bytes", page_size());
    return nullptr;
  }
  // An empty range tells the driver that the CPU will not read the buffer; a null pointer would
  // mean that it may read the whole of it.
  const D3D12_RANGE nothing_read = {};
  if (FAILED(page->buffer->Map(0, &nothing_read, &page->mapping))) {
    QEL_LOG_ERROR(log::core, "Failed to map a D3D upload buffer with {} bytes", page_size());
    return nullptr;
  }
  page->gpu_address = page->buffer->GetGPUVirtualAddress();
  return page;
}

}  // namespace qel::ui::d3d12
