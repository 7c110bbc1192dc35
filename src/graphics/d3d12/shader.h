#pragma once

#include <qel/d3d12/diagnostics.h>
#include <qel/types.h>

#include <atomic>

#include "graphics/pipeline/shader/dxbc/dxbc_shader.h"

namespace qel::graphics::d3d12 {

// Converts DXBC to DXIL and disassembles that, for debugging. Each thread needs its own set.
struct DxilDisassembler {
  ComPtr<IDxbcConverter> converter;
  ComPtr<IDxcUtils> utils;
  ComPtr<IDxcCompiler> compiler;

  explicit operator bool() const { return converter && utils && compiler; }
};

class D3D12Shader final : public DxbcShader {
 public:
  class D3D12Translation final : public DxbcTranslation {
   public:
    D3D12Translation(D3D12Shader& shader, u64 modification)
        : DxbcTranslation(shader, modification) {}

    D3D12Shader& shader() const { return static_cast<D3D12Shader&>(Translation::shader()); }

    // Replaces the host disassembly with the DXBC listing, if asked for, followed by the DXIL
    // listing, if `dxil` is complete. A failure is logged and leaves that listing out.
    void DisassembleDxbcAndDxil(bool disassemble_dxbc, PFN_D3D_DISASSEMBLE dxbc_disassembler,
                                const DxilDisassembler& dxil);
  };

  using DxbcShader::DxbcShader;

  D3D12Translation* GetOrCreateTranslation(u64 modification) {
    return static_cast<D3D12Translation*>(Shader::GetOrCreateTranslation(modification));
  }
  // Null if the translation does not exist.
  D3D12Translation* GetTranslation(u64 modification) const;

  // Descriptors written for one shader serve every shader with the same identifier. The first
  // successful translation claims and sets them.
  u64 texture_layout_id() const { return texture_layout_id_; }
  u64 sampler_layout_id() const { return sampler_layout_id_; }
  bool ClaimLayoutIds() { return !layout_ids_claimed_.exchange(true); }
  void SetLayoutIds(u64 texture_layout_id, u64 sampler_layout_id) {
    texture_layout_id_ = texture_layout_id;
    sampler_layout_id_ = sampler_layout_id;
  }

 private:
  std::unique_ptr<Translation> CreateTranslationInstance(u64 modification) override;

  std::atomic<bool> layout_ids_claimed_{false};
  u64 texture_layout_id_ = 0;
  u64 sampler_layout_id_ = 0;
};

using D3D12Translation = D3D12Shader::D3D12Translation;

}  // namespace qel::graphics::d3d12
