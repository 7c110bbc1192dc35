// Analyzing and translating a guest shader must be a small part of the wait for its pipeline: the
// driver should take at least 20 times as long.
#include <qel/platform/env.h>

#include <stdexcept>

#include "bench.h"
#include "graphics/pipeline/shader/dxbc/dxbc_shader.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"
#include "ucode/assembler.h"
#include "ucode/gpu_runner.h"

namespace qel::bench {

namespace {

using namespace graphics;

constexpr u32 kInstructionCount = 200;
constexpr u32 kRegisterCount = 8;

// Fetches, arithmetic on constants, and exports. Every result feeds an export, so that the driver
// can drop nothing.
std::vector<u32> MakeMicrocode() {
  std::string text;
  for (u32 i = 0; i < kInstructionCount; ++i) {
    if (i % 5 == 0) text += i + 5 == kInstructionCount ? "exece\n" : "exec\n";
    const u32 own = 1 + i % kRegisterCount;
    const u32 other = 1 + (i + 3) % kRegisterCount;
    if (i < kRegisterCount) {
      text += fmt::format("vfetch_full r{}, r0.x, vf{}, DataFormat=FMT_16_16_16_16, Stride=2\n",
                          own, i);
    } else if (i >= kInstructionCount - kRegisterCount) {
      text += fmt::format("max o{0}, r{0}, r{0}\n", own);
    } else if (i % 4 == 0) {
      text += fmt::format("dp4 r{0}._y__, r{0}, c{2}\n+ rsq r{1}.x___, r{1}.w\n", own, other, i);
    } else {
      text += fmt::format("mad r{0}, r{0}, c{2}, -r{1}.yzwx\n", own, other, i);
    }
  }
  return ucode_tool::Assemble(text, xenos::ShaderType::kVertex).value();
}

}  // namespace

void gpu_shaders() {
  if (!platform::env::set("MESA_SHADER_CACHE_DISABLE", "true")) {
    throw std::runtime_error("cannot turn the shader cache off");
  }
  const std::vector<u32> microcode = MakeMicrocode();
  DxbcShaderTranslator translator(0, false, false);
  string::StringBuffer text;
  std::vector<u8> container;
  const double translation = Measure([&] {
    DxbcShader shader(xenos::ShaderType::kVertex, 0, microcode.data(), microcode.size(), false);
    shader.AnalyzeUcode(text);
    Shader::Translation& translation =
        *shader.GetOrCreateTranslation(translator.GetDefaultVertexShaderModification(0));
    if (!translator.TranslateAnalyzedShader(translation)) {
      throw std::runtime_error("cannot translate the shader");
    }
    container = translation.translated_binary();
  });

  const ucode_tool::GpuRunner gpu;
  const double creation = Measure([&] { gpu.CreatePipeline(container); });
  Print("analyze and translate 200 guest instructions", translation);
  Print("create their pipeline", creation, "the translation", translation);
}

}  // namespace qel::bench
