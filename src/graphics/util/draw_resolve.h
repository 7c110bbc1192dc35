#pragma once

#include <array>

#include "graphics/register_file.h"

namespace qel::memory {
class Memory;
}

// A resolve copies a rectangle of EDRAM into a tiled texture in guest memory and may clear it
// afterwards. The packed words here go to the resolve shaders unchanged.
namespace qel::graphics::draw_util {

union ResolveEdramInfo {
  u32 value;
  struct {
    u32 pitch_tiles : 10;
    xenos::MsaaSamples msaa_samples : 2;
    u32 is_depth : 1;
    u32 base_tiles : 11;  // the tile that contains the rectangle's origin
    u32 format : 4;       // a ColorRenderTargetFormat or DepthRenderTargetFormat
    u32 format_is_64bpp : 1;
    // With resolution scaling, the half-pixel offset leaves the first host row and column
    // uncovered.
    u32 fill_half_pixel_offset : 1;
  };
};

union ResolveCoordinateInfo {
  u32 value;
  struct {
    u32 edram_offset_x_div_8 : 4;  // of the origin inside its tile
    u32 edram_offset_y_div_8 : 1;
    u32 width_div_8 : 11;
    u32 draw_resolution_scale_x : 3;
    u32 draw_resolution_scale_y : 3;
  };
};

union ResolveCopyDestCoordinateInfo {
  u32 value;
  struct {
    u32 pitch_aligned_div_32 : 10;
    u32 height_aligned_div_32 : 10;
    u32 offset_x_div_8 : 4;  // of the origin from `copy_dest_base`
    u32 offset_y_div_8 : 4;
    xenos::CopySampleSelect copy_sample_select : 3;
  };
};

enum class ResolveCopyShaderIndex : u32 {
  kFast32bpp1x2xMSAA,
  kFast32bpp4xMSAA,
  kFast64bpp1x2xMSAA,
  kFast64bpp4xMSAA,
  kFull8bpp,
  kFull16bpp,
  kFull32bpp,
  kFull64bpp,
  kFull128bpp,
  kCount,
  kUnknown = kCount,
};

struct ResolveCopyShaderInfo {
  const char* debug_name;
  bool source_is_raw;
  // The element sizes of the two buffer views, in bytes.
  u32 source_bpe_log2;
  u32 dest_bpe_log2;
  // The pixels that a thread group copies.
  u32 group_size_x_log2;
  u32 group_size_y_log2;
};

inline constexpr std::array<ResolveCopyShaderInfo, size_t(ResolveCopyShaderIndex::kCount)>
    kResolveCopyShaders = {{
        {"Resolve Copy Fast 32bpp 1x/2xMSAA", false, 4, 4, 6, 3},
        {"Resolve Copy Fast 32bpp 4xMSAA", false, 4, 4, 6, 3},
        {"Resolve Copy Fast 64bpp 1x/2xMSAA", false, 4, 4, 5, 3},
        {"Resolve Copy Fast 64bpp 4xMSAA", false, 3, 4, 5, 3},
        {"Resolve Copy Full 8bpp", true, 2, 3, 6, 3},
        {"Resolve Copy Full 16bpp", true, 2, 3, 5, 3},
        {"Resolve Copy Full 32bpp", true, 2, 4, 5, 3},
        {"Resolve Copy Full 64bpp", true, 2, 4, 5, 3},
        {"Resolve Copy Full 128bpp", true, 2, 4, 4, 3},
    }};

// The root constants of a copy. Resolution-scaled destinations take only the first four.
struct ResolveCopyShaderConstants {
  ResolveEdramInfo edram_info;
  ResolveCoordinateInfo coordinate_info;
  reg::RB_COPY_DEST_INFO dest_info;
  ResolveCopyDestCoordinateInfo dest_coordinate_info;
  u32 dest_base;
};
static_assert(sizeof(ResolveCopyShaderConstants) == 5 * sizeof(u32));

struct ResolveInfo {
  bool IsCopyingDepth() const {
    return rb_copy_control.copy_src_select >= xenos::kMaxColorRenderTargets;
  }
  bool IsClearingDepth() const { return rb_copy_control.depth_clear_enable; }
  bool IsClearingColor() const { return !IsCopyingDepth() && rb_copy_control.color_clear_enable; }
  // Despite its name, RB_COLOR_CLEAR_LO is the second word of a 64-bpp sample.
  u64 color_clear_value() const { return u64{rb_color_clear_lo} << 32 | rb_color_clear; }
  ResolveEdramInfo source_edram_info() const {
    return IsCopyingDepth() ? depth_edram_info : color_edram_info;
  }

  // kUnknown, with an error in the log and no groups, when no shader fits.
  ResolveCopyShaderIndex GetCopyShader(u32 draw_resolution_scale_x, u32 draw_resolution_scale_y,
                                       ResolveCopyShaderConstants& constants, u32& group_count_x,
                                       u32& group_count_y) const;
  // Where a pixel of the rectangle goes in guest memory. The rectangle is aligned to 8 pixels, so
  // it holds each aligned 64 bytes of tiled memory as a whole or not at all.
  u32 GetCopyDestAddress(u32 x, u32 y) const;

  reg::RB_COPY_CONTROL rb_copy_control;
  ResolveEdramInfo depth_edram_info;  // 0 when depth is neither copied nor cleared
  ResolveEdramInfo color_edram_info;  // 0 when depth is copied
  u32 depth_surface_base;
  u32 color_surface_base;
  ResolveCoordinateInfo coordinate_info;
  u32 height_div_8;
  reg::RB_COPY_DEST_INFO copy_dest_info;  // with the format, bias and swap that apply
  ResolveCopyDestCoordinateInfo copy_dest_coordinate_info;
  u32 copy_dest_base;
  // The guest memory that the copy may modify; empty when there is nothing to copy to.
  u32 copy_dest_extent_start;
  u32 copy_dest_extent_length;
  u32 rb_depth_clear;
  u32 rb_color_clear;
  u32 rb_color_clear_lo;
};

// False, with the reason in the log, when the resolve must be skipped. The two flags say that the
// host stores that fixed-point format with a range of -1 to 1 instead of -32 to 32.
bool GetResolveInfo(const RegisterFile& regs, const memory::Memory& memory,
                    u32 draw_resolution_scale_x, u32 draw_resolution_scale_y,
                    bool fixed_rg16_truncated, bool fixed_rgba16_truncated, ResolveInfo& info);

// The nearest selection that the surface has. Depth is never averaged.
xenos::CopySampleSelect SanitizeCopySampleSelect(xenos::CopySampleSelect select,
                                                 xenos::MsaaSamples msaa_samples, bool is_depth);

// The EDRAM tiles that a resolve reads or clears.
void GetResolveEdramTileSpan(ResolveEdramInfo edram_info, ResolveCoordinateInfo coordinate_info,
                             u32 height_div_8, u32& base_tile, u32& row_length_tiles, u32& rows);

}  // namespace qel::graphics::draw_util
