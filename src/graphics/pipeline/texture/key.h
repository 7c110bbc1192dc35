#pragma once

#include <qel/graphics/texture/util.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <cstddef>
#include <cstring>
#include <optional>
#include <string_view>

namespace qel::graphics {

// What identifies a host texture: fetch constants with equal keys share one. All zero means none.
struct TextureKey {
  struct Hasher {
    std::size_t operator()(const TextureKey& key) const;
  };

  bool operator==(const TextureKey& other) const {
    return std::memcmp(this, &other, sizeof(*this)) == 0;
  }

  u32 width() const { return width_minus_1 + 1; }
  u32 height() const { return height_minus_1 + 1; }
  u32 depth_or_array_size() const { return depth_or_array_size_minus_1 + 1; }
  bool is_3d() const { return dimension == xenos::DataDimension::k3D; }
  u32 depth() const { return is_3d() ? depth_or_array_size() : 1; }
  u32 array_size() const { return is_3d() ? 1 : depth_or_array_size(); }
  u32 base_address() const { return base_page << xenos::kTexturePageSizeLog2; }
  u32 mip_address() const { return mip_page << xenos::kTexturePageSizeLog2; }
  const FormatInfo& format_info() const { return *FormatInfo::Get(format); }

  texture_util::TextureGuestLayout GetGuestLayout() const;

  // The first mip level as a texture of its own, for a texture that is too large for the host.
  std::optional<TextureKey> GetFirstMip() const;

  // Describes the key at trace level; with a layout, also the sizes of its data.
  void LogAction(std::string_view action,
                 const texture_util::TextureGuestLayout* layout = nullptr) const;

  u32 base_page : 17 = 0;  // 0 without a base level
  xenos::DataDimension dimension : 2 = {};
  u32 width_minus_1 : 13 = 0;

  u32 height_minus_1 : 13 = 0;
  u32 tiled : 1 = 0;
  u32 packed_mips : 1 = 0;
  u32 mip_page : 17 = 0;  // 0 without mips

  u32 depth_or_array_size_minus_1 : 10 = 0;
  u32 pitch : 9 = 0;  // in units of 32 texels
  u32 mip_max_level : 4 = 0;
  xenos::TextureFormat format : 6 = {};
  xenos::Endian endianness : 2 = {};
  // The signed copy of a format that the host cannot view both ways.
  u32 signed_separate : 1 = 0;

  // The data is in scaled resolve memory, and the host texture is larger by the resolution scale.
  u32 scaled_resolve : 1 = 0;
  u32 is_valid : 1 = 0;
  u32 padding : 30 = 0;
};
static_assert(sizeof(TextureKey) == 16);

// An empty key, after a log line where the guest is at fault, if there is no usable texture.
TextureKey GetTextureKey(const xenos::pl_gpu_texture_fetch_t& fetch);

const char* GetDimensionName(xenos::DataDimension dimension);

// Routes each component that the guest's swizzle asks for to the host component that holds it.
u32 ComposeHostSwizzle(u32 guest_swizzle, u32 format_swizzle);

}  // namespace qel::graphics
