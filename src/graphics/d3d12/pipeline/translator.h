#pragma once

#include <qel/types.h>
#include <qel/ui/d3d12/d3d12_provider.h>

#include <map>
#include <mutex>
#include <vector>

#include "graphics/d3d12/render_target/options.h"
#include "graphics/d3d12/shader.h"
#include "graphics/pipeline/shader/dxbc/dxbc_translator.h"

namespace qel::graphics::d3d12 {

// Numbers the distinct texture and sampler binding layouts from 1; 0 means no bindings. A draw then
// needs one comparison to see that the previous shader's descriptors fit. Any thread may use it.
class BindingLayouts {
 public:
  explicit BindingLayouts(bool bindless) : bindless_(bindless) {}

  // Only the first call for a translated shader has an effect.
  void AssignIds(D3D12Shader& shader);

 private:
  using Ids = std::map<std::vector<u32>, u64>;

  u64 GetId(Ids& ids, std::vector<u32> layout);

  const bool bindless_;
  std::mutex mutex_;
  Ids texture_ids_;
  Ids sampler_ids_;
};

// The DXBC translator together with what the pipeline cache does for each translation: layout
// identifiers, disassembly and dumps. Used by one thread at a time.
class PipelineTranslator {
 public:
  struct Settings {
    const ui::d3d12::D3D12Provider& provider;
    const RenderTargetOptions& render_targets;
    bool bindless;
    BindingLayouts& layouts;
  };

  PipelineTranslator(const Settings& settings, bool create_dxil_disassembler);

  bool disassembles_dxil() const { return static_cast<bool>(dxil_); }
  std::vector<u8> CreateDepthOnlyPixelShader() { return translator_.CreateDepthOnlyPixelShader(); }

  // Returns whether the translation is valid. Either way it is marked as translated.
  bool TranslateAnalyzedShader(D3D12Translation& translation);

 private:
  void Dump(const D3D12Translation& translation) const;

  const Settings settings_;
  DxbcShaderTranslator translator_;
  DxilDisassembler dxil_;
};

}  // namespace qel::graphics::d3d12
