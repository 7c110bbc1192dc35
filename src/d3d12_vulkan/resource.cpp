/*
 * Creates buffers and textures behind the Direct3D 12 resource interface. Buffers go through
 * SetBuffer, which checks the size, creates the storage and registers it for a GPU address;
 * textures go through CreateImage, which checks the format and shape first. New textures, and
 * buffers that need zeroes, are handed to the queue, which prepares them. A failure at any step
 * returns null, and the destructor undoes a registration.
 */
#include "d3d12_vulkan/resource.h"

#include <fmt/format.h>
#include <qel/logging.h>

namespace qel::d3d12_vulkan {
namespace {

// The mirror of guest memory, which every draw uses and which soon needs most of its memory, stays
// an ordinary buffer.
constexpr u64 kMaxBackedReservedSize = 512 << 20;

}  // namespace

ComPtr<Resource> Resource::Create(Device& device, const D3D12_RESOURCE_DESC& desc,
                                  D3D12_HEAP_TYPE heap, bool zero) {
  const ComPtr<Resource> resource = MakeCom<Resource>(device, desc);
  if (desc.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER) {
    // Creation is wrapped in a function so that SetBuffer can refuse a bad size before anything is
    // allocated.
    const auto create = [&] { return Buffer::Create(device.logical(), desc.Width, heap); };
    if (!resource->SetBuffer(create)) return nullptr;
    if (zero) device.queue().Zero(resource->buffer_);
    return resource;
  }
  if (heap != D3D12_HEAP_TYPE_DEFAULT) {
    Unsupported("a texture on an upload or readback heap");
    return nullptr;
  }
  return resource->CreateImage(zero) ? resource : nullptr;
}

ComPtr<Resource> Resource::CreateReserved(Device& device, const D3D12_RESOURCE_DESC& desc) {
  // Up to and including 512 MiB, or without sparse support, the buffer gets all its memory now,
  // and its contents are not zeroed.
  if (desc.Width <= kMaxBackedReservedSize || !device.logical().physical().has_sparse_buffers())
    return Create(device, desc, D3D12_HEAP_TYPE_DEFAULT, false);
  const ComPtr<Resource> resource = MakeCom<Resource>(device, desc);
  const auto create = [&] { return Buffer::CreateSparse(device.logical(), desc.Width); };
  return resource->SetBuffer(create) ? resource : nullptr;
}

Resource::~Resource() {
  // Textures and buffers that failed to register have address 0. The entry goes before `buffer_`
  // is destroyed, since members outlive the destructor's body.
  if (address_) device().addresses().Remove(address_);
}

bool Resource::SetBuffer(auto create) {
  if (desc_.Width == 0 ||
      desc_.Width > std::min(AddressTable::kMaxBufferSize, logical().physical().max_buffer_size)) {
    Unsupported(fmt::format("a buffer of {} bytes", desc_.Width));
    return false;
  }
  buffer_ = create();
  if (!buffer_) return false;
  address_ = device().addresses().Add(*buffer_);
  if (!address_) {
    QEL_LOG_ERROR(log::gpu, "Direct3D 12 layer: too many buffers exist at once");
    return false;
  }
  return true;
}

bool Resource::CreateImage(bool zero) {
  const ImageShape shape(logical().physical(), desc_);
  // With blocks of 4, a width of 10 leaves 2 and needs the device's support for unaligned
  // textures; a block size of 1 always passes.
  const bool is_aligned =
      desc_.Width % shape.format.block_size == 0 && desc_.Height % shape.format.block_size == 0;
  if (!shape.IsSupported(logical()) || !(is_aligned || device().has_unaligned_block_textures())) {
    Unsupported(
        fmt::format("a {} x {} x {} texture of format {} with {} mips, {} samples and flags {:#x}",
                    desc_.Width, desc_.Height, desc_.DepthOrArraySize, u32(desc_.Format),
                    desc_.MipLevels, desc_.SampleDesc.Count, u32(desc_.Flags)));
    return false;
  }
  image_ = Image::Create(logical(), shape);
  if (!image_) return false;
  // Until the next submission, the image has no usable layout.
  device().queue().Initialize(image_, zero);
  return true;
}

HRESULT Resource::SetName(const char16_t* name) {
  // Create hands out a resource only with a buffer or an image, so without a buffer the image is
  // there.
  if (buffer_) {
    logical().SetObjectName(VK_OBJECT_TYPE_BUFFER, buffer_->handle(), name);
  } else {
    logical().SetObjectName(VK_OBJECT_TYPE_IMAGE, image_->handle(), name);
  }
  return S_OK;
}

HRESULT Resource::Map(u32 subresource, const D3D12_RANGE* read_range, void** data) {
  // Textures fail here too, as they have no buffer.
  if (!buffer_ || !buffer_->mapping()) return Unsupported("Map on the default heap");
  // The pointer is to the start of the whole buffer, whatever the read range says. The mapping
  // lasts as long as the buffer, so Unmap has nothing to do.
  if (data) *data = buffer_->mapping();
  return S_OK;
}

}  // namespace qel::d3d12_vulkan
