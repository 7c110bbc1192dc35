/*
 * Turns the guest GPU's draw state, read from its registers, into values that a host graphics API
 * can take. The functions keep no state between calls, and take the results of others as
 * parameters: the normalized color mask and depth control can be passed through
 * DropTargetsAtSameBase, and the depth control then goes to GetHostViewportInfo. That function
 * splits the guest's viewport transform into a rectangle of whole pixels and an NDC scale and
 * offset for what the rectangle cannot express. Others decide whether a draw may rasterize,
 * whether it needs its pixel shader, and where it exports to memory.
 */
#include "graphics/util/draw.h"

#include <qel/graphics/float_formats.h>
#include <qel/graphics/texture/format_info.h>
#include <qel/logging.h>

#include <algorithm>
#include <cmath>

#include "graphics/pipeline/shader/shader.h"

QEL_DEFINE_FLAG(bool, half_pixel_offset, true, "GPU", "Enable half pixel offset");
QEL_DEFINE_FLAG(bool, gpu_rasterize_multipass, true, "GPU",
                "Rasterize draws whose vertex shader export mode is multipass instead of dropping "
                "them (needed for Orrun: Velkadia's Bink videos)");

namespace qel::graphics::draw_util {

using xenos::EdramMode;
using xenos::PrimitiveType;

namespace {

EdramMode GetEdramMode(const RegisterFile& regs) {
  return regs.Get<reg::RB_MODECONTROL>().edram_mode;
}

bool DrawsToEdram(const RegisterFile& regs) {
  return GetEdramMode(regs) == EdramMode::kColorDepth ||
         GetEdramMode(regs) == EdramMode::kDepthOnly;
}

// NaN becomes 0.
float ClampPositive(float value, float maximum) { return value > 0 ? std::min(value, maximum) : 0; }

// The guest's viewport transform along x, y or z, without the terms that are disabled.
struct GuestAxis {
  float scale;
  float offset;
};

std::array<GuestAxis, 3> GetGuestViewport(const RegisterFile& regs) {
  const auto vte = regs.Get<reg::PA_CL_VTE_CNTL>();
  const auto term = [&](bool enabled, reg::Index index, float neutral) {
    // A disabled term gets its neutral value, 1 for a scale and 0 for an offset, so the formulas
    // that use it need no special case.
    return enabled ? regs.Get<float>(index) : neutral;
  };
  return {{{term(vte.x_scale_enable, reg::kPA_CL_VPORT_XSCALE, 1),
            term(vte.x_offset_enable, reg::kPA_CL_VPORT_XOFFSET, 0)},
           {term(vte.y_scale_enable, reg::kPA_CL_VPORT_YSCALE, 1),
            term(vte.y_offset_enable, reg::kPA_CL_VPORT_YOFFSET, 0)},
           {term(vte.z_scale_enable, reg::kPA_CL_VPORT_ZSCALE, 1),
            term(vte.z_offset_enable, reg::kPA_CL_VPORT_ZOFFSET, 0)}}};
}

// What the hardware adds to x and y after the viewport transform.
std::array<float, 2> GetPixelShift(const RegisterFile& regs) {
  const auto window = GetVertexWindowOffset(regs);
  // With integer centers the guest's pixel 0 is centered on 0, while host APIs center it on 0.5,
  // so positions move by half a pixel.
  const bool half_pixel = FLAGS_half_pixel_offset_storage_() && HasIntegerPixelCenters(regs);
  const float shift = half_pixel ? 0.5f : 0;
  return {static_cast<float>(window.x) + shift, static_cast<float>(window.y) + shift};
}

// A host viewport along x or y, in guest pixels.
struct HostAxis {
  u32 offset;
  u32 extent;
  // Applied to the guest's position ahead of the host viewport, so that fractions, mirroring and
  // cut-off parts still come out right.
  float ndc_scale;
  float ndc_offset;
};

// Without clipping a vertex may land anywhere, so the viewport is as large as a render target can
// be.
HostAxis GetUnclippedAxis(GuestAxis guest, float shift, u32 limit) {
  const u32 extent = std::min(limit, xenos::kTexture2DCubeMaxWidthHeight);
  const auto size = static_cast<float>(extent);
  // Solved from the host's transform, pixel = (ndc + 1) * size / 2, so that a guest v lands on v *
  // scale + offset + shift. Scale 640 and offset 640 with an extent of 1280 and no shift give 1
  // and 0.
  return {0, extent, guest.scale * 2 / size, (guest.offset - size * 0.5f + shift) * 2 / size};
}

HostAxis GetClippedAxis(GuestAxis guest, float shift, u32 limit) {
  const float center = guest.offset + shift;
  // A negative scale mirrors the axis. The extent needs only its size; the sign lives on in
  // ndc_scale.
  const float radius = std::abs(guest.scale);
  // Clamped before the cast, since converting a float that is out of the integer's range is
  // undefined. The fraction that the cast drops comes back through ndc_offset.
  const auto low = static_cast<u32>(ClampPositive(center - radius, static_cast<float>(limit)));
  const auto high = static_cast<u32>(ClampPositive(center + radius, static_cast<float>(limit)));
  // No whole pixel is left inside the limit. Returning here also avoids dividing by a size of 0.
  if (high <= low) return {low, 0, 1, 0};
  const auto size = static_cast<float>(high - low);
  // Makes up for what was cut off. With scale 100, offset 0 and no shift, the guest's viewport
  // spans -100 to 100, but low is 0 and high is 100. The result is scale 2 and offset -1, so NDC 0
  // still lands on pixel 0 and NDC 1 on pixel 100.
  return {low, high - low, guest.scale * 2 / size,
          (center - (size * 0.5f + static_cast<float>(low))) * 2 / size};
}

// z_min and z_max must already hold 0 and 1, because the path for shaders that write depth leaves
// them as they are.
void SetClippedDepthRange(GuestAxis z, bool dx_clip_space, bool allow_reverse_z,
                          bool pixel_shader_writes_depth, ViewportInfo& out) {
  // A clip space of -1 to 1 is brought to the host's 0 to 1: -1 * 0.5 + 0.5 is 0, and 1 * 0.5 +
  // 0.5 is 1.
  out.ndc_scale[2] = dx_clip_space ? 1 : 0.5f;
  out.ndc_offset[2] = dx_clip_space ? 0 : 0.5f;
  // The host clamps a shader's depth to the viewport's range; the guest does not.
  if (pixel_shader_writes_depth) return;
  // The guest depth at the near end of its clip space, and the signed distance from there to the
  // far end. In a clip space of -1 to 1, scale 0.5 and offset 0.5 give near 0 and span 1.
  const float near = dx_clip_space ? z.offset : z.offset - z.scale;
  const float span = dx_clip_space ? z.scale : z.scale * 2;
  out.z_min = ClampPositive(near, 1);
  out.z_max = ClampPositive(near + span, 1);
  // If the host takes no reversed range, the reversal moves into NDC. In DirectX clip space, scale
  // -1 and offset 1 give the range 1 to 0. It becomes 0 to 1 with NDC scale -1 and offset 1, so z
  // 0.25 still ends at depth 0.75.
  if (!allow_reverse_z && out.z_min > out.z_max) {
    std::swap(out.z_min, out.z_max);
    out.ndc_scale[2] = -out.ndc_scale[2];
    out.ndc_offset[2] = 1 - out.ndc_offset[2];
  }
}

// The size of one element of an export stream, or 0 when the constant describes none.
u32 GetExportElementSize(const xenos::pl_gpu_memexport_stream_t& stream) {
  using enum xenos::TextureFormat;
  // These fields are checked before the format is looked up, so a constant that is not set up as a
  // stream yields no range.
  if (stream.const_0x1 != 0x1 || stream.const_0x4b0 != 0x4B0 || stream.const_0x96 != 0x96 ||
      stream.index_count == 0) {
    return 0;
  }
  const FormatInfo& info = *FormatInfo::Get(stream.format);
  if (info.type != FormatType::kPlain) {
    QEL_LOG_ERROR(log::gpu, "Unsupported memexport format {}", info.name);
    return 0;
  }
  // Only a warning: the size is still returned.
  if (info.format == k_8_A || info.format == k_8_B || info.format == k_8_8_8_8_A) {
    QEL_LOG_WARN(
        log::gpu,
        "Memexport done to an unresearched format {}, report the game to Pellandra developers!",
        info.name);
  }
  return info.bits_per_pixel / 8;
}

}  // namespace

bool IsTessellated(const RegisterFile& regs) {
  const auto initiator = regs.Get<reg::VGT_DRAW_INITIATOR>();
  // The output path counts only in the explicit major mode.
  return xenos::IsMajorModeExplicit(initiator.major_mode, initiator.prim_type) &&
         regs.Get<reg::VGT_OUTPUT_PATH_CNTL>().path_select == xenos::OutputPath::kTessellation;
}

bool IsPrimitivePolygonal(const RegisterFile& regs) {
  using enum PrimitiveType;
  const PrimitiveType type = regs.Get<reg::VGT_DRAW_INITIATOR>().prim_type;
  if (type == kTrianglePatch || type == kQuadPatch) return IsTessellated(regs);
  // Both tests depend on the order of the enumerators: a new one placed between the bounds would
  // count as polygonal.
  return (type >= kTriangleList && type <= kTriangleWithWFlags) ||
         (type >= kQuadList && type <= kPolygon);
}

bool IsPrimitiveLine(const RegisterFile& regs) {
  using enum PrimitiveType;
  const PrimitiveType type = regs.Get<reg::VGT_DRAW_INITIATOR>().prim_type;
  if (type == kLinePatch) return IsTessellated(regs);
  return type == kLineList || type == kLineStrip || type == kLineLoop || type == k2DLineStrip;
}

bool DoesCoverageDependOnAlpha(reg::RB_COLORCONTROL color_control) {
  // An alpha test that always passes discards nothing, so it is left out here.
  return color_control.alpha_to_mask_enable ||
         (color_control.alpha_test_enable &&
          color_control.alpha_func != xenos::CompareFunction::kAlways);
}

// True means only that nothing checked here rules rasterization out; the draw may still cover no
// pixel.
bool IsRasterizationPotentiallyDone(const RegisterFile& regs, bool primitive_polygonal) {
  const bool is_multipass =
      regs.Get<reg::SQ_PROGRAM_CNTL>().vs_export_mode == xenos::VertexShaderExportMode::kMultipass;
  if (!DrawsToEdram(regs) || (is_multipass && !FLAGS_gpu_rasterize_multipass_storage_()) ||
      regs.Get<reg::RB_SURFACE_INFO>().surface_pitch == 0) {
    return false;
  }
  const auto mode = regs.Get<reg::PA_SU_SC_MODE_CNTL>();
  // Only polygons have faces to cull, so lines and points get through even with both bits set.
  return !(primitive_polygonal && mode.cull_front && mode.cull_back);
}

reg::RB_DEPTHCONTROL GetNormalizedDepthControl(const RegisterFile& regs) {
  if (!DrawsToEdram(regs)) return {};
  auto control = regs.Get<reg::RB_DEPTHCONTROL>();
  // A test that always passes and writes no depth has no effect, so it is reported as off.
  // GetHostViewportInfo then leaves the depth range unconverted too.
  if (!control.z_write_enable && control.z_func == xenos::CompareFunction::kAlways) {
    control.z_enable = 0;
  }
  return control;
}

// Picks one offset for a host that cannot have one per face. The front face goes first; the back
// face is used only when the front is culled, not enabled or has zero for both values. Other
// primitives have an enable bit of their own but share the front registers.
void GetPreferredFacePolygonOffset(const RegisterFile& regs, bool primitive_polygonal, float& scale,
                                   float& offset) {
  const auto mode = regs.Get<reg::PA_SU_SC_MODE_CNTL>();
  scale = offset = 0;
  if (primitive_polygonal ? mode.poly_offset_front_enable && !mode.cull_front
                          : mode.poly_offset_para_enable) {
    scale = regs.Get<float>(reg::kPA_SU_POLY_OFFSET_FRONT_SCALE);
    offset = regs.Get<float>(reg::kPA_SU_POLY_OFFSET_FRONT_OFFSET);
  }
  if (primitive_polygonal && mode.poly_offset_back_enable && !mode.cull_back && scale == 0 &&
      offset == 0) {
    scale = regs.Get<float>(reg::kPA_SU_POLY_OFFSET_BACK_SCALE);
    offset = regs.Get<float>(reg::kPA_SU_POLY_OFFSET_BACK_OFFSET);
  }
}

bool IsPixelShaderNeededWithRasterization(const Shader& pixel_shader, const RegisterFile& regs,
                                          bool memory_export_counts) {
  if (GetEdramMode(regs) != EdramMode::kColorDepth) return false;
  const u32 targets = pixel_shader.color_targets_written();
  // Without one of these effects the draw can run with no pixel shader. Alpha matters only if the
  // shader writes target 0, whose alpha decides the coverage.
  return pixel_shader.kills_pixels() || pixel_shader.writes_depth() ||
         (memory_export_counts && pixel_shader.memexport_eM_written()) ||
         (targets & 1 && DoesCoverageDependOnAlpha(regs.Get<reg::RB_COLORCONTROL>())) ||
         GetNormalizedColorMask(regs, targets) != 0;
}

u32 GetNormalizedColorMask(const RegisterFile& regs, u32 color_targets_written) {
  if (GetEdramMode(regs) != EdramMode::kColorDepth) return 0;
  u32 mask = 0;
  for (u32 target = 0; target < xenos::kMaxColorRenderTargets; ++target) {
    if (!(color_targets_written >> target & 1)) continue;
    const auto format = regs.GetColorInfo(target).color_format;
    const u32 components = (1u << xenos::GetColorRenderTargetFormatComponentCount(format)) - 1;
    if (const u32 written = regs[reg::kRB_COLOR_MASK] >> 4 * target & components) {
      // Bits of components that the format lacks are set as well, so that writing all the existing
      // ones looks like a full mask. With 2 components, 0x3 becomes 0xF and 0x1 becomes 0xD. A
      // target with nothing to write keeps 0.
      mask |= (written | (0xF & ~components)) << 4 * target;
    }
  }
  return mask;
}

void DropTargetsAtSameBase(const RegisterFile& regs, u32& normalized_color_mask,
                           reg::RB_DEPTHCONTROL& normalized_depth_control) {
  const u32 depth_base = regs.Get<reg::RB_DEPTH_INFO>().depth_base;
  for (u32 target = 0; target < xenos::kMaxColorRenderTargets; ++target) {
    if ((normalized_color_mask >> 4 * target & 0xF) == 0) continue;
    const u32 base = regs.GetColorInfo(target).color_base;
    // Color wins over depth when both start at the same base.
    if (base == depth_base) normalized_depth_control = {};
    for (u32 other = target + 1; other < xenos::kMaxColorRenderTargets; ++other) {
      // The lower target wins. With targets 0 and 2 at one base, 0xFFFF becomes 0xF0FF, and the
      // outer loop then passes over target 2.
      if (regs.GetColorInfo(other).color_base == base) normalized_color_mask &= ~(0xF << 4 * other);
    }
  }
}

void GetHostViewportInfo(const RegisterFile& regs, u32 draw_resolution_scale_x,
                         u32 draw_resolution_scale_y, bool origin_bottom_left, u32 x_max, u32 y_max,
                         bool allow_reverse_z, reg::RB_DEPTHCONTROL normalized_depth_control,
                         bool convert_z_to_float24, bool full_float24_in_0_to_1,
                         bool pixel_shader_writes_depth, ViewportInfo& out) {
  const auto clip = regs.Get<reg::PA_CL_CLIP_CNTL>();
  const auto guest = GetGuestViewport(regs);
  const auto shift = GetPixelShift(regs);
  const u32 scales[] = {draw_resolution_scale_x, draw_resolution_scale_y};
  // The guest's registers are in unscaled pixels, so the limits are divided by the resolution
  // scale and the results multiplied by it. At scale 2, an x_max of 2560 is a limit of 1280, and
  // an extent of 1280 comes out as 2560.
  const u32 limits[] = {x_max / scales[0], y_max / scales[1]};
  for (u32 i = 0; i < 2; ++i) {
    const HostAxis axis = clip.clip_disable ? GetUnclippedAxis(guest[i], shift[i], limits[i])
                                            : GetClippedAxis(guest[i], shift[i], limits[i]);
    // Only the NDC terms are flipped; the rectangle stays as it is.
    const float direction = i == 1 && origin_bottom_left ? -1 : 1;
    out.xy_offset[i] = axis.offset * scales[i];
    out.xy_extent[i] = axis.extent * scales[i];
    out.ndc_scale[i] = axis.ndc_scale * direction;
    out.ndc_offset[i] = axis.ndc_offset * direction;
  }

  out.z_min = 0;
  out.z_max = 1;
  if (clip.clip_disable) {
    // The guest's own z transform is applied in NDC here, and the depth range stays 0 to 1.
    out.ndc_scale[2] = guest[2].scale;
    out.ndc_offset[2] = guest[2].offset;
  } else {
    SetClippedDepthRange(guest[2], clip.dx_clip_space, allow_reverse_z, pixel_shader_writes_depth,
                         out);
  }

  if (!normalized_depth_control.z_enable ||
      regs.Get<reg::RB_DEPTH_INFO>().depth_format != xenos::DepthRenderTargetFormat::kD24FS8) {
    return;
  }
  for (float* z : {&out.z_min, &out.z_max}) {
    // The round trip leaves bounds that the 20e4 format can hold.
    if (convert_z_to_float24) *z = xenos::Float20e4To32(xenos::Float32To20e4(*z, true));
    // 20e4 reaches almost 2, and the host's depth only 1.
    if (full_float24_in_0_to_1) *z *= 0.5f;
  }
}

void GetScissor(const RegisterFile& regs, Scissor& out, bool clamp_to_surface_pitch) {
  const auto window_tl = regs.Get<reg::PA_SC_WINDOW_SCISSOR_TL>();
  const auto window_br = regs.Get<reg::PA_SC_WINDOW_SCISSOR_BR>();
  const auto screen_tl = regs.Get<reg::PA_SC_SCREEN_SCISSOR_TL>();
  const auto screen_br = regs.Get<reg::PA_SC_SCREEN_SCISSOR_BR>();
  const auto offset = GetScissorWindowOffset(regs);
  // Intersects the two scissors; only the window scissor moves with the window offset. The 0 keeps
  // `left` from being negative, which the unsigned cast at the end relies on.
  i32 left = std::max<i32>({screen_tl.x, i32(window_tl.x) + offset.x, 0});
  i32 right = std::min<i32>(screen_br.x, i32(window_br.x) + offset.x);
  const i32 top = std::max<i32>({screen_tl.y, i32(window_tl.y) + offset.y, 0});
  const i32 bottom = std::min<i32>(screen_br.y, i32(window_br.y) + offset.y);
  if (clamp_to_surface_pitch) {
    const i32 pitch = regs.Get<reg::RB_SURFACE_INFO>().surface_pitch;
    // `left` is clamped too, so a scissor beyond the pitch becomes empty at its edge: 1300 to 1400
    // with a pitch of 1280 gives offset 1280 and extent 0.
    left = std::min(left, pitch);
    right = std::min(right, pitch);
  }
  // Scissors that do not meet leave `right` below `left`, or `bottom` below `top`. The signed
  // maximum makes that an empty extent, where an unsigned subtraction would wrap.
  out = {{u32(left), u32(top)}, {u32(std::max(right - left, 0)), u32(std::max(bottom - top, 0))}};
}

// Appends to `ranges`, which may already hold entries from another shader; the search for an equal
// base covers those too.
void AddMemExportRanges(const RegisterFile& regs, const Shader& shader,
                        std::vector<MemExportRange>& ranges) {
  if (!shader.memexport_eM_written()) return;
  const u32 base = regs.GetConstantWindow(shader.type()).base;
  for (const u32 constant : shader.memexport_stream_constants()) {
    // A constant takes four registers, and its number counts from the start of the window for the
    // shader's type.
    const auto stream = regs.Get<xenos::pl_gpu_memexport_stream_t>(reg::kSHADER_CONSTANT_000_X +
                                                                   4 * (base + constant));
    const MemExportRange range = {stream.base_address,
                                  stream.index_count * GetExportElementSize(stream)};
    // Covers constants that GetExportElementSize has turned down.
    if (range.size_bytes == 0) continue;
    const auto same_base =
        std::ranges::find(ranges, range.base_address_dwords, &MemExportRange::base_address_dwords);
    if (same_base == ranges.end()) {
      ranges.push_back(range);
    } else {
      // Streams with the same base share one entry of the larger size: 400 and 1600 bytes become
      // 1600. Ranges that overlap from different bases stay separate.
      same_base->size_bytes = std::max(same_base->size_bytes, range.size_bytes);
    }
  }
}

}  // namespace qel::graphics::draw_util
