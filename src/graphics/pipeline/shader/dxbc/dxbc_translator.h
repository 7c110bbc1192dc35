#pragma once

#include <memory>
#include <vector>

#include "dxbc/assembler.h"
#include "graphics/pipeline/shader/dxbc/bindings.h"
#include "graphics/pipeline/shader/dxbc/modification.h"
#include "graphics/pipeline/shader/dxbc/options.h"
#include "graphics/pipeline/shader/dxbc/system_constants.h"
#include "graphics/pipeline/shader/dxbc/temp.h"
#include "graphics/pipeline/shader/translator.h"

namespace qel::graphics {

namespace dxbc {
class TranslationContext;
}

// Translates a guest shader into a Shader Model 5.1 container: a vertex, domain or pixel shader.
//
// This class only connects the hooks of the base class to the emitters (emitters.h), which are
// free functions over the state of one translation (translation_context.h).
class DxbcShaderTranslator : public ShaderTranslator {
 public:
  DxbcShaderTranslator(u32 vendor_id, bool bindless_resources_used, bool pixel_shader_interlock,
                       bool gamma_render_target_as_srgb = false, bool native_2x_msaa = true,
                       u32 draw_resolution_scale_x = 1, u32 draw_resolution_scale_y = 1,
                       bool force_source_map = false);
  ~DxbcShaderTranslator() override;

  u64 GetDefaultVertexShaderModification(
      u32 dynamic_register_count,
      HostVertexShaderType host_vertex_shader_type = HostVertexShaderType::kVertex) const override;
  u64 GetDefaultPixelShaderModification(u32 dynamic_register_count) const override;

  // For draws without a pixel shader on the interlock path: only the depth and stencil test.
  std::vector<u8> CreateDepthOnlyPixelShader();

  // Conversions of one value, also for other generators of shaders. The target may be the source.
  // The temporaries must differ from the target, the source and each other unless noted.
  using TempComponent = dxbc::TempComponent;

  static void PWLGammaToLinear(dxbc::Assembler& a, TempComponent target, TempComponent source,
                               bool source_pre_saturated, TempComponent temp1, TempComponent temp2);
  // The source must be in [0, 1]. The conversion truncates: see kGammaRoundTripBias.
  static void LinearToPWLGamma(dxbc::Assembler& a, TempComponent target, TempComponent source,
                               TempComponent temp1, TempComponent temp2);
  // A linear value that was decoded from a gamma code can be just below that code's step. Adding
  // this before LinearToPWLGamma brings every code back unchanged.
  static constexpr float kGammaRoundTripBias = 0x1p-16f;

  // The source must be in [0, 31.875]. Rounds to nearest even.
  static void PreClampedFloat32To7e3(dxbc::Assembler& a, TempComponent target, TempComponent source,
                                     TempComponent temp);
  static void UnclampedFloat32To7e3(dxbc::Assembler& a, TempComponent target, TempComponent source,
                                    TempComponent temp);
  // Decodes the 10 bits at `bit_offset`. The source may be either temporary.
  static void Float7e3To32(dxbc::Assembler& a, const dxbc::Dest& target, TempComponent source,
                           u32 bit_offset, TempComponent exponent_temp,
                           TempComponent mantissa_temp);

  // The source must be in [0, 2). With `halved_range`, the float side is half of the 20e4 value,
  // as host depth buffers store it.
  static void PreClampedDepthTo20e4(dxbc::Assembler& a, TempComponent target, TempComponent source,
                                    TempComponent temp, bool round_to_nearest_even,
                                    bool halved_range);
  // Decodes the 24 bits at `bit_offset`. The source may be either temporary.
  static void Depth20e4To32(dxbc::Assembler& a, const dxbc::Dest& target, TempComponent source,
                            u32 bit_offset, TempComponent exponent_temp,
                            TempComponent mantissa_temp, bool halved_range);

 protected:
  void Reset() override;
  u32 GetModificationRegisterCount() const override;

  void StartTranslation() override;
  std::vector<u8> CompleteTranslation() override;
  void PostTranslation() override;

  void ProcessLabel(u32 cf_index) override;
  void ProcessExecInstructionBegin(const ParsedExecInstruction& instruction) override;
  void ProcessExecInstructionEnd(const ParsedExecInstruction& instruction) override;
  void ProcessLoopStartInstruction(const ParsedLoopStartInstruction& instruction) override;
  void ProcessLoopEndInstruction(const ParsedLoopEndInstruction& instruction) override;
  void ProcessJumpInstruction(const ParsedJumpInstruction& instruction) override;
  void ProcessAllocInstruction(const ParsedAllocInstruction& instruction,
                               u8 pending_exports) override;
  void ProcessVertexFetchInstruction(const ParsedVertexFetchInstruction& instruction) override;
  void ProcessTextureFetchInstruction(const ParsedTextureFetchInstruction& instruction) override;
  void ProcessAluInstruction(const ParsedAluInstruction& instruction, u8 pending_exports) override;

 private:
  const dxbc::TranslatorOptions options_;
  bool is_depth_only_ = false;

  // Reused by every translation, so that ordinary shaders cause no reallocation.
  std::vector<u32> code_;
  std::vector<u32> container_;

  std::unique_ptr<dxbc::TranslationContext> context_;
};

}  // namespace qel::graphics
