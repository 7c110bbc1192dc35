/*
 * Creates a guest shader's translations and stores the bindings that a translation reports.
 */
#include "graphics/pipeline/shader/dxbc/dxbc_shader.h"

namespace qel::graphics {

void DxbcShader::PublishBindings(std::span<const ShaderTextureBinding> textures,
                                 std::span<const ShaderSamplerBinding> samplers) {
  std::call_once(bindings_published_, [&] {
    translated_texture_bindings_.assign(textures.begin(), textures.end());
    translated_sampler_bindings_.assign(samplers.begin(), samplers.end());
    // Views of one fetch constant that differ only in signedness share a bit: constants 0, 2 and 2
    // give 0b101.
    for (const ShaderTextureBinding& texture : textures) {
      used_texture_mask_ |= 1u << texture.fetch_constant;
    }
  });
}

std::unique_ptr<Shader::Translation> DxbcShader::CreateTranslationInstance(u64 modification) {
  return std::make_unique<DxbcTranslation>(*this, modification);
}

}  // namespace qel::graphics
