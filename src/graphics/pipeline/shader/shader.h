#pragma once

#include <array>
#include <filesystem>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "graphics/pipeline/shader/parsed_instruction.h"
#include "graphics/registers.h"

namespace qel::graphics {

// The host stage that runs a guest vertex shader. The values are stored in files.
enum class HostVertexShaderType : u32 {
  kVertex = 0,
  kLineDomainCPIndexed = 1,
  kLineDomainPatchIndexed = 2,
  kTriangleDomainCPIndexed = 3,
  kTriangleDomainPatchIndexed = 4,
  kQuadDomainCPIndexed = 5,
  kQuadDomainPatchIndexed = 6,
  kPointListAsTriangleStrip = 9,
  kRectangleListAsTriangleStrip = 10,
};

constexpr bool IsDomainShader(HostVertexShaderType type) {
  return type >= HostVertexShaderType::kLineDomainCPIndexed &&
         type <= HostVertexShaderType::kQuadDomainPatchIndexed;
}

// Either path is empty when its file was not due.
struct ShaderDumpPaths {
  std::filesystem::path binary;
  std::filesystem::path text;
};

// One guest shader: its microcode, what the analysis found in it, and its host translations.
//
// A shader has no lock; the pipeline cache that owns it serializes access to its translations.
// The results of the analysis never change once analyzed() is true.
class Shader {
 public:
  struct Error {
    bool is_fatal;
    std::string message;
  };

  struct VertexBinding {
    u32 binding_index;
    u32 fetch_constant;  // The slot, 0 to 95.
    u32 stride_words;
    std::vector<ParsedVertexFetchInstruction> attributes;
  };

  // One per fetch instruction; those of one fetch constant share their binding index.
  struct TextureBinding {
    u32 binding_index;
    u32 fetch_constant;
    ParsedTextureFetchInstruction fetch_instr;
  };

  // Masks of eM0 to eM4 for one control-flow instruction.
  struct MemExportMasks {
    u8 written_before = 0;  // Possibly, since the last alloc.
    u8 written_inside = 0;
  };

  // The host code for one modification, a word of host state whose layout is the translator's.
  class Translation {
   public:
    Translation(Shader& shader, u64 modification) : shader_(shader), modification_(modification) {}
    virtual ~Translation() = default;

    Shader& shader() const { return shader_; }
    u64 modification() const { return modification_; }
    // Translated without a fatal error.
    bool is_valid() const { return is_valid_; }
    bool is_translated() const { return is_translated_; }
    const std::vector<Error>& errors() const { return errors_; }
    const std::vector<u8>& translated_binary() const { return translated_binary_; }
    const std::string& host_disassembly() const { return host_disassembly_; }
    void set_host_disassembly(std::string text) { host_disassembly_ = std::move(text); }

    // Writes the binary and the host disassembly of a valid translation. Throws
    // std::filesystem::filesystem_error when the folder cannot be created.
    ShaderDumpPaths Dump(const std::filesystem::path& folder, const char* kind) const;

   private:
    friend class ShaderTranslator;

    Shader& shader_;
    u64 modification_;
    bool is_valid_ = false;
    bool is_translated_ = false;
    std::vector<Error> errors_;
    std::vector<u8> translated_binary_;
    std::string host_disassembly_;
  };

  using TranslationMap = std::unordered_map<u64, std::unique_ptr<Translation>>;

  static constexpr u32 kNoStorage = 0xFFFFFFFF;
  static constexpr u32 kNoParamGenInterpolator = 0xFFFFFFFF;

  // Copies the microcode. Pass byte_swap for dwords that come from guest memory.
  Shader(xenos::ShaderType type, u64 ucode_hash, const u32* dwords, std::size_t dword_count,
         bool byte_swap);
  virtual ~Shader();
  Shader(const Shader&) = delete;
  Shader& operator=(const Shader&) = delete;

  xenos::ShaderType type() const { return type_; }
  const std::vector<u32>& ucode_dwords() const { return ucode_dwords_; }
  u64 ucode_hash() const { return ucode_hash_; }

  // Runs once; `text` is scratch space for the disassembly.
  void AnalyzeUcode(string::StringBuffer& text);
  bool analyzed() const { return analyzed_; }

  // Results of the analysis.
  const std::string& disassembly_text() const { return disassembly_text_; }
  const std::vector<VertexBinding>& vertex_bindings() const { return vertex_bindings_; }
  const std::vector<TextureBinding>& texture_bindings() const { return texture_bindings_; }
  const std::array<u64, 4>& float_constants_used() const { return float_constants_used_; }
  u32 loop_constants_used() const { return loop_constants_used_; }
  const std::array<u32, 8>& bool_constants_used() const { return bool_constants_used_; }
  const std::array<u32, 3>& vertex_fetch_constants_used() const {
    return vertex_fetch_constants_used_;
  }
  u32 float_constant_count() const { return float_constant_count_; }
  // When true, all 256 float constants count as used.
  bool float_constants_dynamically_addressed() const {
    return float_constants_dynamically_addressed_;
  }
  // Targets of loops, calls and jumps. One at or beyond 2 * cf_pair_count() ends the program.
  const std::set<u32>& cf_labels() const { return cf_labels_; }
  u32 cf_pair_count() const { return cf_pair_count_; }
  // One past the highest absolutely addressed temporary.
  u32 temp_register_count() const { return temp_register_count_; }
  u32 interpolators_written() const { return interpolators_written_; }
  // Bit 0: point size, bit 1: edge flag, bit 2: vertex kill.
  u32 point_outputs_written() const { return point_outputs_written_; }
  u32 color_targets_written() const { return color_targets_written_; }
  bool temps_dynamically_addressed() const { return temps_dynamically_addressed_; }
  bool kills_pixels() const { return kills_pixels_; }
  bool texture_fetch_results_used() const { return texture_fetch_results_used_; }
  bool writes_depth() const { return writes_depth_; }
  // Empty for a shader without memory export.
  const std::vector<MemExportMasks>& memexport_masks_by_cf() const {
    return memexport_masks_by_cf_;
  }
  u8 memexport_eM_written() const { return memexport_eM_written_; }
  // The eM registers whose writes can reach the end of the program without an alloc.
  u8 memexport_eM_at_end() const { return memexport_eM_at_end_; }
  const std::set<u32>& memexport_stream_constants() const { return memexport_stream_constants_; }

  // Returns the interpolators that a pixel shader reads, without the one that parameter generation
  // replaces. `param_gen_interpolator` receives that one, or kNoParamGenInterpolator.
  u32 GetInterpolatorInputMask(reg::SQ_PROGRAM_CNTL program_control,
                               reg::SQ_CONTEXT_MISC context_misc,
                               u32* param_gen_interpolator) const;

  const TranslationMap& translations() const { return translations_; }
  Translation* GetOrCreateTranslation(u64 modification, bool* is_new = nullptr);
  void DestroyTranslation(u64 modification);

  // Identifies the shader storage that already holds this shader.
  u32 storage_index() const { return storage_index_; }
  void set_storage_index(u32 index) { storage_index_ = index; }

  // Writes the microcode and, once analyzed, its disassembly. Throws like Translation::Dump.
  ShaderDumpPaths DumpUcode(const std::filesystem::path& folder) const;

 protected:
  virtual std::unique_ptr<Translation> CreateTranslationInstance(u64 modification);

 private:
  struct AnalysisState;

  void FindControlFlowBoundAndLabels();
  void GatherControlFlowInformation(u32 cf_index, AnalysisState& state);
  void GatherExecInformation(const ParsedExecInstruction& exec, AnalysisState& state);
  void GatherVertexFetchInformation(const ucode::InstructionWords& words, u32 cf_index,
                                    AnalysisState& state);
  void GatherTextureFetchInformation(const ucode::InstructionWords& words, u32 cf_index,
                                     AnalysisState& state);
  void GatherAluInstructionInformation(const ucode::InstructionWords& words, u32 cf_index,
                                       AnalysisState& state);
  void GatherInstructionResultInformation(const InstructionResult& result, u32 cf_index);
  void GatherOperandInformation(const InstructionOperand& operand);
  void GatherRegisterInformation(u32 index, InstructionStorageAddressingMode mode);
  void PropagateMemExportWrites(u32 source_cf_index, u8 mask);

  xenos::ShaderType type_;
  std::vector<u32> ucode_dwords_;
  u64 ucode_hash_;

  bool analyzed_ = false;
  std::string disassembly_text_;
  std::vector<VertexBinding> vertex_bindings_;
  std::vector<TextureBinding> texture_bindings_;
  std::array<u64, 4> float_constants_used_{};
  u32 loop_constants_used_ = 0;
  std::array<u32, 8> bool_constants_used_{};
  std::array<u32, 3> vertex_fetch_constants_used_{};
  u32 float_constant_count_ = 0;
  bool float_constants_dynamically_addressed_ = false;
  std::set<u32> cf_labels_;
  u32 cf_pair_count_ = 0;
  u32 temp_register_count_ = 0;
  u32 interpolators_written_ = 0;
  u32 point_outputs_written_ = 0;
  u32 color_targets_written_ = 0;
  bool temps_dynamically_addressed_ = false;
  bool kills_pixels_ = false;
  bool texture_fetch_results_used_ = false;
  bool writes_depth_ = false;
  std::vector<MemExportMasks> memexport_masks_by_cf_;
  u8 memexport_eM_written_ = 0;
  u8 memexport_eM_at_end_ = 0;
  std::set<u32> memexport_stream_constants_;

  TranslationMap translations_;
  u32 storage_index_ = kNoStorage;
};

}  // namespace qel::graphics
