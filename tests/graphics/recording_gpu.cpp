/*
 * Implements the recording side of the command processor: each draw, resolve and swap is worked
 * out from the registers with the shared helpers and appended to a list. Draws also pass through
 * the primitive processor, whose index buffers GetIndices can read back.
 */
#include "graphics/recording_gpu.h"

namespace qel::graphics::test {

std::vector<u32> RecordingPrimitiveProcessor::GetIndices(
    const PrimitiveProcessingResult& result) const {
  const bool is_converted = result.index_buffer_type == IndexBufferType::kHostConverted;
  // The handle is a position in the list of converted buffers, but a byte offset into the single
  // built-in one.
  const u8* next = is_converted ? converted_buffers.at(result.host_index_buffer_handle).data()
                                : &builtin_buffer.at(result.host_index_buffer_handle);
  const u32 size = xenos::IndexSize(result.host_index_format);
  std::vector<u32> indices(result.host_draw_vertex_count);
  for (u32& index : indices) {
    // The copy needs no alignment, and the upper bytes of a 16-bit index stay zero from the
    // vector's initialization.
    std::memcpy(&index, std::exchange(next, next + size), size);
    // The shift leaves 0xFFFF for 2-byte indices and 0xFFFFFFFF for 4-byte ones.
    const bool is_cut = result.host_primitive_reset_enabled && index == ~0u >> (32 - 8 * size);
    if (is_cut) {
      index = ~0u;
    } else if (is_converted) {
      // Converted indices are still in the byte order of the result, while built-in ones are in
      // the host's.
      index = xenos::GpuSwap(index, result.host_index_endian);
    }
  }
  return indices;
}

RecordingCommandProcessor::RecordingCommandProcessor(GraphicsSystem* graphics_system)
    : CommandProcessor(graphics_system, graphics_system->kernel_state()) {}

RecordingCommandProcessor::~RecordingCommandProcessor() = default;

void RecordingCommandProcessor::IssueSwap(u32 address, u32 width, u32 height) {
  swaps.push_back({address, width, height});
  // Both steps belong together: conversions remembered past the frame would carry handles into the
  // list that is emptied next.
  primitive_processor_.EndFrame();
  primitive_processor_.converted_buffers.clear();
}

Shader* RecordingCommandProcessor::LoadShader(xenos::ShaderType type, u32, const u32* ucode,
                                              u32 count) {
  // One shader is kept per type, so loading another destroys the one that an earlier call
  // returned.
  auto& shader = shaders_[u32(type)];
  shader = std::make_unique<Shader>(type, 0, ucode, count, true);
  return shader.get();
}

bool RecordingCommandProcessor::IssueDraw(xenos::PrimitiveType, u32,
                                          const IndexBufferInfo* index_buffer, bool) {
  const RegisterFile& regs = *register_file_;
  // In copy mode a draw is a resolve, so it must be diverted before a vertex shader is asked for.
  if (regs.Get<reg::RB_MODECONTROL>().edram_mode == xenos::EdramMode::kCopy) return IssueCopy();
  RecordedDraw draw;
  if (index_buffer) draw.index_buffer = *index_buffer;
  // A refused draw returns here and leaves no record.
  if (!active_vertex_shader_ || !primitive_processor_.Process(draw.primitives)) return false;
  string::StringBuffer text;
  // The export ranges and the height estimate below are taken from this shader, so its analysis
  // comes first.
  active_vertex_shader_->AnalyzeUcode(text);
  draw_util::GetHostViewportInfo(regs, 1, 1, false, 32767, 32767, false,
                                 draw_util::GetNormalizedDepthControl(regs), true, true, false,
                                 draw.viewport);
  draw_util::GetScissor(regs, draw.scissor);
  draw_util::AddMemExportRanges(regs, *active_vertex_shader_, draw.export_ranges);
  draw.max_y = estimator_.EstimateMaxY(true, *active_vertex_shader_);
  draws.push_back(draw);
  return true;
}

bool RecordingCommandProcessor::IssueCopy() {
  RecordedResolve resolve;
  if (!draw_util::GetResolveInfo(*register_file_, *memory_, 1, 1, true, true, resolve.info))
    return false;
  // Filled in by GetCopyShader but not recorded; only the chosen shader and its group counts are
  // kept.
  draw_util::ResolveCopyShaderConstants constants;
  resolve.shader =
      resolve.info.GetCopyShader(1, 1, constants, resolve.groups[0], resolve.groups[1]);
  resolves.push_back(resolve);
  return true;
}

}  // namespace qel::graphics::test
