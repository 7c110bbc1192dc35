// Any words must produce a translation or an error, and the graphics layer must turn every
// successful translation into valid SPIR-V.

#include <qel/log_config.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "dxbc/spirv_translator.h"
#include "dxbc/spirv_validation.h"
#include "graphics/pipeline/shader/dxbc/dxbc_shader.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"
#include "graphics/pipeline/shader/dxbc/flags.h"

namespace {

using namespace qel;
using namespace qel::graphics;

// The start of the input; the microcode follows.
struct Settings {
  // For vertex shaders this also decides between the vertex and the domain stage.
  u64 modification;
  // The fields from here on share one u32 and use 21 of its bits; the rest have no effect.
  u32 is_pixel_shader : 1;
  u32 is_bindless : 1;
  u32 has_interlock : 1;
  u32 converts_gamma : 1;
  u32 has_native_2x_msaa : 1;
  u32 is_scaled : 1;
  u32 has_source_map : 1;
  u32 uses_switch : 1;
  u32 is_exec_body : 1;
  // Two bits for each of up to six instructions in the exec.
  u32 exec_sequence : 12;
};

// Short random programs seldom have an exec that reaches an instruction, so half of the inputs get
// one that covers their first words.
void PrependExec(u32 sequence, std::vector<u32>& microcode) {
  ucode::ControlFlowInstruction cf;
  cf.opcode = ucode::ControlFlowOpcode::kExecEnd;
  // Exec addresses count in units of three words, so 1 is the first instruction behind the words
  // inserted below.
  cf.exec.address = 1;
  // Taken before the insertion: 10 words give 3 instructions and leave one word over, and fewer
  // than 3 words give an empty exec.
  cf.exec.count = std::min<u32>(microcode.size() / 3, ucode::kMaxExecInstructionCount);
  cf.exec.sequence = sequence;
  // Control flow instructions are 48 bits long and come in pairs that fill three words. This one
  // takes the first half, and the second stays zero.
  microcode.insert(microcode.begin(), {u32(cf.value), u32(cf.value >> 32), 0});
}

// Every register that a translation may read from a heap, bindful or bindless.
constexpr dxbc::HeapRange kHeapRanges[] = {
    {dxbc::RegisterClass::kResource, 0, 1, kMaxTextureBindings},
    {dxbc::RegisterClass::kResource, 1, 0, dxbc::kUnbounded},
    {dxbc::RegisterClass::kResource, 2, 0, dxbc::kUnbounded},
    {dxbc::RegisterClass::kResource, 3, 0, dxbc::kUnbounded},
    {dxbc::RegisterClass::kSampler, 0, 0, dxbc::kUnbounded},
};

}  // namespace

// The fuzzer calls this once before the first input, so that no translation writes to the log.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  InitLogging(LogConfig{.level = spdlog::level::off});
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  Settings settings;
  if (size < sizeof(settings)) return 0;
  std::memcpy(&settings, data, sizeof(settings));
  const auto* words = reinterpret_cast<const u32*>(data + sizeof(settings));
  // A copy, because PrependExec may put words in front. Up to three bytes at the end are dropped.
  std::vector<u32> microcode(words, words + (size - sizeof(settings)) / sizeof(u32));
  if (settings.is_exec_body) PrependExec(settings.exec_sequence, microcode);
  DxbcShader shader(static_cast<xenos::ShaderType>(settings.is_pixel_shader), 0, microcode.data(),
                    microcode.size(), false);
  string::StringBuffer text;
  // Has to come before TranslateAnalyzedShader, which expects an analyzed shader.
  shader.AnalyzeUcode(text);

  // This flag is global and outlives the input, so it is set each time, to false as well;
  // otherwise the result would depend on earlier inputs.
  FLAGS_dxbc_switch_storage_() = settings.uses_switch;
  DxbcShaderTranslator translator(0, settings.is_bindless, settings.has_interlock,
                                  settings.converts_gamma, settings.has_native_2x_msaa,
                                  settings.is_scaled ? 2 : 1, settings.is_scaled ? 3 : 1,
                                  settings.has_source_map);
  Shader::Translation& translation = *shader.GetOrCreateTranslation(settings.modification);
  // Refusing the microcode is a valid outcome, so only successful translations are checked
  // further.
  if (!translator.TranslateAnalyzedShader(translation)) return 0;

  dxbc::Stage stage = dxbc::Stage::kPixel;
  if (!settings.is_pixel_shader) {
    const auto modification = VertexShaderModification::FromValue(settings.modification);
    // The same microcode can become either kind of shader, and the SPIR-V translator has to be
    // told which one the binary holds.
    stage = IsDomainShader(modification.host_vertex_shader_type) ? dxbc::Stage::kDomain
                                                                 : dxbc::Stage::kVertex;
  }
  const auto spirv = dxbc::TranslateToSpirv(translation.translated_binary(), {stage, kHeapRanges});
  // Here a refusal counts as a failure just like invalid SPIR-V, because the DXBC comes from the
  // graphics layer's own translator and not from the input.
  const std::string error = spirv ? test::SpirvErrors(spirv->words) : spirv.error();
  if (!error.empty()) {
    fmt::print(stderr, "{}\nmodification {:016X}: {}\n", shader.disassembly_text(),
               settings.modification, error);
    std::abort();
  }
  return 0;
}
