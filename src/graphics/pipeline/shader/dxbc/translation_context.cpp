/*
 * Decides which host registers one shader translation uses and emits the code that initializes its
 * long-lived temporaries. The constructor first fixes the input and output registers, then pushes
 * temporaries in stack order: those of the stage, of memory export and of the guest's execution
 * state. The emitters later push and pop scratch temporaries above these, so the long-lived ones
 * must all be taken first and are never popped. The small queries combine the modification, the
 * options and the shader's properties, and some input accessors also record what has to be
 * declared.
 */
#include "graphics/pipeline/shader/dxbc/translation_context.h"

#include <algorithm>
#include <bit>

namespace qel::graphics::dxbc {

// With dynamically addressed guest registers, those live in x0, so the system temporaries can
// start at r0. Otherwise they start right after the guest's registers.
TranslationContext::TranslationContext(const TranslatorOptions& options,
                                       const Shader::Translation& translation, u32 register_count,
                                       bool is_depth_only, std::vector<u32>& code,
                                       ErrorSink error_sink)
    : options(options),
      shader(translation.shader()),
      register_count(register_count),
      is_depth_only(is_depth_only),
      report_error(std::move(error_sink)),
      a(code, statistics),
      resources(shader, options.bindless_resources_used),
      modification_(translation.modification()),
      next_temp_(shader.temps_dynamically_addressed() ? 0 : register_count),
      temp_count_(next_temp_) {
  AssignInterfaceRegisters();
  AllocateStageTemps();
  if (exports_memory()) AllocateMemoryExportTemps();
  if (!is_depth_only) AllocateExecutionTemps();
}

// Numbers are handed out without gaps. With interpolator mask 0b1011, registers 0 to 2 are
// interpolators; a pixel shader with point coordinates then has them in 3, the position in 4 and
// the face in 5.
void TranslationContext::AssignInterfaceRegisters() {
  u32 next = std::popcount(interpolator_mask());
  if (is_pixel_shader()) {
    if (pixel_modification().param_gen_point) layout.in_point_coordinates = next++;
    layout.in_position = next++;
    layout.in_face_and_sample = next;
  } else {
    const VertexShaderModification modification = vertex_modification();
    const u32 distances = modification.clip_distance_count() + modification.cull_distance_count();
    layout.out_position = next++;
    layout.out_distances = next;
    // Rounds up to whole registers: 7 distances take 2. With no distances, this equals
    // out_distances, which then has no register of its own.
    layout.out_point_size = next + (distances + 3) / 4;
  }
}

void TranslationContext::AllocateStageTemps() {
  if (!is_pixel_shader()) {
    position_temp = PushSystemTemp(0b1111);
    point_size_temp = PushSystemTemp(0b0100);
    // A negative size tells the geometry shader that the guest wrote none.
    a.OpMov(point_size_temp.x(), Src::LF(-1.0f));
    return;
  }
  if (uses_rov()) rov_params_temp = PushSystemTemp();
  if (shader.writes_depth()) {
    depth_temp = PushSystemTemp(0b0001);
  } else if (uses_rov()) {
    depth_temp = PushSystemTemp(is_depth_only || exports_memory() ? 0 : 0b1111);
  }
  ForEachBit(shader.color_targets_written(),
             [&](u32 i) { color_output_temps[i] = PushSystemTemp(0b1111); });
}

void TranslationContext::AllocateMemoryExportTemps() {
  memexport_state_temp = PushSystemTemp(0b0010);
  // A signed extract of one bit spreads it over the whole register, so x becomes all ones when the
  // flag is set and 0 otherwise.
  a.OpIBFE(memexport_state_temp.x(), Src::LU(1),
           Src::LU(std::countr_zero<u32>(SystemFlagSharedMemoryIsUav)),
           resources.SystemScalar(&SystemConstants::flags));
  memexport_address_temp = PushSystemTemp(0b1111);
  ForEachBit(shader.memexport_eM_written(),
             [&](u32 i) { memexport_data_temps[i] = PushSystemTemp(0b1111); });
}

// The scalars start as 0: a false predicate, label 0 and a zero address register. The result
// temporary is not cleared, so its users must write each component before reading it.
void TranslationContext::AllocateExecutionTemps() {
  result_temp = PushSystemTemp();
  const Temp scalars = PushSystemTemp(0b1111);
  previous_scalar = scalars.x();
  next_label = scalars.y();
  predicate = scalars.z();
  address_register = scalars.w();
  loop_index_stack = PushSystemTemp(0b1111);
  loop_count_stack = PushSystemTemp(0b1111);
  gradient_h_lod_temp = PushSystemTemp(0b1111);
  gradient_v_temp = PushSystemTemp(0b1111);
  // The gradients need only xyz, so the fetch address takes the spare w. Code that writes
  // gradients must leave w alone.
  vertex_fetch_address = gradient_v_temp.w();
}

bool TranslationContext::is_domain_shader() const {
  return !is_pixel_shader() && IsDomainShader(vertex_modification().host_vertex_shader_type);
}

// Early tests are forced only if nothing in the shader can discard the pixel, replace its depth or
// write to memory.
bool TranslationContext::forces_early_depth_stencil() const {
  return is_pixel_shader() &&
         pixel_modification().depth_stencil_mode == DepthStencilMode::kEarlyHint && !uses_rov() &&
         !shader.kills_pixels() && !shader.writes_depth() && !exports_memory();
}

// An alpha test may discard the pixel, which must not happen after a forced early depth write.
bool TranslationContext::tests_alpha() const {
  return (shader.color_targets_written() & 1) && !forces_early_depth_stencil();
}

bool TranslationContext::is_sample_rate() const {
  return is_pixel_shader() && !uses_rov() && pixel_modification().converts_depth_to_float24() &&
         !shader.writes_depth();
}

u32 TranslationContext::interpolator_mask() const {
  return is_pixel_shader() ? pixel_modification().interpolator_mask
                           : vertex_modification().interpolator_mask;
}

std::optional<u32> TranslationContext::FindInterpolatorRegister(u32 interpolator) const {
  const u32 mask = interpolator_mask();
  if (interpolator >= xenos::kMaxInterpolators || !(mask >> interpolator & 1)) return std::nullopt;
  // Counts the set bits below the interpolator's own. With mask 0b1011, interpolator 3 keeps
  // 0b0011 and gets register 2.
  return std::popcount(mask & ((1u << interpolator) - 1));
}

Src TranslationContext::Position(u32 components) {
  layout.position_used |= components;
  return Src::V(layout.in_position);
}

Src TranslationContext::IsFrontFace() {
  layout.front_face_used = true;
  return Src::V(layout.in_face_and_sample, Src::kXXXX);
}

Dest TranslationContext::DepthOutput() const {
  const bool only_lowers =
      pixel_modification().depth_stencil_mode == DepthStencilMode::kFloat24Truncating &&
      !shader.writes_depth();
  return only_lowers ? Dest::ODepthLE() : Dest::ODepth();
}

// Has to agree with the constructor's choice of where system temporaries start, or the two would
// overlap.
Dest TranslationContext::GuestRegister(u32 index, u32 mask) const {
  return shader.temps_dynamically_addressed() ? Dest::X(0, index, mask) : Dest::R(index, mask);
}

// The caller must emit the matching OpEndIf. The scratch register is free again inside the block,
// because OpIf has already read it.
void TranslationContext::IfSystemFlag(u32 flag, bool is_set) {
  const ScratchTemp t(*this);
  a.OpAnd(t.x(), resources.SystemScalar(&SystemConstants::flags), Src::LU(flag));
  a.OpIf(is_set, t.x());
}

Temp TranslationContext::PushSystemTemp(u32 zero_mask) {
  const Temp temp{next_temp_++};
  // Keeps the highest depth ever reached, as pops lower only next_temp_.
  temp_count_ = std::max(temp_count_, next_temp_);
  if (zero_mask != 0) a.OpMov(temp.Mask(zero_mask), kZero);
  return temp;
}

}  // namespace qel::graphics::dxbc
