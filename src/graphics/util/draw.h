#pragma once

#include <qel/cvar.h>

#include <vector>

#include "graphics/register_file.h"

QEL_DECLARE_FLAG(bool, half_pixel_offset);

namespace qel::graphics {
class Shader;
}

// Turns the guest's draw state into what a host API needs. Resolves are in draw_resolve.h.
namespace qel::graphics::draw_util {

// True when whole coordinates are pixel centers, half a pixel away from where the host has them.
inline bool HasIntegerPixelCenters(const RegisterFile& regs) {
  return regs.Get<reg::PA_SU_VTX_CNTL>().pix_center == xenos::PixelCenter::kZero;
}

// The window offset as it applies to vertices and to the window scissor; each has its own switch.
inline reg::PA_SC_WINDOW_OFFSET GetVertexWindowOffset(const RegisterFile& regs) {
  if (!regs.Get<reg::PA_SU_SC_MODE_CNTL>().vtx_window_offset_enable) return {};
  return regs.Get<reg::PA_SC_WINDOW_OFFSET>();
}
inline reg::PA_SC_WINDOW_OFFSET GetScissorWindowOffset(const RegisterFile& regs) {
  if (regs.Get<reg::PA_SC_WINDOW_SCISSOR_TL>().window_offset_disable) return {};
  return regs.Get<reg::PA_SC_WINDOW_OFFSET>();
}

bool IsTessellated(const RegisterFile& regs);
// Whether the draw's primitives have a front and a back.
bool IsPrimitivePolygonal(const RegisterFile& regs);
bool IsPrimitiveLine(const RegisterFile& regs);
bool DoesCoverageDependOnAlpha(reg::RB_COLORCONTROL color_control);

bool IsRasterizationPotentiallyDone(const RegisterFile& regs, bool primitive_polygonal);

// RB_DEPTHCONTROL without a depth test that can neither fail nor write.
reg::RB_DEPTHCONTROL GetNormalizedDepthControl(const RegisterFile& regs);

// Hosts have one polygon offset for both faces; the front one wins unless it is zero or culled.
void GetPreferredFacePolygonOffset(const RegisterFile& regs, bool primitive_polygonal, float& scale,
                                   float& offset);

bool IsPixelShaderNeededWithRasterization(const Shader& pixel_shader, const RegisterFile& regs,
                                          bool memory_export_counts = true);

// RB_COLOR_MASK for the targets that the shader writes. Components that a written target's format
// lacks count as written, so that the host sees a full mask wherever it can.
u32 GetNormalizedColorMask(const RegisterFile& regs, u32 color_targets_written);

// A draw uses one surface at each EDRAM base: the first color target that it writes there, or else
// depth. Takes the other targets out of the normalized state.
void DropTargetsAtSameBase(const RegisterFile& regs, u32& normalized_color_mask,
                           reg::RB_DEPTHCONTROL& normalized_depth_control);

// Host viewports have whole pixels and a limited range. The vertex shader applies the NDC transform
// to make up the difference to the guest's viewport.
struct ViewportInfo {
  u32 xy_offset[2];  // in host pixels
  u32 xy_extent[2];
  float z_min;
  float z_max;
  float ndc_scale[3];
  float ndc_offset[3];
};

void GetHostViewportInfo(const RegisterFile& regs, u32 draw_resolution_scale_x,
                         u32 draw_resolution_scale_y, bool origin_bottom_left, u32 x_max, u32 y_max,
                         bool allow_reverse_z, reg::RB_DEPTHCONTROL normalized_depth_control,
                         bool convert_z_to_float24, bool full_float24_in_0_to_1,
                         bool pixel_shader_writes_depth, ViewportInfo& out);

struct Scissor {
  u32 offset[2];  // in guest pixels
  u32 extent[2];
};

void GetScissor(const RegisterFile& regs, Scissor& out, bool clamp_to_surface_pitch = true);

struct MemExportRange {
  u32 base_address_dwords;
  u32 size_bytes;

  bool operator==(const MemExportRange&) const = default;
};

// Appends the ranges that the shader's export streams may write, one for each base address.
void AddMemExportRanges(const RegisterFile& regs, const Shader& shader,
                        std::vector<MemExportRange>& ranges);

}  // namespace qel::graphics::draw_util
