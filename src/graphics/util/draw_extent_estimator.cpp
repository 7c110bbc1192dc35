/*
 * Works out the bottom row, exclusive, that the current draw can reach, from the registers and, if
 * allowed, from the vertices. EstimateMaxY starts from the window and screen scissors. With
 * clipping on it tightens them by the viewport, otherwise it may go on to EstimateVertexMaxY. That
 * method fetches the indices as the guest would, runs the vertex shader on the interpreter,
 * collects its exports in a sink and turns the largest screen Y into a row count. The interpreter
 * lives as long as the estimator, so shader and sink are set again for each estimate.
 */
#include "graphics/util/draw_extent_estimator.h"

#include <qel/system/xmemory.h>
#include <qel/ui/fixed_point.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "graphics/index_conversion.h"
#include "graphics/pipeline/shader/interpreter.h"
#include "graphics/util/draw.h"

QEL_DEFINE_FLAG(bool, execute_unclipped_draw_vs_on_cpu, false, "GPU",
                "Execute unclipped draw vertex shader on CPU");
// Has an effect only while execute_unclipped_draw_vs_on_cpu is on as well. It extends the estimate
// to draws whose scissor is already smaller than kNoEstimate on either axis.
QEL_DEFINE_FLAG(bool, execute_unclipped_draw_vs_on_cpu_with_scissor, false, "GPU",
                "Execute unclipped draw VS on CPU with scissor");

namespace qel::graphics {
namespace {

// Stands for an unknown bottom, and is also the scissor size from which a draw counts as having no
// scissor of its own.
constexpr u32 kNoEstimate = xenos::kTexture2DCubeMaxWidthHeight;

// Keeps the exports that decide how low a vertex reaches. A field stays empty until the shader
// writes that component, so a missing export can be told from an exported 0. A later write
// replaces an earlier one.
struct PositionYExportSink final : ShaderInterpreter::ExportSink {
  void Export(ucode::ExportRegister export_register, const float values[4], u32 mask) override {
    const auto take = [&](u32 component, std::optional<float>& field) {
      if (mask >> component & 1) field = values[component];
    };
    if (export_register == ucode::ExportRegister::kPosition) {
      take(1, position_y);
      take(3, position_w);
    } else if (export_register == ucode::ExportRegister::kPointSizeEdgeFlagKillVertex) {
      take(0, point_size);
      take(2, vertex_kill);
    }
  }

  // Any bit but the sign kills, which includes denormals and NaN.
  bool IsKilled() const { return std::bit_cast<u32>(vertex_kill.value_or(0)) << 1 != 0; }

  std::optional<float> position_y, position_w, point_size, vertex_kill;
};

// Fetches one index from the guest's index buffer and undoes its byte order. A position past the
// end of the buffer, or an address past physical memory, gives index 0 without a read.
u32 ReadGuestIndex(const RegisterFile& regs, const memory::Memory& memory, u32 position) {
  const xenos::IndexFormat format = regs.Get<reg::VGT_DRAW_INITIATOR>().index_size;
  const auto buffer = regs.Get<reg::VGT_DMA_SIZE>();
  const u32 size = xenos::IndexSize(format);
  // The base is rounded down to the index size: with 16-bit indices, base 0x1003 and position 2
  // read from 0x1006.
  const u32 address =
      (regs[reg::kVGT_DMA_BASE] & xenos::kPhysicalAddressMask & ~(size - 1)) + position * size;
  if (position >= buffer.num_words || address >= xenos::kPhysicalMemorySize) return 0;
  if (format == xenos::IndexFormat::kInt16) {
    return xenos::GpuSwap(u32{*memory.TranslatePhysical<const u16*>(address)},
                          index_conversion::To16BitEndian(buffer.swap_mode));
  }
  return xenos::GpuSwap(*memory.TranslatePhysical<const u32*>(address), buffer.swap_mode) &
         xenos::kVertexIndexMask;
}

// The index that the vertex shader gets; nothing for a primitive reset.
std::optional<u32> GetVertexIndex(const RegisterFile& regs, const memory::Memory& memory,
                                  u32 position) {
  u32 index = position;
  if (regs.Get<reg::VGT_DRAW_INITIATOR>().source_select == xenos::SourceSelect::kDMA) {
    index = ReadGuestIndex(regs, memory, position);
    // The reset value is compared with the index as fetched, before the offset and the limits
    // change it.
    if (regs.Get<reg::PA_SU_SC_MODE_CNTL>().primitive_reset_enable &&
        index == regs.Get<reg::VGT_MULTI_PRIM_IB_RESET_INDX>().index) {
      return std::nullopt;
    }
  }
  index = (index + regs.Get<reg::VGT_INDX_OFFSET>().offset) & xenos::kVertexIndexMask;
  // The upper limit is applied last, so it wins if the two limits cross.
  index = std::max<u32>(index, regs.Get<reg::VGT_MIN_VTX_INDX>().index);
  return std::min<u32>(index, regs.Get<reg::VGT_MAX_VTX_INDX>().index);
}

// The register holds half the height in sixteenths, while the limits are turned into diameters,
// hence 8 instead of 16. A height of 16 and a limit of 16 both mean a radius of 1.
float GetPointRadius(const RegisterFile& regs, std::optional<float> exported_diameter) {
  if (!exported_diameter) return static_cast<float>(regs.Get<reg::PA_SU_POINT_SIZE>().height) / 16;
  // Compared as integers, like the host shaders do, so that NaN has a place too.
  const auto limits = regs.Get<reg::PA_SU_POINT_MINMAX>();
  // As signed integers, a positive NaN is above every number and ends at the upper limit. Values
  // with the sign bit set are below 0 and end at the lower one.
  const auto bits = [](float value) { return std::bit_cast<i32>(value); };
  i32 diameter = std::max(bits(*exported_diameter), bits(static_cast<float>(limits.min_size) / 8));
  diameter = std::min(diameter, bits(static_cast<float>(limits.max_size) / 8));
  return std::bit_cast<float>(diameter) / 2;
}

// The lowest screen position that a vertex covers; nothing when it is not drawn.
std::optional<float> GetScreenBottom(const RegisterFile& regs, const PositionYExportSink& vertex) {
  const auto vte = regs.Get<reg::PA_CL_VTE_CNTL>();
  // W is required only if the division below needs it.
  if (vertex.IsKilled() || !vertex.position_y || (!vte.vtx_xy_fmt && !vertex.position_w)) {
    return std::nullopt;
  }
  float y = *vertex.position_y;
  // With vtx_xy_fmt set, the shader has already divided X and Y by W.
  if (!vte.vtx_xy_fmt) y /= *vertex.position_w;
  if (vte.y_scale_enable) y *= regs.Get<float>(reg::kPA_CL_VPORT_YSCALE);
  if (vte.y_offset_enable) y += regs.Get<float>(reg::kPA_CL_VPORT_YOFFSET);
  if (regs.Get<reg::VGT_DRAW_INITIATOR>().prim_type == xenos::PrimitiveType::kPointList) {
    y += GetPointRadius(regs, vertex.point_size);
  }
  return y;
}

// Takes the magnitude of the scale because a negative one merely flips Y: offset 360 with scale
// -360 gives 720. Without a scale, the clip space half height of 1 remains.
float GetViewportBottom(const RegisterFile& regs) {
  const auto vte = regs.Get<reg::PA_CL_VTE_CNTL>();
  auto y = static_cast<float>(draw_util::GetVertexWindowOffset(regs).y);
  if (draw_util::HasIntegerPixelCenters(regs)) y += 0.5f;
  if (vte.y_offset_enable) y += regs.Get<float>(reg::kPA_CL_VPORT_YOFFSET);
  return y + (vte.y_scale_enable ? std::abs(regs.Get<float>(reg::kPA_CL_VPORT_YSCALE)) : 1);
}

}  // namespace

// Only references are kept, so the register file and the memory must outlive the estimator.
DrawExtentEstimator::DrawExtentEstimator(const RegisterFile& register_file,
                                         const memory::Memory& memory)
    : register_file_(register_file),
      memory_(memory),
      interpreter_(std::make_unique<ShaderInterpreter>(register_file, memory)) {}

// Defined here because the unique_ptr needs the complete ShaderInterpreter, which the header only
// declares.
DrawExtentEstimator::~DrawExtentEstimator() = default;

u32 DrawExtentEstimator::EstimateMaxY(bool try_to_estimate_vertex_max_y,
                                      const Shader& vertex_shader) {
  const RegisterFile& regs = register_file_;
  const auto offset = draw_util::GetScissorWindowOffset(regs);
  const auto window = regs.Get<reg::PA_SC_WINDOW_SCISSOR_BR>();
  const auto screen = regs.Get<reg::PA_SC_SCREEN_SCISSOR_BR>();
  // Signed, since the window offset can move an edge below 0.
  const i32 right = std::min<i32>(screen.x, i32(window.x) + offset.x);
  const u32 bottom = std::max(std::min<i32>(screen.y, i32(window.y) + offset.y), 0);

  if (!regs.Get<reg::PA_CL_CLIP_CNTL>().clip_disable) {
    const float y = GetViewportBottom(regs);
    // The comparison sends NaN and negative values to 0. The minimum is taken as float, before the
    // cast, because converting a float that is too large for u32 is undefined. The cast truncates,
    // so 720.5 gives 720.
    return y > 0 ? static_cast<u32>(std::min(y, static_cast<float>(bottom))) : 0;
  }
  // A draw with a scissor of its own rarely needs the expensive estimate.
  const bool has_scissor = right < i32{kNoEstimate} || bottom < kNoEstimate;
  if (!try_to_estimate_vertex_max_y || !FLAGS_execute_unclipped_draw_vs_on_cpu_storage_() ||
      (has_scissor && !FLAGS_execute_unclipped_draw_vs_on_cpu_with_scissor_storage_())) {
    return bottom;
  }
  return std::min(bottom, EstimateVertexMaxY(vertex_shader));
}

u32 DrawExtentEstimator::EstimateVertexMaxY(const Shader& vertex_shader) {
  const RegisterFile& regs = register_file_;
  const auto initiator = regs.Get<reg::VGT_DRAW_INITIATOR>();
  if (initiator.num_indices == 0) return 0;
  // Indices can come only from memory or from counting up, and the interpreter's result is of no
  // use if it depends on texture fetches.
  if ((initiator.source_select != xenos::SourceSelect::kDMA &&
       initiator.source_select != xenos::SourceSelect::kAutoIndex) ||
      draw_util::IsTessellated(regs) || vertex_shader.texture_fetch_results_used()) {
    return kNoEstimate;
  }

  float max_y = std::numeric_limits<float>::lowest();
  PositionYExportSink vertex;
  interpreter_->SetShader(vertex_shader);
  interpreter_->SetExportSink(&vertex);
  for (u32 position = 0; position < initiator.num_indices; ++position) {
    const std::optional<u32> index = GetVertexIndex(regs, memory_, position);
    if (!index) continue;
    // Clears the previous vertex's exports, which would otherwise stand in for those that this
    // vertex doesn't write.
    vertex = {};
    // The shader finds its index in r0.x as a float, which holds 24-bit integers exactly.
    interpreter_->temps()[0][0] = static_cast<float>(*index);
    interpreter_->Execute();
    // A vertex that is not drawn leaves the maximum alone. So does NaN, because std::max keeps its
    // first argument when the comparison is false.
    max_y = std::max(max_y, GetScreenBottom(regs, vertex).value_or(max_y));
  }
  // The sink is a local variable, so the interpreter must not keep its address.
  interpreter_->SetExportSink(nullptr);

  // In the rasterizer's 16.8 fixed point. A row counts once its center is covered, and with
  // multisampling as soon as it is entered.
  i32 y = ui::FloatToD3D11Fixed16p8(max_y) + draw_util::GetVertexWindowOffset(regs).y * 256;
  if (draw_util::HasIntegerPixelCenters(regs)) y += 128;
  const bool multisampled =
      regs.Get<reg::RB_SURFACE_INFO>().msaa_samples != xenos::MsaaSamples::k1X;
  // A bottom of 10.5 is 2688: adding 127 gives 10 rows, as the center of row 10 is not yet passed,
  // and adding 255 gives 11. Negative bottoms become 0 rows.
  return (std::max(y, 0) + (multisampled ? 255 : 127)) >> 8;
}

}  // namespace qel::graphics
