#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/graphics/texture/util.h>
#include <qel/types.h>

#include <array>
#include <span>

#include "graphics/d3d12/texture/texture_formats.h"
#include "graphics/d3d12/texture/texture_load_shaders.h"
#include "graphics/pipeline/texture/key.h"

namespace qel::graphics::d3d12 {

// The geometry of one upload: which guest surfaces are converted to where in the scratch buffer,
// and which part of it is copied into each level of the texture.
class TextureUploadPlan {
 public:
  // One level with all its array slices, or a packed tail, which is converted once for all its
  // levels.
  struct Surface {
    bool is_mips;  // else the data is at the base address
    u32 first_level;
    u32 last_level;
    // For the first array slice. A scaled guest offset is relative to the base or mip address.
    LoadConstants constants;
    u32 guest_slice_stride;
    u32 host_slice_stride;
    D3D12_SUBRESOURCE_FOOTPRINT footprint;
  };

  struct LevelSource {
    D3D12_BOX box;  // inside the footprint of the level's surface
    // A scaled mip can be larger on the host than its data, by less than one guest texel.
    u32 missing_columns;
    u32 missing_rows;
  };

  TextureUploadPlan(const TextureKey& key, const texture_util::TextureGuestLayout& layout,
                    const HostTextureFormat& host_format, const LoadShaderInfo& shader, u32 scale_x,
                    u32 scale_y, bool load_base, bool load_mips);

  std::span<const Surface> surfaces() const { return {surfaces_.data(), surface_count_}; }
  u64 scratch_size() const { return scratch_size_; }

  LevelSource GetLevelSource(u32 level) const;

 private:
  void AddSurface(bool is_mips, u32 first_level, u32 last_level);

  const TextureKey& key_;
  const texture_util::TextureGuestLayout& layout_;
  const LoadShaderInfo& shader_;
  const DXGI_FORMAT resource_format_;
  const u32 host_block_width_;
  const u32 host_block_height_;
  const u32 scale_x_;
  const u32 scale_y_;

  std::array<Surface, xenos::kTextureMaxMips> surfaces_;
  std::size_t surface_count_ = 0;
  u64 scratch_size_ = 0;
};

}  // namespace qel::graphics::d3d12
