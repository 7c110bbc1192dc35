#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/string/string_buffer.h>
#include <qel/types.h>

#include <atomic>
#include <filesystem>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "graphics/d3d12/pipeline/creation_queue.h"
#include "graphics/d3d12/pipeline/description.h"
#include "graphics/d3d12/pipeline/state_factory.h"
#include "graphics/d3d12/pipeline/storage.h"
#include "graphics/d3d12/pipeline/translator.h"
#include "graphics/d3d12/root_signatures.h"
#include "graphics/d3d12/shader.h"

namespace qel::system {
class KernelState;
}

namespace qel::graphics::d3d12 {

struct Pipeline {
  ~Pipeline() {
    if (ID3D12PipelineState* object = state) object->Release();
  }

  PipelineRuntimeDescription runtime;
  // A creation thread may set it after draws were recorded. Null for good if the creation fails, or
  // if the game was being ended by then.
  std::atomic<ID3D12PipelineState*> state{nullptr};
};

// Owns the guest's shaders, their translations and the pipelines made from them, all until it is
// destroyed. With a storage, it records what it creates and recreates it at the next start.
//
// The methods run on the command thread. Creation threads only create the state objects of the
// pipelines that are queued for them.
class PipelineCache {
 public:
  PipelineCache(const ui::d3d12::D3D12Provider& provider, const RegisterFile& regs,
                const D3D12RenderTargetCache& render_target_cache, RootSignatures& root_signatures,
                bool bindless_resources_used, const system::KernelState& kernel_state);
  ~PipelineCache();

  // Replaces the previous storage. Unless `blocking`, the last stored pipelines may still be in
  // creation when this returns. Returns soon if the game is being ended meanwhile.
  void InitializeShaderStorage(const std::filesystem::path& cache_root, u32 title_id,
                               bool blocking);

  // The microcode is big-endian.
  D3D12Shader* LoadShader(xenos::ShaderType type, const u32* ucode, u32 dword_count);
  void AnalyzeShaderUcode(Shader& shader) {
    if (!shader.analyzed()) shader.AnalyzeUcode(disassembly_);
  }

  // Finds or creates the pipeline for a draw whose shaders are analyzed. Returns null when a shader
  // does not translate or there is no root signature.
  const Pipeline* ConfigurePipeline(const PipelineDrawState& draw);

  bool IsCreatingPipelines() const { return creation_queue_.IsBusy(); }
  // Waits for the queued pipelines, so that the replay finds the state of each.
  void EndSubmission() { creation_queue_.AwaitCompletion(); }

 private:
  struct DescriptionHash {
    std::size_t operator()(const PipelineDescription& description) const {
      return description.Hash();
    }
  };

  // pipeline_cache.cpp
  D3D12Shader* GetOrCreateShader(xenos::ShaderType type, std::span<const u32> ucode, u64 hash);
  Pipeline* CreateForDraw(const PipelineDescription& description, const PipelineDrawState& draw);
  // Both shaders are translated. Returns null when there is no root signature.
  Pipeline* CreatePipeline(const PipelineDescription& description, D3D12Translation* vertex_shader,
                           D3D12Translation* pixel_shader, bool asynchronous);
  const std::vector<u32>& GetOrCreateGeometryShader(GeometryShaderKey key);
  bool EnsureTranslated(D3D12Translation* translation);

  // pipeline_cache_storage.cpp
  void LoadStoredShaders(const PipelineStorage::Contents& contents);
  void CreateStoredPipelines(std::span<const PipelineDescription> descriptions, bool blocking);
  D3D12Translation* FindValidTranslation(u64 hash, u64 modification) const;

  const RegisterFile& regs_;
  RootSignatures& root_signatures_;
  const system::KernelState& kernel_state_;
  const bool pixel_shader_interlock_;
  string::StringBuffer disassembly_;

  BindingLayouts binding_layouts_;
  const PipelineTranslator::Settings translator_settings_;
  PipelineTranslator translator_;
  const PipelineStateFactory state_factory_;

  std::unordered_map<u64, std::unique_ptr<D3D12Shader>> shaders_;  // by microcode hash
  std::unordered_map<u32, std::vector<u32>> geometry_shaders_;
  std::unordered_map<PipelineDescription, Pipeline, DescriptionHash> pipelines_;
  Pipeline* current_pipeline_ = nullptr;

  std::unique_ptr<PipelineStorage> storage_;
  u32 storage_index_ = 0;  // a shader with this index is in the open storage

  PipelineCreationQueue creation_queue_;  // last, so that its threads stop first
};

}  // namespace qel::graphics::d3d12
