/*
 * Works out where each guest surface of a texture lands in one scratch buffer and which part of it
 * each level is copied from; it only calculates and records no GPU work. The constructor adds the
 * base surface first and then the mips, and each surface starts where the scratch size stood
 * before it. GetLevelSource afterwards locates a level inside the footprint of its surface. The
 * key, layout and shader are held by reference, so they must outlive the plan.
 */
#include "graphics/d3d12/texture/texture_upload_plan.h"

#include <qel/bits.h>

#include <algorithm>

namespace qel::graphics::d3d12 {
namespace {

// A size never falls below 1: 5 texels give 2 at level 1 and 1 at level 3, where the shift alone
// would give 0.
u32 MipSize(u32 size, u32 level) { return std::max(size >> level, 1u); }

}  // namespace

// If the host format is not block-compressed, its block is a single texel, so the same arithmetic
// covers both cases. The scale applies only to keys with scaled resolve data; for others it is 1.
TextureUploadPlan::TextureUploadPlan(const TextureKey& key,
                                     const texture_util::TextureGuestLayout& layout,
                                     const HostTextureFormat& host_format,
                                     const LoadShaderInfo& shader, u32 scale_x, u32 scale_y,
                                     bool load_base, bool load_mips)
    : key_(key),
      layout_(layout),
      shader_(shader),
      resource_format_(host_format.resource),
      host_block_width_(host_format.is_block_compressed ? key.format_info().block_width : 1),
      host_block_height_(host_format.is_block_compressed ? key.format_info().block_height : 1),
      scale_x_(key.scaled_resolve ? scale_x : 1),
      scale_y_(key.scaled_resolve ? scale_y : 1) {
  if (load_base) AddSurface(false, 0, 0);
  if (!load_mips) return;
  // With a packed level of 4 and a maximum of 6, this adds levels 1, 2 and 3 and then one surface
  // for 4 to 6.
  for (u32 level = 1; level <= layout.max_level; ++level) {
    if (level >= layout.packed_level) {
      AddSurface(true, level, layout.max_level);
      break;
    }
    AddSurface(true, level, level);
  }
}

void TextureUploadPlan::AddSurface(bool is_mips, u32 first_level, u32 last_level) {
  const FormatInfo& format = key_.format_info();
  // When the tail starts at level 0, the mip loop still begins at 1, so the minimum leads it to
  // the tail's entry at index 0.
  const u32 stored_level = std::min(first_level, layout_.packed_level);
  const auto& guest = is_mips ? layout_.mips[stored_level] : layout_.base;
  const bool is_tail = stored_level == layout_.packed_level;
  // A tail holds several levels at different offsets, so its whole stored extent is converted, not
  // the size of its first level.
  const u32 width =
      is_tail ? guest.extent_x_blocks * format.block_width : MipSize(key_.width(), first_level);
  const u32 height =
      is_tail ? guest.extent_y_blocks * format.block_height : MipSize(key_.height(), first_level);

  // Rows are padded so that the last thread of each can write all its blocks.
  const u32 host_blocks_per_thread =
      shader_.guest_blocks_per_thread * format.block_width / host_block_width_;
  const u32 host_columns = divide_round_up(width * scale_x_, host_block_width_);
  const u32 host_rows = divide_round_up(height * scale_y_, host_block_height_);
  // For example, 25 columns with 8 blocks per thread become 32, which at 8 bytes per block is a
  // pitch of 256, already a multiple of the 256 that D3D12 demands.
  const u32 host_pitch =
      round_up(round_up(host_columns, host_blocks_per_thread) * shader_.bytes_per_host_block,
               D3D12_TEXTURE_DATA_PITCH_ALIGNMENT);
  // Each array slice is a copy source of its own, so its start must meet the placement alignment.
  // A 3D texture has all its depth inside one such slice.
  const u64 host_slice_size = round_up(u64{host_pitch} * host_rows * guest.extent_z,
                                       D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);

  // Scaled data takes this many times the bytes, so guest offsets and strides grow with it: at
  // 2x2, a mip at 4096 moves to 16384.
  const u32 area = scale_x_ * scale_y_;
  u32 guest_offset = is_mips ? layout_.mip_offsets_bytes[stored_level] * area : 0;
  if (!key_.scaled_resolve) guest_offset += is_mips ? key_.mip_address() : key_.base_address();

  // The guest pitch is in blocks for tiled data but in bytes for linear data. The footprint is
  // whole host blocks expressed in texels, so 25 columns of 4 make a width of 100.
  surfaces_[surface_count_++] = {
      .is_mips = is_mips,
      .first_level = first_level,
      .last_level = last_level,
      .constants = {.is_tiled = key_.tiled,
                    .is_3d = key_.is_3d(),
                    .endian = key_.endianness,
                    .scale_x = scale_x_,
                    .scale_y = scale_y_,
                    .guest_offset = guest_offset,
                    .guest_pitch =
                        guest.row_pitch_bytes / (key_.tiled ? format.bytes_per_block() : 1),
                    .guest_z_stride_block_rows = guest.slice_block_rows,
                    .size_blocks = {guest.extent_x_blocks * scale_x_,
                                    guest.extent_y_blocks * scale_y_, guest.extent_z},
                    .host_offset = static_cast<u32>(scratch_size_),
                    .host_pitch = host_pitch,
                    .height_texels = height},
      .guest_slice_stride = guest.array_slice_stride_bytes * area,
      .host_slice_stride = static_cast<u32>(host_slice_size),
      .footprint = {resource_format_, host_columns * host_block_width_,
                    host_rows * host_block_height_, guest.extent_z, host_pitch},
  };
  // The slice size is already aligned, so the next surface starts aligned as well.
  scratch_size_ += host_slice_size * key_.array_size();
}

TextureUploadPlan::LevelSource TextureUploadPlan::GetLevelSource(u32 level) const {
  u32 x = 0, y = 0, z = 0;
  if (level >= layout_.packed_level) {
    texture_util::GetPackedMipOffset(key_.width(), key_.height(), key_.depth(), key_.format, level,
                                     x, y, z);
  }
  // The guest rounds a mip's size before the scale applies, the host after.
  const u32 host_width = MipSize(key_.width() * scale_x_, level);
  const u32 host_height = MipSize(key_.height() * scale_y_, level);
  // Width 5 at scale 3 has 2 * 3 = 6 texels of data at level 1, but the host level has 15 >> 1 =
  // 7, so one column is missing. Width 1 at scale 2 is the opposite case: 2 texels of data are cut
  // to the host's 1.
  const u32 width = std::min(MipSize(key_.width(), level) * scale_x_, host_width);
  const u32 height = std::min(MipSize(key_.height(), level) * scale_y_, host_height);
  const u32 left = x * key_.format_info().block_width * scale_x_;
  const u32 top = y * key_.format_info().block_height * scale_y_;
  // Copies of block-compressed data must cover whole blocks, so a level 2 texels wide still takes
  // a box of 4 with 4-texel blocks.
  return {.box = {left, top, z, left + round_up(width, host_block_width_),
                  top + round_up(height, host_block_height_), z + MipSize(key_.depth(), level)},
          .missing_columns = host_width - width,
          .missing_rows = host_height - height};
}

}  // namespace qel::graphics::d3d12
