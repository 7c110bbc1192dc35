#pragma once

#include <qel/types.h>

#include <array>
#include <vector>

#include "graphics/d3d12/command_state.h"
#include "graphics/d3d12/constant_buffers.h"
#include "graphics/d3d12/descriptor_heaps.h"
#include "graphics/d3d12/texture/texture_cache.h"

// Makes the textures, the samplers, the shared memory and the EDRAM visible to a draw's shaders, in
// either binding mode. Descriptors are written again only for a stage whose resources changed.
namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;

class ResourceBindings {
 public:
  virtual ~ResourceBindings() = default;

  // Descriptors and uploads live for one frame.
  virtual void BeginFrame() = 0;
  // Writes what is stale and sets the root arguments. False when an allocation fails.
  virtual bool Update(const StageShaders& shaders, const RootLayout& layout,
                      bool shared_memory_is_uav, CommandState& state) = 0;
};

// The textures and samplers that one stage's descriptors were last written for.
class StageResources {
 public:
  // Records the shader's current resources, and marks as stale what differs from the last ones. A
  // shader without such bindings leaves the record alone, since it never reads the descriptors.
  void Track(const D3D12Shader* shader, D3D12TextureCache& texture_cache);

  const std::vector<D3D12TextureCache::SamplerParameters>& samplers() const { return samplers_; }

  bool textures_stale = true;
  bool samplers_stale = true;

 private:
  u64 texture_layout_id_ = 0;
  u64 sampler_layout_id_ = 0;
  std::vector<D3D12TextureCache::TextureSrvKey> textures_;
  std::vector<D3D12TextureCache::SamplerParameters> samplers_;
};

// Shaders index the whole heaps, through a constant buffer of descriptor indices for each stage.
class BindlessResourceBindings final : public ResourceBindings {
 public:
  BindlessResourceBindings(BindlessHeaps& heaps, ConstantBuffers& constants,
                           D3D12TextureCache& texture_cache)
      : heaps_(heaps), constants_(constants), texture_cache_(texture_cache) {}

  void BeginFrame() override;
  bool Update(const StageShaders& shaders, const RootLayout& layout, bool shared_memory_is_uav,
              CommandState& state) override;

 private:
  struct Stage {
    StageResources resources;
    std::vector<u32> sampler_indices;
    ConstantBuffers::Binding descriptor_indices;
    std::array<u64, 2> uploaded_layout_ids{};  // of the textures and of the samplers
  };

  // False when the sampler heap is full.
  bool AssignSamplers(const StageShaders& shaders);
  bool UploadDescriptorIndices(Stage& stage, const D3D12Shader* shader);

  BindlessHeaps& heaps_;
  ConstantBuffers& constants_;
  D3D12TextureCache& texture_cache_;
  std::array<Stage, kStageCount> stages_;
};

// Each stage has a table of its textures and one of its samplers.
class BindfulResourceBindings final : public ResourceBindings {
 public:
  BindfulResourceBindings(BindfulHeaps& heaps, D3D12CommandProcessor& command_processor)
      : heaps_(heaps), command_processor_(command_processor) {}

  void BeginFrame() override;
  bool Update(const StageShaders& shaders, const RootLayout& layout, bool shared_memory_is_uav,
              CommandState& state) override;

 private:
  struct Stage {
    StageResources resources;
    D3D12_GPU_DESCRIPTOR_HANDLE texture_table{};
    D3D12_GPU_DESCRIPTOR_HANDLE sampler_table{};
  };

  bool UpdateViews(const StageShaders& shaders);
  bool UpdateSamplers(const StageShaders& shaders);
  void WriteSharedMemoryTables(BindfulHeaps::Allocation& views, bool with_edram);

  BindfulHeaps& heaps_;
  D3D12CommandProcessor& command_processor_;
  std::array<Stage, kStageCount> stages_;
  u64 view_heap_index_ = BindfulHeaps::kNoHeap;
  u64 sampler_heap_index_ = BindfulHeaps::kNoHeap;
  std::array<D3D12_GPU_DESCRIPTOR_HANDLE, 2> shared_memory_tables_{};  // read-only, writable
};

}  // namespace qel::graphics::d3d12
