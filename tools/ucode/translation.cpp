/*
 * Translates shader microcode to DXBC and describes finished containers as text. Translate() has
 * the shader analyzed before it creates and fills a translation, and hands out a reference to the
 * object that the shader supplied. DescribeContainer() is independent of it and reads plain bytes,
 * so it works on any container.
 */
#include "ucode/translation.h"

#include <algorithm>
#include <stdexcept>

#include "dxbc/container_reader.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;
using dxbc::FourCC;

std::string DescribeSignature(const char* title, const dxbc::Signature& signature) {
  std::string text = fmt::format("{}:\n", title);
  for (const dxbc::SignatureElement& element : signature) {
    text += fmt::format("  {} {}", element.semantic_name, element.semantic_index);
    // Elements without a register are listed by name and index only.
    if (element.register_index != dxbc::kNoRegister) {
      text += fmt::format(": register {}.", element.register_index);
      for (u32 i = 0; i < 4; ++i) {
        // Bit 0 stands for x, so a mask of 5 prints "xz".
        if (element.mask & (1 << i)) text += "xyzw"[i];
      }
    }
    text += '\n';
  }
  return text;
}

char GetRegisterLetter(dxbc::BindingType type) {
  using enum dxbc::BindingType;
  if (type == kConstantBuffer) return 'b';
  if (type == kSampler) return 's';
  // Types not named here, whatever they are, get the letter of writable resources.
  return type == kTexture || type == kByteAddress ? 't' : 'u';
}

}  // namespace

const Shader::Translation& Translate(DxbcShader& shader) {
  // Receives the text that the analysis produces, which is not used further.
  string::StringBuffer text;
  shader.AnalyzeUcode(text);
  DxbcShaderTranslator translator(/*vendor_id=*/0, /*bindless_resources_used=*/false,
                                  /*pixel_shader_interlock=*/false);
  constexpr u32 kRegisterCount = xenos::kMaxShaderTempRegisters;
  // The modification depends on the shader type, and both kinds get the largest number of
  // temporary registers.
  Shader::Translation& translation = *shader.GetOrCreateTranslation(
      shader.type() == xenos::ShaderType::kVertex
          ? translator.GetDefaultVertexShaderModification(kRegisterCount)
          : translator.GetDefaultPixelShaderModification(kRegisterCount));
  if (!translator.TranslateAnalyzedShader(translation)) {
    const auto error = std::ranges::find_if(translation.errors(), &Shader::Error::is_fatal);
    throw std::runtime_error("cannot translate the shader: " + error->message);
  }
  return translation;
}

std::string DescribeContainer(std::span<const u8> container) {
  const dxbc::ContainerReader reader(container);
  std::string text = fmt::format("{} bytes, checksum verified\nchunks:\n", container.size());
  for (FourCC code : {FourCC::kReflection, FourCC::kInputs, FourCC::kOutputs, FourCC::kProgram,
                      FourCC::kFeatureFlags, FourCC::kStatistics}) {
    // Chunks that the container lacks are left out of the list.
    if (const auto chunk = reader.FindChunk(code)) {
      // Reads the code's bytes in memory order as four characters. The view refers to the loop
      // variable and is valid for this pass only.
      const std::string_view name(reinterpret_cast<const char*>(&code), sizeof(code));
      text += fmt::format("  {}: {} bytes\n", name, chunk->size());
    }
  }
  text += DescribeSignature("inputs", reader.ReadInputs());
  text += DescribeSignature("outputs", reader.ReadOutputs());
  text += "bindings:\n";
  for (const dxbc::Binding& binding : reader.ReadBindings()) {
    text += fmt::format("  {}: {}{}, space {}\n", binding.name, GetRegisterLetter(binding.type),
                        binding.bind_point, binding.space);
  }
  return text;
}

}  // namespace qel::ucode_tool
