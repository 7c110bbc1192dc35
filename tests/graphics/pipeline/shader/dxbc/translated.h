/*
 * Analyzes guest shader text and translates it once on construction, so that a test can go
 * straight to the translated binary.
 */
#pragma once

#include "graphics/pipeline/shader/dxbc/dxbc_shader.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"
#include "ucode/assembled.h"

namespace qel::test {

// A guest shader from text, with one translation.
struct Translated {
  Translated(graphics::DxbcShaderTranslator& translator, std::string_view text,
             graphics::xenos::ShaderType stage, u64 modification)
      : shader(Analyzed<graphics::DxbcShader>(text, stage)),
        translation(*shader->GetOrCreateTranslation(modification)) {
    translator.TranslateAnalyzedShader(translation);
  }

  std::span<const u8> bytes() const { return translation.translated_binary(); }

  // Must stay declared before the translation, which is obtained from it during construction.
  std::unique_ptr<graphics::DxbcShader> shader;
  graphics::Shader::Translation& translation;
};

}  // namespace qel::test
