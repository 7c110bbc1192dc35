/*
 * Decodes the guest's resolve, which copies a rectangle from EDRAM to a texture in memory and may
 * clear the source, and chooses the compute shader for the copy. GetResolveInfo reads the
 * rectangle, fits it to the surface and fills a ResolveInfo in steps that build on each other:
 * sample selection and destination format first, then the place in memory and in EDRAM.
 * ResolveInfo::GetCopyShader turns the filled structure into shader constants and group counts.
 * Rectangles are widened to kAlignment, so that positions and sizes can be stored in units of 8
 * pixels.
 */
#include "graphics/util/draw_resolve.h"

#include <qel/bits.h>
#include <qel/graphics/float_formats.h>
#include <qel/graphics/texture/format_info.h>
#include <qel/graphics/texture/util.h>
#include <qel/logging.h>
#include <qel/ui/fixed_point.h>

#include <algorithm>
#include <optional>

#include "graphics/util/draw.h"
#include "graphics/util/guest_memory.h"

// Counts only with a draw resolution scale above 1, with half_pixel_offset on and with integer
// pixel centers in the guest's state; PlaceInEdram checks all of these together.
QEL_DEFINE_FLAG(bool, resolve_resolution_scale_fill_half_pixel_offset, true, "GPU",
                "Fill half pixel offset during resolution scale resolve");

namespace qel::graphics::draw_util {

using xenos::ColorRenderTargetFormat;
using xenos::CopySampleSelect;
using xenos::kEdramTileHeightSamples;
using xenos::kEdramTileWidthSamples;
using xenos::MsaaSamples;
using xenos::TextureFormat;

namespace {

// Must be a power of two, because the code below rounds with masks made from it.
constexpr u32 kAlignment = xenos::kResolveAlignmentPixels;

// In pixels, exclusive on the right and at the bottom.
struct Rectangle {
  u32 x0, y0, x1, y1;
};

// The guest's driver draws a resolve as one rectangle primitive from vertex fetch constant 0.
std::optional<Rectangle> ReadRectangle(const RegisterFile& regs, const memory::Memory& memory) {
  // Three vertices with X and Y each. The fourth corner is implied, and three corners of an
  // upright rectangle already contain both extremes of each axis.
  constexpr u32 kCoordinates = 6;
  const xenos::pl_gpu_vertex_fetch_t fetch = regs.GetVertexFetch(0);
  if (fetch.type != xenos::FetchConstantType::kVertex || fetch.size != kCoordinates) {
    QEL_LOG_ERROR(log::gpu, "Unsupported resolve vertex buffer format");
    return std::nullopt;
  }
  // The fetch constant counts its address in dwords, so it is multiplied up to bytes.
  const float* const vertices = TranslatePhysicalRange<float>(memory, fetch.address * sizeof(u32),
                                                              kCoordinates, "A resolve rectangle");
  if (!vertices) return std::nullopt;

  Scissor scissor;
  // Clamping to the surface pitch is turned off here because FitToSurface does it, with an error
  // message.
  GetScissor(regs, scissor, false);
  const auto window = GetVertexWindowOffset(regs);
  const float half_pixel = HasIntegerPixelCenters(regs) ? 0.5f : 0;
  // The pixels that the rasterizer would cover along one axis, widened to the resolve's alignment.
  const auto covered = [&](u32 axis, i32 window_offset) {
    const auto pixel = [&](u32 vertex) {
      const float position = xenos::GpuSwap(vertices[2 * vertex + axis], fetch.endian) + half_pixel;
      // An edge includes a pixel once it passes the pixel's center. With integer pixel centers, a
      // vertex at 8 becomes 8.5, or 2176 in fixed point, and adding 127 before the shift still
      // gives edge 8.
      const i32 edge = ((ui::FloatToD3D11Fixed16p8(position) + 127) >> 8) + window_offset;
      // Clamped while still signed, so that an edge left of or above the surface ends at the
      // scissor instead of wrapping to a huge unsigned value.
      return u32(
          std::clamp<i32>(edge, scissor.offset[axis], scissor.offset[axis] + scissor.extent[axis]));
    };
    const auto [low, high] = std::minmax({pixel(0), pixel(1), pixel(2)});
    // Rounds outward, after the scissor: pixels 3 to 13 become 0 to 16, so the result may reach
    // slightly beyond the scissor.
    return std::pair(low & ~(kAlignment - 1), round_up(high, kAlignment));
  };
  const auto [x0, x1] = covered(0, window.x);
  const auto [y0, y1] = covered(1, window.y);
  return Rectangle{x0, y0, x1, y1};
}

// Trims the rectangle to what the surface and the resolve hardware allow. Oversized rectangles are
// logged and cut, while an unsupported sample count or an empty result makes the whole resolve
// fail.
bool FitToSurface(reg::RB_SURFACE_INFO surface, Rectangle& rect) {
  if (surface.msaa_samples > MsaaSamples::k4X) {
    QEL_LOG_ERROR(log::gpu,
                  "{}x MSAA requested by the guest in a resolve, Xenos only supports up to 4x",
                  1u << u32(surface.msaa_samples));
    return false;
  }
  // The pitch is rounded down, 1285 to 1280 for example, so that the cut edge stays aligned.
  if (const u32 pitch = surface.surface_pitch & ~(kAlignment - 1); rect.x1 > pitch) {
    QEL_LOG_ERROR(log::gpu, "Resolve region {} <= x < {} is outside the surface pitch {}", rect.x0,
                  rect.x1, pitch);
    // A rectangle entirely to the right of the pitch gets equal edges here and is rejected below
    // as empty, without its width underflowing.
    rect.x0 = std::min(rect.x0, pitch);
    rect.x1 = pitch;
  }
  if (rect.y1 - rect.y0 > xenos::kMaxResolveSize) {
    QEL_LOG_ERROR(log::gpu, "Resolve region {} <= y < {} is taller than {}", rect.y0, rect.y1,
                  xenos::kMaxResolveSize);
    rect.y1 = rect.y0 + xenos::kMaxResolveSize;
  }
  if (rect.x1 > rect.x0 && rect.y1 > rect.y0) return true;
  QEL_LOG_ERROR(log::gpu, "Resolve region is empty");
  return false;
}

// Replaces a selection that the sample count or depth doesn't permit, and logs it. Needs
// rb_copy_control to be set in the info.
CopySampleSelect GetSampleSelect(const ResolveInfo& info, MsaaSamples samples) {
  const CopySampleSelect requested = info.rb_copy_control.copy_sample_select;
  const CopySampleSelect used = SanitizeCopySampleSelect(requested, samples, info.IsCopyingDepth());
  if (used != requested) {
    QEL_LOG_WARN(
        log::gpu, "Incorrect resolve sample selected for {}-sample {}: {}, treating like {}",
        1u << u32(samples), info.IsCopyingDepth() ? "depth" : "color", u32(requested), u32(used));
  }
  return used;
}

// For depth, the destination format follows the depth buffer's format, whatever the register asks
// for. Exponent bias and channel swap are zeroed because they concern only color.
reg::RB_COPY_DEST_INFO GetDestinationInfo(const RegisterFile& regs, bool is_depth) {
  using enum TextureFormat;
  auto dest = regs.Get<reg::RB_COPY_DEST_INFO>();
  if (is_depth) {
    const bool is_float =
        regs.Get<reg::RB_DEPTH_INFO>().depth_format == xenos::DepthRenderTargetFormat::kD24FS8;
    dest.format = is_float ? k_24_8_FLOAT : k_24_8;
    dest.exp_bias = 0;
    dest.red_blue_swap = 0;
  } else if (dest.format == k_8_A || dest.format == k_8_B || dest.format == k_8_8_8_8_A) {
    QEL_LOG_WARN(log::gpu,
                 "Resolving to format {}, which is untested - treating like {}. Report the game to "
                 "Pellandra developers!",
                 FormatInfo::Get(dest.format)->name,
                 FormatInfo::Get(dest.format == k_8_8_8_8_A ? k_8_8_8_8 : k_8)->name);
  }
  return dest;
}

// Tiled addresses repeat in groups of tiles. The base moves to the group that holds the rectangle's
// origin, so that the shader's coordinates stay small.
void PlaceInDestination(const RegisterFile& regs, const Rectangle& rect, ResolveInfo& info) {
  constexpr u32 kTileSize = xenos::kTextureTileWidthHeight;
  const auto size = regs.Get<reg::RB_COPY_DEST_PITCH>();
  const reg::RB_COPY_DEST_INFO dest = info.copy_dest_info;
  const u32 base = regs[reg::kRB_COPY_DEST_BASE];
  ResolveCopyDestCoordinateInfo& coordinates = info.copy_dest_coordinate_info;
  // Partial tiles count as whole ones: a pitch of 1000 pixels becomes 32 tiles.
  coordinates.pitch_aligned_div_32 = divide_round_up(u32{size.pitch}, kTileSize);
  coordinates.height_aligned_div_32 = divide_round_up(u32{size.height}, kTileSize);
  info.copy_dest_base = info.copy_dest_extent_start = base;

  const FormatInfo& format = *FormatInfo::Get(dest.format);
  // Such a destination leaves with its base unadjusted and without coordinate offsets or an extent
  // length computed here. GetResolveInfo carries on regardless.
  if (!info.IsCopyingDepth() && format.type != FormatType::kPlain) {
    QEL_LOG_ERROR(log::gpu, "Tried to resolve to format {}, which is not a ColorFormat",
                  format.name);
    return;
  }
  // Pixel sizes in bytes are powers of two, so the trailing zero count is their logarithm: 32 bits
  // are 4 bytes and give 2.
  const u32 bytes_log2 = tzcnt(format.bits_per_pixel / 8);
  // A 2D group is 128 pixels wide and high at 1 byte per pixel, 64 at 2 bytes and 32 from 4 bytes
  // on. In 3D the width reaches its smallest value one step earlier and the height is one tile.
  const u32 group_width = 128 >> std::min(bytes_log2 + dest.is_array, 2u);
  const u32 group_height = dest.is_array ? kTileSize : 128 >> std::min(bytes_log2, 2u);
  // The part of the origin that the moved base doesn't cover. With 32-pixel groups, x0 = 200 puts
  // the base at x = 192 and leaves 8 pixels, stored as 1.
  coordinates.offset_x_div_8 = rect.x0 % group_width / kAlignment;
  coordinates.offset_y_div_8 = rect.y0 % group_height / kAlignment;

  // Rounds the origin down to the given units, which must be powers of two, and returns its tiled
  // byte offset from the guest's base.
  const auto offset_of = [&](u32 unit_x, u32 unit_y, u32 z) -> u32 {
    const i32 x = rect.x0 & ~(unit_x - 1);
    const i32 y = rect.y0 & ~(unit_y - 1);
    return dest.is_array
               ? texture_util::GetTiledOffset3D(x, y, z, size.pitch, size.height, bytes_log2)
               : texture_util::GetTiledOffset2D(x, y, size.pitch, bytes_log2);
  };
  const u32 start = offset_of(kTileSize, kTileSize, dest.slice % xenos::kTextureTileDepth);
  const u32 end =
      dest.is_array
          ? texture_util::GetTiledAddressUpperBound3D(rect.x1, rect.y1, dest.slice + 1, size.pitch,
                                                      size.height, bytes_log2)
          : texture_util::GetTiledAddressUpperBound2D(rect.x1, rect.y1, size.pitch, bytes_log2);
  // Slice 0 is used because the slice stays in copy_dest_info, from where GetCopyDestAddress adds
  // it.
  info.copy_dest_base += offset_of(group_width, group_height, 0);
  info.copy_dest_extent_start += start;
  info.copy_dest_extent_length = end - start;
}

// Splits the rectangle's origin into a whole number of EDRAM tiles, which goes into the base, and
// a remainder within the tile, which goes into the coordinates. Needs the resolution scale in
// coordinate_info to be set already.
void PlaceInEdram(const RegisterFile& regs, const Rectangle& rect, ResolveInfo& info) {
  const auto surface = regs.Get<reg::RB_SURFACE_INFO>();
  const u32 columns_log2 = xenos::SampleColumnsLog2(surface.msaa_samples);
  const u32 rows_log2 = xenos::SampleRowsLog2(surface.msaa_samples);
  const u32 sample_x = rect.x0 << columns_log2;
  const u32 sample_y = rect.y0 << rows_log2;
  ResolveCoordinateInfo& coordinates = info.coordinate_info;
  coordinates.edram_offset_x_div_8 =
      sample_x % kEdramTileWidthSamples / (kAlignment << columns_log2);
  coordinates.edram_offset_y_div_8 = sample_y % kEdramTileHeightSamples / (kAlignment << rows_log2);

  // The pitch and the origin are computed as for 32 bits per pixel. The lambda below doubles both
  // for 64-bit formats, whose rows take twice as many tiles.
  const u32 pitch = xenos::GetSurfacePitchTiles(surface.surface_pitch, surface.msaa_samples, false);
  const u32 origin_tile =
      sample_y / kEdramTileHeightSamples * pitch + sample_x / kEdramTileWidthSamples;
  const bool is_scaled =
      coordinates.draw_resolution_scale_x > 1 || coordinates.draw_resolution_scale_y > 1;
  const auto describe = [&](u32 surface_base, u32 format, bool is_64bpp) {
    ResolveEdramInfo edram{};
    edram.pitch_tiles = pitch << is_64bpp;
    edram.msaa_samples = surface.msaa_samples;
    // EDRAM addresses wrap around, so a surface that runs past the last tile continues at the
    // first.
    edram.base_tiles = (surface_base + (origin_tile << is_64bpp)) % xenos::kEdramTileCount;
    edram.format = format;
    edram.format_is_64bpp = is_64bpp;
    edram.fill_half_pixel_offset =
        is_scaled && FLAGS_resolve_resolution_scale_fill_half_pixel_offset_storage_() &&
        FLAGS_half_pixel_offset_storage_() && HasIntegerPixelCenters(regs);
    return edram;
  };

  // Depth is also needed when color is copied but depth is cleared along with it.
  if (info.IsCopyingDepth() || info.IsClearingDepth()) {
    const auto depth = regs.Get<reg::RB_DEPTH_INFO>();
    info.depth_surface_base = depth.depth_base;
    info.depth_edram_info = describe(depth.depth_base, u32(depth.depth_format), false);
    info.depth_edram_info.is_depth = 1;
  }
  // With depth as the source, copy_src_select names no color target, so the color fields keep
  // their initial values.
  if (!info.IsCopyingDepth()) {
    const auto color = regs.GetColorInfo(info.rb_copy_control.copy_src_select);
    info.color_surface_base = color.color_base;
    info.color_edram_info = describe(color.color_base, u32(color.color_format),
                                     xenos::IsColorRenderTargetFormat64bpp(color.color_format));
  }
}

const char* GetSourceFormatName(const ResolveInfo& info) {
  const u32 format = info.source_edram_info().format;
  return info.IsCopyingDepth()
             ? xenos::GetDepthRenderTargetFormatName(xenos::DepthRenderTargetFormat{format})
             : xenos::GetColorRenderTargetFormatName(ColorRenderTargetFormat{format});
}

// Whether a copy between the two needs no conversion.
bool HasSameBits(ColorRenderTargetFormat source, TextureFormat dest) {
  using Source = ColorRenderTargetFormat;
  using enum TextureFormat;
  switch (source) {
    case Source::k_8_8_8_8:
    case Source::k_8_8_8_8_GAMMA:
      return dest == k_8_8_8_8 || dest == k_8_8_8_8_A || dest == k_8_8_8_8_AS_16_16_16_16;
    case Source::k_2_10_10_10:
    case Source::k_2_10_10_10_AS_10_10_10_10:
      return dest == k_2_10_10_10 || dest == k_2_10_10_10_AS_16_16_16_16;
    case Source::k_16_16_FLOAT:
      return dest == k_16_16_FLOAT;
    case Source::k_16_16_16_16_FLOAT:
      return dest == k_16_16_16_16_FLOAT;
    case Source::k_32_FLOAT:
      return dest == k_32_FLOAT;
    case Source::k_32_32_FLOAT:
      return dest == k_32_32_FLOAT;
    // The remaining formats, such as k_16_16 and k_16_16_16_16, encode their values differently in
    // EDRAM and in textures, and go through the converting shaders.
    default:
      return false;
  }
}

// Prefers the fast shaders, which move bits unchanged, and falls back to a converting one chosen
// by the destination's pixel size.
ResolveCopyShaderIndex ChooseCopyShader(const ResolveInfo& info) {
  using enum ResolveCopyShaderIndex;
  const ResolveEdramInfo source = info.source_edram_info();
  const reg::RB_COPY_DEST_INFO dest = info.copy_dest_info;
  // Depth always qualifies: its bias was zeroed and its sample selection was reduced to a single
  // sample. Color must have no bias, no averaging of samples and an equal layout.
  if (info.IsCopyingDepth() ||
      (dest.exp_bias == 0 &&
       info.copy_dest_coordinate_info.copy_sample_select <= CopySampleSelect::k3 &&
       HasSameBits(ColorRenderTargetFormat{source.format}, dest.format))) {
    const bool is_4x = source.msaa_samples == MsaaSamples::k4X;
    if (source.format_is_64bpp) return is_4x ? kFast64bpp4xMSAA : kFast64bpp1x2xMSAA;
    return is_4x ? kFast32bpp4xMSAA : kFast32bpp1x2xMSAA;
  }
  switch (FormatInfo::Get(dest.format)->bits_per_pixel) {
    case 8:
      return kFull8bpp;
    case 16:
      return kFull16bpp;
    case 32:
      return kFull32bpp;
    case 64:
      return kFull64bpp;
    case 128:
      return kFull128bpp;
    default:
      return kUnknown;
  }
}

}  // namespace

// Returns false for a command, rectangle or sample count that it can't handle. The info has been
// overwritten by then and must not be used.
bool GetResolveInfo(const RegisterFile& regs, const memory::Memory& memory,
                    u32 draw_resolution_scale_x, u32 draw_resolution_scale_y,
                    bool fixed_rg16_truncated, bool fixed_rgba16_truncated, ResolveInfo& info) {
  info = {.rb_copy_control = regs.Get<reg::RB_COPY_CONTROL>(),
          .rb_depth_clear = regs[reg::kRB_DEPTH_CLEAR],
          .rb_color_clear = regs[reg::kRB_COLOR_CLEAR],
          .rb_color_clear_lo = regs[reg::kRB_COLOR_CLEAR_LO]};
  if (info.rb_copy_control.copy_command > xenos::CopyCommand::kConvert) {
    QEL_LOG_ERROR(log::gpu,
                  "Unsupported resolve copy command {}. Report the game to Pellandra developers",
                  u32(info.rb_copy_control.copy_command));
    return false;
  }
  const auto surface = regs.Get<reg::RB_SURFACE_INFO>();
  std::optional<Rectangle> rect = ReadRectangle(regs, memory);
  // Runs before sizes are computed, since the subtractions below rely on the right and bottom
  // edges being greater than the left and top ones.
  if (!rect || !FitToSurface(surface, *rect)) return false;

  info.height_div_8 = (rect->y1 - rect->y0) / kAlignment;
  info.coordinate_info.width_div_8 = (rect->x1 - rect->x0) / kAlignment;
  info.coordinate_info.draw_resolution_scale_x = draw_resolution_scale_x;
  info.coordinate_info.draw_resolution_scale_y = draw_resolution_scale_y;
  // The order matters from here on. Sample selection and destination info need the copy control,
  // PlaceInDestination reads the destination info, and PlaceInEdram reads the scale.
  info.copy_dest_coordinate_info.copy_sample_select = GetSampleSelect(info, surface.msaa_samples);
  info.copy_dest_info = GetDestinationInfo(regs, info.IsCopyingDepth());
  PlaceInDestination(regs, *rect, info);
  PlaceInEdram(regs, *rect, info);

  // A truncated host format stores 1 as the bits that encode 32.
  const ColorRenderTargetFormat color_format{info.color_edram_info.format};
  if ((fixed_rg16_truncated && color_format == ColorRenderTargetFormat::k_16_16) ||
      (fixed_rgba16_truncated && color_format == ColorRenderTargetFormat::k_16_16_16_16)) {
    // Subtracting 5 from the exponent divides by 32, which turns the decoded 32 back into 1. The
    // bias stops at -32, so -30 becomes -32 and not -35.
    info.copy_dest_info.exp_bias = std::max<i32>(info.copy_dest_info.exp_bias - 5, -32);
  }

  QEL_LOG_TRACE(log::gpu,
                "Resolve: {},{} <= x,y < {},{}, {} -> {} at 0x{:08X} (potentially modified memory "
                "range 0x{:08X} to 0x{:08X})",
                rect->x0, rect->y0, rect->x1, rect->y1, GetSourceFormatName(info),
                FormatInfo::Get(info.copy_dest_info.format)->name, regs[reg::kRB_COPY_DEST_BASE],
                info.copy_dest_extent_start,
                info.copy_dest_extent_start + info.copy_dest_extent_length);
  return true;
}

// The constants are filled in even if no shader fits. The group counts are 0 in that case, so a
// dispatch with them does nothing.
ResolveCopyShaderIndex ResolveInfo::GetCopyShader(u32 draw_resolution_scale_x,
                                                  u32 draw_resolution_scale_y,
                                                  ResolveCopyShaderConstants& constants,
                                                  u32& group_count_x, u32& group_count_y) const {
  constants = {source_edram_info(), coordinate_info, copy_dest_info, copy_dest_coordinate_info,
               copy_dest_base};
  const ResolveCopyShaderIndex index = ChooseCopyShader(*this);
  if (index == ResolveCopyShaderIndex::kUnknown) {
    QEL_LOG_ERROR(log::gpu, "No resolve copy compute shader for the provided configuration");
    group_count_x = group_count_y = 0;
    return index;
  }
  const ResolveCopyShaderInfo& shader = kResolveCopyShaders[size_t(index)];
  // Guest pixels are scaled to host pixels before rounding up to whole groups: 10 units at scale 2
  // are 160 pixels, or 20 groups of 8.
  group_count_x =
      divide_round_up(coordinate_info.width_div_8 * kAlignment * draw_resolution_scale_x,
                      1u << shader.group_size_x_log2);
  group_count_y = divide_round_up(height_div_8 * kAlignment * draw_resolution_scale_y,
                                  1u << shader.group_size_y_log2);
  return index;
}

// Takes guest pixels relative to the rectangle's origin. The stored offsets lead back to the start
// of the tile group, which is where copy_dest_base points.
u32 ResolveInfo::GetCopyDestAddress(u32 x, u32 y) const {
  const ResolveCopyDestCoordinateInfo dest = copy_dest_coordinate_info;
  x += dest.offset_x_div_8 * kAlignment;
  y += dest.offset_y_div_8 * kAlignment;
  const u32 pitch = dest.pitch_aligned_div_32 * xenos::kTextureTileWidthHeight;
  const u32 height = dest.height_aligned_div_32 * xenos::kTextureTileWidthHeight;
  const u32 bytes_log2 = tzcnt(FormatInfo::Get(copy_dest_info.format)->bits_per_pixel / 8);
  return copy_dest_base + (copy_dest_info.is_array
                               ? texture_util::GetTiledOffset3D(x, y, copy_dest_info.slice, pitch,
                                                                height, bytes_log2)
                               : texture_util::GetTiledOffset2D(x, y, pitch, bytes_log2));
}

// Relies on the order of the enumeration: single samples, then the pairs, then all four. Depth
// never gets an average, as a mean of depths belongs to no surface.
CopySampleSelect SanitizeCopySampleSelect(CopySampleSelect select, MsaaSamples msaa_samples,
                                          bool is_depth) {
  using enum CopySampleSelect;
  if (msaa_samples == MsaaSamples::k1X) return k0;
  if (msaa_samples == MsaaSamples::k2X) {
    if (select >= k01) return is_depth ? k0 : k01;
    // With two samples only the low bit of the sample number counts, so 2 is read as 0 and 3 as 1.
    return select == k0 || select == k2 ? k0 : k1;
  }
  // Values beyond the last valid selection are treated as all four samples.
  select = std::min(select, k0123);
  if (!is_depth || select <= k3) return select;
  // A depth average is replaced by the first sample of its group: 2 for the pair 2 and 3,
  // otherwise 0.
  return select == k23 ? k2 : k0;
}

// Finds the tiles that the rectangle touches: the first one, how many in each row and how many
// rows. Successive rows are pitch_tiles apart.
void GetResolveEdramTileSpan(ResolveEdramInfo edram_info, ResolveCoordinateInfo coordinate_info,
                             u32 height_div_8, u32& base_tile, u32& row_length_tiles, u32& rows) {
  // The 32-bit sample columns and the sample rows that 8 pixels take.
  const u32 unit_x = kAlignment << xenos::SampleColumnsLog2(edram_info.msaa_samples)
                                << edram_info.format_is_64bpp;
  const u32 unit_y = kAlignment << xenos::SampleRowsLog2(edram_info.msaa_samples);
  const u32 x = coordinate_info.edram_offset_x_div_8;
  const u32 y = coordinate_info.edram_offset_y_div_8;
  // Can be above 0 for 64-bit formats, because the offset was split off with 32-bit tiles. With
  // tiles 80 samples wide and no multisampling, x = 9 gives 144, which lies in column 1.
  const u32 first_column = x * unit_x / kEdramTileWidthSamples;
  const u32 first_row = y * unit_y / kEdramTileHeightSamples;
  base_tile = edram_info.base_tiles + edram_info.pitch_tiles * first_row + first_column;
  // The end is rounded up before the first column is subtracted, so partly covered tiles count at
  // both sides. For a 64-bit surface with 80-sample tiles, x = 4 and width 5 span samples 64 to
  // 144, which is 2 tiles.
  row_length_tiles =
      divide_round_up((x + coordinate_info.width_div_8) * unit_x, kEdramTileWidthSamples) -
      first_column;
  rows = divide_round_up((y + height_div_8) * unit_y, kEdramTileHeightSamples) - first_row;
}

}  // namespace qel::graphics::draw_util
