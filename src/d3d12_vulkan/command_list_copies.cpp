/*
 * Records copies between buffers, between textures, and between a texture and a footprint in a
 * buffer. Each entry point checks its arguments, cuts the region down to what both sides really
 * have, and drops it if nothing is left. It then calls BeginCopy with the range it will write, and
 * only after that records the Vulkan command. The order matters, since BeginCopy may have to end a
 * rendering scope and record a barrier first. Invalid arguments make the whole list fail, while an
 * empty copy is simply skipped.
 */
#include <qel/bits.h>

#include <algorithm>

#include "d3d12_vulkan/command_list.h"

namespace qel::d3d12_vulkan {
namespace {

// The cast is unchecked and the result is dereferenced, so the pointer must be non-null and point
// to this layer's own Resource.
const Resource& ToResource(ID3D12Resource* resource) { return *static_cast<Resource*>(resource); }

// Compares the size with the space left instead of adding it to the offset, as that sum could
// wrap. In a buffer of 256 bytes, 56 bytes at offset 200 fit and 57 do not. A texture has no
// Buffer and fails here too.
bool HasRange(const Buffer* buffer, u64 offset, u64 size) {
  return buffer && offset <= buffer->size() && size <= buffer->size() - offset;
}

VkOffset3D GetOrigin(const D3D12_BOX* box) {
  return box ? VkOffset3D{i32(box->left), i32(box->top), i32(box->front)} : VkOffset3D{};
}

// An inverted range gives 0 rather than a huge wrapped number, so a bad box ends up as an empty
// copy.
u32 GetSpan(u32 begin, u32 end) { return end > begin ? end - begin : 0; }

VkExtent3D GetExtent(const D3D12_BOX* box, VkExtent3D whole) {
  if (!box) return whole;
  return {GetSpan(box->left, box->right), GetSpan(box->top, box->bottom),
          GetSpan(box->front, box->back)};
}

// Direct3D copies whole blocks even where a mip ends inside one; Vulkan wants the mip's true size.
VkExtent3D Cut(VkExtent3D extent, VkOffset3D origin, VkExtent3D whole) {
  // For a mip 10 texels wide, a block of 4 copied to x = 8 is cut to min(4, 10 - 8) = 2. An origin
  // past the edge gives 0.
  return {std::min(extent.width, GetSpan(origin.x, whole.width)),
          std::min(extent.height, GetSpan(origin.y, whole.height)),
          std::min(extent.depth, GetSpan(origin.z, whole.depth))};
}

// One zero side is enough. Vulkan does not accept such extents, so callers return before
// recording.
bool IsEmpty(VkExtent3D extent) { return !extent.width || !extent.height || !extent.depth; }

// Must pass before anyone uses image() or the index: a buffer has no image, and an index past the
// last subresource would name a mip or layer that does not exist.
bool IsSubresource(const D3D12_TEXTURE_COPY_LOCATION& location) {
  const Image* image = ToResource(location.pResource).image();
  return location.Type == D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX && image &&
         location.SubresourceIndex < image->shape().subresource_count();
}

// A copy between a placed footprint and a subresource, in either direction.
struct FootprintCopy {
  // Empty if the copy is invalid.
  static std::optional<FootprintCopy> Describe(const D3D12_TEXTURE_COPY_LOCATION& in_buffer,
                                               VkOffset3D buffer_origin,
                                               const D3D12_TEXTURE_COPY_LOCATION& in_image,
                                               VkOffset3D image_origin, const D3D12_BOX* box);

  VkBuffer buffer;
  VkImage image;
  // Stays all zero if nothing is left to copy, which callers recognise by its empty imageExtent.
  VkBufferImageCopy region;
  // One past the last byte that the copy touches in the buffer. A readback uses it as the end of
  // its written range.
  u64 buffer_end;
};

std::optional<FootprintCopy> FootprintCopy::Describe(const D3D12_TEXTURE_COPY_LOCATION& in_buffer,
                                                     VkOffset3D buffer_origin,
                                                     const D3D12_TEXTURE_COPY_LOCATION& in_image,
                                                     VkOffset3D image_origin,
                                                     const D3D12_BOX* box) {
  const Buffer* buffer = ToResource(in_buffer.pResource).buffer();
  if (!buffer || in_buffer.Type != D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT ||
      !IsSubresource(in_image))
    return {};
  const Image& image = *ToResource(in_image.pResource).image();
  const ImageShape& shape = image.shape();
  const VkImageSubresourceLayers subresource = shape.GetSubresource(in_image.SubresourceIndex);
  // An emulated D24 plane has floats where the caller expects integers.
  if (shape.format.is_emulated_d24 && subresource.aspectMask == VK_IMAGE_ASPECT_DEPTH_BIT)
    return {};

  const D3D12_SUBRESOURCE_FOOTPRINT& footprint = in_buffer.PlacedFootprint.Footprint;
  // Texels along a block's side, and bytes in a block of the chosen aspect. Depth and stencil
  // planes can differ in the latter.
  const u32 block_size = shape.format.block_size,
            block_bytes = shape.GetBlockBytes(subresource.aspectMask);
  // Rows of blocks, not of texels: a height of 10 with blocks of 4 gives 3 rows, which make up 12
  // texels in whole_footprint.
  const u32 rows = divide_round_up(footprint.Height, block_size);
  const VkExtent3D whole_footprint = {round_up(footprint.Width, block_size), rows * block_size,
                                      footprint.Depth};
  // Cut first to what the footprint holds from buffer_origin on, then to what the mip holds from
  // image_origin on. A footprint of 12 texels for a mip 10 wide thus copies 10.
  const VkExtent3D extent =
      Cut(Cut(GetExtent(box, whole_footprint), buffer_origin, whole_footprint), image_origin,
          shape.GetMipExtent(subresource.mipLevel));
  FootprintCopy copy = {buffer->handle(), image.handle()};
  // Must come before the end is computed, where extent.width - 1 would wrap. Returning a copy
  // rather than nothing tells the caller that this is no error.
  if (IsEmpty(extent)) return copy;

  // Byte offset of the block that holds a texel, counted from buffer_origin. With RowPitch 256,
  // blocks of 4 texels and 8 bytes, 3 rows and zero origins, texel (8, 4, 1) is in row 1 * 3 + 4 /
  // 4 = 4, at 4 * 256 + 8 / 4 * 8 = 1040 bytes past the footprint's offset.
  const auto offset_of = [&](u32 x, u32 y, u32 z) {
    const u64 row = u64(buffer_origin.z + z) * rows + (buffer_origin.y + y) / block_size;
    return in_buffer.PlacedFootprint.Offset + row * footprint.RowPitch +
           u64(buffer_origin.x + x) / block_size * block_bytes;
  };
  // With a height, some validation layers take the rows' padding for a part of the image, and warn
  // that it overlaps the next resource in memory.
  const bool needs_height = extent.depth > 1 && extent.height != whole_footprint.height;
  // Vulkan counts the row length in texels: a pitch of 256 with 8-byte blocks of 4 texels is 256 /
  // 8 * 4 = 128. A height of 0 means that slices follow each other at the copied height, which is
  // wrong only when several slices are copied at less than the footprint's height.
  copy.region = {.bufferOffset = offset_of(0, 0, 0),
                 .bufferRowLength = footprint.RowPitch / block_bytes * block_size,
                 .bufferImageHeight = needs_height ? whole_footprint.height : 0,
                 .imageSubresource = subresource,
                 .imageOffset = image_origin,
                 .imageExtent = extent};
  // Ends at the last block, not at the end of its row, because the last row needs no padding. For
  // 64 x 2 texels of 4 bytes with a pitch of 512, that is 512 + 63 * 4 + 4 = 768 bytes, not 1024.
  copy.buffer_end = offset_of(extent.width - 1, extent.height - 1, extent.depth - 1) + block_bytes;
  // Vulkan needs rows at least as long as the copied width. This also catches a pitch of 0, which
  // Vulkan would take to mean tightly packed rows.
  if (copy.buffer_end > buffer->size() || copy.region.bufferRowLength < extent.width) return {};
  return copy;
}

}  // namespace

// Direct3D orders copies to the same place without a barrier. Each resource has one range that
// covers all its writes, which is exact for the usual run of copies to ascending places.
bool CommandList::BeginCopy(const CopiedRange& written) {
  std::vector<CopiedRange>& ranges = state_.copied_ranges;
  const auto find = [&] {
    return std::ranges::find(ranges, written.resource, &CopiedRange::resource);
  };
  // Ranges that merely touch do not overlap. After writes to [0, 256) and [256, 512) the stored
  // range is [0, 512) without any barrier, and a write at 128 then asks for one. A write into a
  // gap between two earlier ones gets a barrier it does not need, which costs time but is correct.
  if (const auto range = find();
      range != ranges.end() && written.begin < range->end && range->begin < written.end) {
    state_.is_barrier_pending = true;
  }
  // The flag must be set before this call, which is what records the barrier.
  if (!BeginWorkOutsideScope()) return false;
  // Searched again, since the call above may have recorded a barrier, and the ranges only cover
  // writes after the last one.
  if (const auto range = find(); range != ranges.end()) {
    *range = {written.resource, std::min(range->begin, written.begin),
              std::max(range->end, written.end)};
  } else {
    ranges.push_back(written);
  }
  return true;
}

void CommandList::CopyBufferRegion(ID3D12Resource* dest, u64 dest_offset, ID3D12Resource* source,
                                   u64 source_offset, u64 size) {
  const Buffer* to = ToResource(dest).buffer();
  const Buffer* from = ToResource(source).buffer();
  if (!HasRange(to, dest_offset, size) || !HasRange(from, source_offset, size)) {
    Fail("CopyBufferRegion outside a buffer");
    return;
  }
  // The range is checked first, so an empty copy at a bad offset still fails. Vulkan does not
  // allow a size of 0.
  if (size == 0 || !BeginCopy({&ToResource(dest), dest_offset, dest_offset + size})) return;
  const VkBufferCopy region = {source_offset, dest_offset, size};
  vk_.CmdCopyBuffer(commands(), from->handle(), to->handle(), 1, &region);
}

void CommandList::CopyResource(ID3D12Resource* dest, ID3D12Resource* source) {
  const Resource& from = ToResource(source);
  // Copies the source's whole size, so a smaller destination makes the list fail.
  if (from.buffer()) return CopyBufferRegion(dest, 0, source, 0, from.buffer()->size());
  // Goes by the source's subresources. One that the destination lacks fails in CopyBetweenImages.
  for (u32 index = 0; index < from.image()->shape().subresource_count(); ++index) {
    CopyBetweenImages({.pResource = dest, .SubresourceIndex = index}, {},
                      {.pResource = source, .SubresourceIndex = index}, nullptr);
  }
}

void CommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* dest, u32 x, u32 y, u32 z,
                                    const D3D12_TEXTURE_COPY_LOCATION* source,
                                    const D3D12_BOX* source_box) {
  const VkOffset3D dest_origin = {i32(x), i32(y), i32(z)};
  // Equal types mean two subresources. Two footprints also go this way and fail there, as neither
  // names a subresource.
  if (dest->Type == source->Type) return CopyBetweenImages(*dest, dest_origin, *source, source_box);

  // The box always belongs to the source: it lies in the buffer for an upload and in the image for
  // a readback. So the two origins swap places below, while the extent comes from the same box.
  const bool is_upload = source->Type == D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT;
  const auto copy =
      is_upload
          ? FootprintCopy::Describe(*source, GetOrigin(source_box), *dest, dest_origin, source_box)
          : FootprintCopy::Describe(*dest, dest_origin, *source, GetOrigin(source_box), source_box);
  if (!copy) {
    Fail("CopyTextureRegion with this footprint or subresource");
    return;
  }
  if (IsEmpty(copy->region.imageExtent)) return;
  const Resource* written = &ToResource(dest->pResource);
  if (is_upload) {
    // An upload is tracked by subresource, so two uploads to separate parts of one mip still get a
    // barrier between them.
    if (!BeginCopy({written, dest->SubresourceIndex, dest->SubresourceIndex + 1})) return;
    vk_.CmdCopyBufferToImage(commands(), copy->buffer, copy->image, VK_IMAGE_LAYOUT_GENERAL, 1,
                             &copy->region);
  } else {
    // A readback is tracked by the bytes from its first to its last block, row padding included.
    if (!BeginCopy({written, copy->region.bufferOffset, copy->buffer_end})) return;
    vk_.CmdCopyImageToBuffer(commands(), copy->image, VK_IMAGE_LAYOUT_GENERAL, copy->buffer, 1,
                             &copy->region);
  }
}

void CommandList::CopyBetweenImages(const D3D12_TEXTURE_COPY_LOCATION& dest, VkOffset3D dest_offset,
                                    const D3D12_TEXTURE_COPY_LOCATION& source,
                                    const D3D12_BOX* box) {
  if (!IsSubresource(dest) || !IsSubresource(source)) {
    Fail("a copy between textures that names no subresource");
    return;
  }
  const Image& to = *ToResource(dest.pResource).image();
  const Image& from = *ToResource(source.pResource).image();
  VkImageCopy region = {from.shape().GetSubresource(source.SubresourceIndex), GetOrigin(box),
                        to.shape().GetSubresource(dest.SubresourceIndex), dest_offset};
  const VkExtent3D whole_source = from.shape().GetMipExtent(region.srcSubresource.mipLevel);
  // Both mips limit the extent. Copying a whole mip 64 wide to x = 48 of another 64 wide leaves
  // min(64, 64 - 48) = 16 texels.
  region.extent = Cut(Cut(GetExtent(box, whole_source), region.srcOffset, whole_source),
                      dest_offset, to.shape().GetMipExtent(region.dstSubresource.mipLevel));
  if (IsEmpty(region.extent)) return;
  if (!BeginCopy({&ToResource(dest.pResource), dest.SubresourceIndex, dest.SubresourceIndex + 1}))
    return;
  vk_.CmdCopyImage(commands(), from.handle(), VK_IMAGE_LAYOUT_GENERAL, to.handle(),
                   VK_IMAGE_LAYOUT_GENERAL, 1, &region);
}

}  // namespace qel::d3d12_vulkan
