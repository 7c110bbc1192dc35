/*
 * Runs one translation at a time, from the base class's hooks to the finished container.
 * StartTranslation creates the context and emits the prologue, the Process hooks append guest code
 * through that context, and CompleteTranslation adds the epilogue and wraps the result.
 * PostTranslation hands over the bindings and frees the context, so the other hooks may run only
 * between the two. All of them share code_ and context_, so translations must not overlap.
 */
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"

#include "graphics/pipeline/shader/dxbc/dxbc_shader.h"
#include "graphics/pipeline/shader/dxbc/emitters.h"
#include "graphics/pipeline/shader/dxbc/flags.h"

// Read whenever a main loop is opened, so a change applies from the next translation on. Intel's
// vendor ID selects the chain of if blocks even when this is on.
QEL_DEFINE_FLAG(bool, dxbc_switch, true, "GPU/Shader", "Use switch statements in DXBC");
// The constructor copies this into constant options, so a later change does not reach an existing
// translator.
QEL_DEFINE_FLAG(bool, dxbc_source_map, false, "GPU/Shader", "Generate source maps for DXBC");
QEL_DEFINE_FLAG(bool, draw_resolution_scaled_texture_offsets, true, "GPU/Shader",
                "Scale texture offsets with draw resolution");

namespace qel::graphics {
namespace {

constexpr u32 kAllInterpolators = 0xFFFF;

}  // namespace

DxbcShaderTranslator::DxbcShaderTranslator(u32 vendor_id, bool bindless_resources_used,
                                           bool pixel_shader_interlock,
                                           bool gamma_render_target_as_srgb, bool native_2x_msaa,
                                           u32 draw_resolution_scale_x, u32 draw_resolution_scale_y,
                                           bool force_source_map)
    : options_{vendor_id,
               bindless_resources_used,
               pixel_shader_interlock,
               gamma_render_target_as_srgb,
               native_2x_msaa,
               draw_resolution_scale_x,
               draw_resolution_scale_y,
               force_source_map || FLAGS_dxbc_source_map_storage_()} {
  code_.reserve(8192);
  container_.reserve(16384);
}

// Defined here because the header only forward-declares TranslationContext, and unique_ptr needs
// the complete type to delete it.
DxbcShaderTranslator::~DxbcShaderTranslator() = default;

u64 DxbcShaderTranslator::GetDefaultVertexShaderModification(
    u32 dynamic_register_count, HostVertexShaderType host_vertex_shader_type) const {
  return VertexShaderModification{.interpolator_mask = kAllInterpolators,
                                  .dynamic_register_count = dynamic_register_count,
                                  .host_vertex_shader_type = host_vertex_shader_type}
      .value();
}

u64 DxbcShaderTranslator::GetDefaultPixelShaderModification(u32 dynamic_register_count) const {
  return PixelShaderModification{.interpolator_mask = kAllInterpolators,
                                 .dynamic_register_count = dynamic_register_count}
      .value();
}

std::vector<u8> DxbcShaderTranslator::CreateDepthOnlyPixelShader() {
  // A plain Shader without ucode, not a DxbcShader, so PostTranslation has nowhere to publish
  // bindings.
  Shader shader(xenos::ShaderType::kPixel, 0, nullptr, 0, false);
  string::StringBuffer text;
  shader.AnalyzeUcode(text);
  Shader::Translation& translation = *shader.GetOrCreateTranslation(0);
  // StartTranslation and CompleteTranslation read this to leave out the main loop, so it must be
  // set before the call and cleared before an ordinary shader follows.
  is_depth_only_ = true;
  TranslateAnalyzedShader(translation);
  is_depth_only_ = false;
  return translation.translated_binary();
}

void DxbcShaderTranslator::Reset() {
  ShaderTranslator::Reset();
  // Keeps the capacity. Without this, new code would be appended to the previous shader's.
  code_.clear();
}

u32 DxbcShaderTranslator::GetModificationRegisterCount() const {
  const u64 value = current_translation().modification();
  return is_pixel_shader() ? PixelShaderModification::FromValue(value).dynamic_register_count
                           : VertexShaderModification::FromValue(value).dynamic_register_count;
}

void DxbcShaderTranslator::StartTranslation() {
  context_ = std::make_unique<dxbc::TranslationContext>(
      options_, current_translation(), register_count(), is_depth_only_, code_,
      [this](const char* message, bool is_fatal) { EmitTranslationError(message, is_fatal); });
  if (is_pixel_shader()) {
    EmitPixelShaderPrologue(*context_);
  } else {
    EmitVertexShaderPrologue(*context_);
  }
  // The prologue stays outside because each jump runs the loop's body again. The condition must
  // match the one in CompleteTranslation, or the loop would be unbalanced.
  if (!is_depth_only_) OpenMainLoop(*context_);
}

std::vector<u8> DxbcShaderTranslator::CompleteTranslation() {
  if (!is_depth_only_) CloseMainLoop(*context_);
  // An exec that ends the shader leaves the loop instead of returning, so it too reaches this
  // export and the epilogue.
  EmitMemoryExport(*context_, current_shader().memexport_eM_at_end());
  if (is_pixel_shader()) {
    EmitPixelShaderEpilogue(*context_);
  } else {
    EmitVertexShaderEpilogue(*context_);
  }
  context_->a.OpRet();

  WriteShaderContainer(*context_, code_, container_);
  const auto* bytes = reinterpret_cast<const u8*>(container_.data());
  // The container is counted in dwords and the result in bytes: 100 dwords give 400 bytes.
  return {bytes, bytes + container_.size() * sizeof(u32)};
}

void DxbcShaderTranslator::PostTranslation() {
  auto* shader = dynamic_cast<DxbcShader*>(&current_translation().shader());
  // A failed translation publishes nothing, which leaves the one-time publication to a later valid
  // one.
  if (shader && current_translation().is_valid()) {
    shader->PublishBindings(context_->resources.texture_bindings(),
                            context_->resources.sampler_bindings());
  }
  // The binding lists belong to the context, so it is freed only after they are published.
  context_.reset();
}

void DxbcShaderTranslator::ProcessLabel(u32 cf_index) { EmitLabel(*context_, cf_index); }

void DxbcShaderTranslator::ProcessExecInstructionBegin(const ParsedExecInstruction& instruction) {
  EmitExecBegin(*context_, instruction);
}

void DxbcShaderTranslator::ProcessExecInstructionEnd(const ParsedExecInstruction& instruction) {
  EmitExecEnd(*context_, instruction);
}

void DxbcShaderTranslator::ProcessLoopStartInstruction(
    const ParsedLoopStartInstruction& instruction) {
  EmitLoopStart(*context_, instruction);
}

void DxbcShaderTranslator::ProcessLoopEndInstruction(const ParsedLoopEndInstruction& instruction) {
  EmitLoopEnd(*context_, instruction);
}

void DxbcShaderTranslator::ProcessJumpInstruction(const ParsedJumpInstruction& instruction) {
  EmitJump(*context_, instruction);
}

void DxbcShaderTranslator::ProcessAllocInstruction(const ParsedAllocInstruction& instruction,
                                                   u8 pending_exports) {
  EmitAlloc(*context_, instruction, pending_exports);
}

void DxbcShaderTranslator::ProcessVertexFetchInstruction(
    const ParsedVertexFetchInstruction& instruction) {
  EmitVertexFetch(*context_, instruction);
}

void DxbcShaderTranslator::ProcessTextureFetchInstruction(
    const ParsedTextureFetchInstruction& instruction) {
  EmitTextureFetch(*context_, instruction);
}

void DxbcShaderTranslator::ProcessAluInstruction(const ParsedAluInstruction& instruction,
                                                 u8 pending_exports) {
  EmitAluInstruction(*context_, instruction, pending_exports);
}

}  // namespace qel::graphics
