#pragma once

#include <mutex>
#include <span>
#include <vector>

#include "graphics/pipeline/shader/dxbc/bindings.h"
#include "graphics/pipeline/shader/shader.h"

namespace qel::graphics {

// A guest shader with the texture and sampler bindings of its DXBC translations. The bindings are
// the same for every modification, so the first valid translation publishes them.
class DxbcShader : public Shader {
 public:
  class DxbcTranslation : public Translation {
   public:
    DxbcTranslation(DxbcShader& shader, u64 modification) : Translation(shader, modification) {}
  };

  using Shader::Shader;

  // Empty until some translation of this shader has succeeded.
  const std::vector<ShaderTextureBinding>& GetTextureBindingsAfterTranslation() const {
    return translated_texture_bindings_;
  }
  const std::vector<ShaderSamplerBinding>& GetSamplerBindingsAfterTranslation() const {
    return translated_sampler_bindings_;
  }
  // One bit per texture fetch constant.
  u32 GetUsedTextureMaskAfterTranslation() const { return used_texture_mask_; }

  // Only the first call has an effect. A concurrent one returns once the lists are complete.
  void PublishBindings(std::span<const ShaderTextureBinding> textures,
                       std::span<const ShaderSamplerBinding> samplers);

 protected:
  std::unique_ptr<Translation> CreateTranslationInstance(u64 modification) override;

 private:
  std::once_flag bindings_published_;
  std::vector<ShaderTextureBinding> translated_texture_bindings_;
  std::vector<ShaderSamplerBinding> translated_sampler_bindings_;
  u32 used_texture_mask_ = 0;
};

}  // namespace qel::graphics
