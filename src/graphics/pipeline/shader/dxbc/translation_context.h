#pragma once

#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "dxbc/assembler.h"
#include "graphics/pipeline/shader/dxbc/modification.h"
#include "graphics/pipeline/shader/dxbc/options.h"
#include "graphics/pipeline/shader/dxbc/resource_table.h"
#include "graphics/pipeline/shader/dxbc/temp.h"

namespace qel::graphics::dxbc {

// Host registers of the inputs and outputs. Interpolators come first, packed from register 0.
struct InterfaceLayout {
  // Outputs of a vertex or domain shader.
  u32 out_position = 0;
  u32 out_distances = 0;  // clip distances, then cull distances, four per register
  u32 out_point_size = 0;

  // Inputs of a pixel shader.
  u32 in_point_coordinates = 0;
  u32 in_position = 0;
  u32 in_face_and_sample = 0;  // x: is front face, y: sample index

  // What the emitted code reads, and therefore what must be declared.
  u32 domain_point_used = 0;
  bool control_point_index_used = false;
  u32 position_used = 0;
  bool front_face_used = false;
};

// The `if` blocks that are still open because the next instruction may have the same condition.
struct OpenConditions {
  // The block around whole execs tests a bool constant or, without one, the predicate.
  struct Exec {
    std::optional<u32> bool_constant;
    bool condition;

    bool operator==(const Exec&) const = default;
  };
  std::optional<Exec> exec;
  // The value of the predicate that the inner block, around single instructions, tests for.
  std::optional<bool> instruction;
  // The predicate may no longer be what the exec block tested.
  bool predicate_written = false;
};

// The state of one translation, shared by the emitters.
//
// Guest registers are r0 and up or, when the shader indexes them, the array x0. System temporaries
// form a stack above them: first those that live for the whole shader, then ScratchTemps.
class TranslationContext {
 public:
  using ErrorSink = std::function<void(const char* message, bool is_fatal)>;

  // Emits the initialization of the long-lived temporaries into `code`.
  TranslationContext(const TranslatorOptions& options, const Shader::Translation& translation,
                     u32 register_count, bool is_depth_only, std::vector<u32>& code,
                     ErrorSink error_sink);
  TranslationContext(const TranslationContext&) = delete;
  TranslationContext& operator=(const TranslationContext&) = delete;

  const TranslatorOptions& options;
  const Shader& shader;
  const u32 register_count;
  const bool is_depth_only;
  const ErrorSink report_error;

  Statistics statistics;
  Assembler a;
  ResourceTable resources;
  InterfaceLayout layout;
  OpenConditions open_conditions;
  // The form of the main loop. The setting is read once, because the user can change it any time.
  bool uses_switch = false;

  // Vertex and domain shaders.
  Temp position_temp;
  Temp point_size_temp;  // x: size, y: edge flag, z: kill

  // Pixel shaders.
  std::array<Temp, xenos::kMaxColorRenderTargets> color_output_temps;
  // x: the depth that the shader writes. For other uses on the interlock path, see rov.h.
  Temp depth_temp;
  Temp rov_params_temp;

  // Memory export.
  Temp memexport_state_temp;  // x: this invocation exports, y: mask of the eM written so far
  Temp memexport_address_temp;
  std::array<Temp, ucode::kMemExportDataCount> memexport_data_temps;

  // The guest's execution state.
  Temp result_temp;  // of the current vector operation or fetch
  TempComponent previous_scalar{};
  TempComponent next_label{};
  TempComponent predicate{};         // all ones or 0
  TempComponent address_register{};  // a signed integer
  // x belongs to the innermost loop.
  Temp loop_index_stack;
  Temp loop_count_stack;
  Temp gradient_h_lod_temp;  // xyz: horizontal gradients, w: LOD
  Temp gradient_v_temp;      // xyz: vertical gradients
  TempComponent vertex_fetch_address{};

  VertexShaderModification vertex_modification() const {
    return VertexShaderModification::FromValue(modification_);
  }
  PixelShaderModification pixel_modification() const {
    return PixelShaderModification::FromValue(modification_);
  }

  bool is_pixel_shader() const { return shader.type() == xenos::ShaderType::kPixel; }
  bool is_domain_shader() const;
  bool uses_rov() const { return is_pixel_shader() && options.pixel_shader_interlock; }
  bool exports_memory() const { return shader.memexport_eM_written() != 0; }
  bool forces_early_depth_stencil() const;
  // Whether the epilogue has an alpha test and alpha to mask.
  bool tests_alpha() const;
  // The depth is converted per sample, so the shader runs once for each.
  bool is_sample_rate() const;

  u32 interpolator_mask() const;
  // The host register of a guest interpolator, when the modification has it.
  std::optional<u32> FindInterpolatorRegister(u32 interpolator) const;

  // Inputs of a pixel shader; calling these marks them as read.
  Src Position(u32 components);
  Src IsFrontFace();
  // Truncation never raises the interpolated depth, which lets the host keep its early test.
  Dest DepthOutput() const;

  Dest GuestRegister(u32 index, u32 mask = 0b1111) const;

  // Opens an `if` that is taken when the flag is set or, with `is_set` false, clear.
  void IfSystemFlag(u32 flag, bool is_set = true);

  // Takes the next temporary of the stack and clears the components in `zero_mask`.
  Temp PushSystemTemp(u32 zero_mask = 0);
  void PopSystemTemp() { --next_temp_; }
  u32 temp_count() const { return temp_count_; }

 private:
  void AssignInterfaceRegisters();
  void AllocateStageTemps();
  void AllocateMemoryExportTemps();
  void AllocateExecutionTemps();

  const u64 modification_;
  u32 next_temp_;
  u32 temp_count_;
};

// A system temporary for the duration of a scope.
class ScratchTemp : public Temp {
 public:
  explicit ScratchTemp(TranslationContext& context, u32 zero_mask = 0)
      : Temp(context.PushSystemTemp(zero_mask)), context_(context) {}
  ~ScratchTemp() { context_.PopSystemTemp(); }
  ScratchTemp(const ScratchTemp&) = delete;
  ScratchTemp& operator=(const ScratchTemp&) = delete;

 private:
  TranslationContext& context_;
};

// The mask of the first `count` components.
constexpr u32 FirstComponents(u32 count) { return (1u << count) - 1; }

// Calls `visit` with the number of each set bit, in ascending order.
template <typename Visitor>
void ForEachBit(u32 mask, Visitor&& visit) {
  for (; mask != 0; mask &= mask - 1) visit(static_cast<u32>(std::countr_zero(mask)));
}

// A literal whose component i is `value(i)`, a float or an integer.
template <typename Function>
Src PerComponent(Function&& value) {
  const auto bits = [&](u32 i) { return std::bit_cast<u32>(value(i)); };
  return Src::LU(bits(0), bits(1), bits(2), bits(3));
}

// An enumerator as a literal.
template <typename Enum>
constexpr Src Literal(Enum value) {
  return Src::LU(static_cast<u32>(value));
}

inline constexpr Src kZero = Src::LU(0);
inline constexpr Src kOne = Src::LF(1.0f);
inline constexpr Src kAllOnes = Src::LI(-1);

}  // namespace qel::graphics::dxbc
