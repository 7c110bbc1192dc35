/*
 * Keeps the descriptors that a draw's shaders read in step with their current textures and
 * samplers. In both modes, Update first lets StageResources raise stale flags, then writes what is
 * stale, lowers the flags, and sets the root arguments. The bindless path gives shaders indices
 * into the whole heaps, while the bindful one lays out a consecutive table for each stage. A flag
 * stays raised when an allocation fails or a shader has no use for the resource, so the work is
 * done by a later draw.
 */
#include "graphics/d3d12/resource_bindings.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/render_target/render_target_cache.h"
#include "graphics/d3d12/shader.h"
#include "graphics/d3d12/shared_memory.h"

namespace qel::graphics::d3d12 {
namespace {

constexpr ShaderStage kStages[] = {kVertexStage, kPixelStage};

}  // namespace

// Only raises the stale flags. The bindings lower them after writing, so a change noticed here
// survives draws that do not write it.
void StageResources::Track(const D3D12Shader* shader, D3D12TextureCache& texture_cache) {
  if (!shader) return;
  const auto& textures = shader->GetTextureBindingsAfterTranslation();
  // The layout is compared first because the key check reads textures.size() entries of textures_,
  // which holds that many only for the same layout.
  if (!textures.empty() && (texture_layout_id_ != shader->texture_layout_id() ||
                            !texture_cache.AreActiveTextureSrvKeysUpToDate(
                                textures_.data(), textures.data(), textures.size()))) {
    texture_layout_id_ = shader->texture_layout_id();
    textures_.resize(textures.size());
    texture_cache.WriteActiveTextureSrvKeys(textures_.data(), textures.data(), textures.size());
    textures_stale = true;
  }

  const auto& samplers = shader->GetSamplerBindingsAfterTranslation();
  if (samplers.empty()) return;
  samplers_stale |=
      std::exchange(sampler_layout_id_, shader->sampler_layout_id()) != shader->sampler_layout_id();
  samplers_.resize(samplers.size());
  for (std::size_t i = 0; i < samplers.size(); ++i) {
    const auto parameters = texture_cache.GetSamplerParameters(samplers[i]);
    // The exchange has to run for each sampler, even once the flag is set, or the record would
    // keep old parameters. A short-circuiting || would skip it.
    samplers_stale |= std::exchange(samplers_[i], parameters) != parameters;
  }
}

void BindlessResourceBindings::BeginFrame() {
  for (Stage& stage : stages_) {
    // Gives up last frame's upload, so that the indices are uploaded again in this frame.
    stage.descriptor_indices = {};
    // A cache clear between frames empties the sampler heap.
    stage.resources.samplers_stale = true;
  }
}

bool BindlessResourceBindings::Update(const StageShaders& shaders, const RootLayout& layout,
                                      bool shared_memory_is_uav, CommandState& state) {
  for (const ShaderStage stage : kStages)
    stages_[stage].resources.Track(shaders[stage], texture_cache_);

  if (!AssignSamplers(shaders)) {
    // The vertex stage may already have received indices in the full heap before the pixel stage
    // failed. Both start over in the new heap, and a second failure means that even an empty one
    // does not suffice.
    for (Stage& stage : stages_) stage.resources.samplers_stale = true;
    if (!heaps_.ReplaceSamplerHeap() || !AssignSamplers(shaders)) {
      QEL_LOG_ERROR(log::gpu,
                    "Failed to create a new bindless sampler descriptor heap after an overflow of "
                    "the previous one");
      return false;
    }
  }
  for (const ShaderStage stage : kStages) {
    if (!UploadDescriptorIndices(stages_[stage], shaders[stage])) return false;
    state.SetRootConstantBuffer(layout.descriptor_indices[stage],
                                stages_[stage].descriptor_indices.address);
  }

  // The root table spans an SRV and the UAV after it, so this picks the start of a pair. While the
  // buffer is writable, its SRV has to be the null one.
  const auto shared_memory = shared_memory_is_uav ? SystemBindlessView::kNullRawSRV
                                                  : SystemBindlessView::kSharedMemoryRawSRV;
  state.SetRootTable(layout.shared_memory, heaps_.GetView(static_cast<u32>(shared_memory)).gpu);
  // Read only after AssignSamplers, which may have replaced the heap.
  state.SetRootTable(layout.sampler_heap, heaps_.GetSampler(0).gpu);
  state.SetRootTable(layout.view_heap, heaps_.GetView(0).gpu);
  return true;
}

bool BindlessResourceBindings::AssignSamplers(const StageShaders& shaders) {
  for (const ShaderStage index : kStages) {
    Stage& stage = stages_[index];
    if (!stage.resources.samplers_stale || !BindingCounts::Of(shaders[index]).samplers) continue;
    stage.sampler_indices.clear();
    for (const auto parameters : stage.resources.samplers()) {
      const auto slot = heaps_.FindOrAllocateSampler(parameters.value());
      if (!slot) return false;
      // Equal parameters share one slot, so the descriptor is written only when the slot is new.
      if (slot->is_new) texture_cache_.WriteSampler(parameters, heaps_.GetSampler(slot->index).cpu);
      stage.sampler_indices.push_back(slot->index);
    }
    stage.resources.samplers_stale = false;
    // The uploaded buffer contains the old sampler indices.
    stage.descriptor_indices.up_to_date = false;
  }
  return true;
}

bool BindlessResourceBindings::UploadDescriptorIndices(Stage& stage, const D3D12Shader* shader) {
  const BindingCounts counts = BindingCounts::Of(shader);
  const u32 total = counts.textures + counts.samplers;
  const auto layout_ids = total
                              ? std::array{shader->texture_layout_id(), shader->sampler_layout_id()}
                              : std::array<u64, 2>{};
  // Any buffer serves a shader without bindings.
  const bool changed = total && (layout_ids != stage.uploaded_layout_ids ||
                                 (counts.textures && stage.resources.textures_stale));
  // A stale flag alone is no reason to upload for a shader without textures, hence the check of
  // the count above.
  if (stage.descriptor_indices.up_to_date && !changed) return true;

  // Constant buffers are read in rows of four 32-bit values, so two rows take 2 * 4 * 4 = 32
  // bytes.
  auto* indices = reinterpret_cast<u32*>(constants_.Allocate(
      stage.descriptor_indices, GetDescriptorIndexRowCount(total) * 4 * sizeof(u32)));
  if (!indices) return false;
  stage.uploaded_layout_ids = layout_ids;
  stage.resources.textures_stale = false;
  if (!shader) return true;
  for (const ShaderTextureBinding& texture : shader->GetTextureBindingsAfterTranslation()) {
    // The shader's texture ranges begin at kBindlessTextureRangeStart, so the third view after
    // that start has index 2. Sampler indices need no such shift, as their range begins with the
    // heap.
    indices[texture.bindless_descriptor_index] =
        texture_cache_.GetActiveTextureBindlessSRVIndex(texture) - kBindlessTextureRangeStart;
  }
  const auto& samplers = shader->GetSamplerBindingsAfterTranslation();
  for (std::size_t i = 0; i < samplers.size(); ++i)
    indices[samplers[i].bindless_descriptor_index] = stage.sampler_indices[i];
  return true;
}

void BindfulResourceBindings::BeginFrame() {
  // With no heap remembered, the next allocation counts as a change of heap, which makes both
  // stages write their tables again.
  view_heap_index_ = sampler_heap_index_ = BindfulHeaps::kNoHeap;
}

bool BindfulResourceBindings::Update(const StageShaders& shaders, const RootLayout& layout,
                                     bool shared_memory_is_uav, CommandState& state) {
  for (const ShaderStage stage : kStages)
    stages_[stage].resources.Track(shaders[stage], command_processor_.texture_cache());
  if (!UpdateViews(shaders) || !UpdateSamplers(shaders)) return false;

  state.SetRootTable(layout.shared_memory, shared_memory_tables_[shared_memory_is_uav]);
  for (const ShaderStage stage : kStages) {
    if (layout.textures[stage] != RootLayout::kAbsent)
      state.SetRootTable(layout.textures[stage], stages_[stage].texture_table);
    if (layout.samplers[stage] != RootLayout::kAbsent)
      state.SetRootTable(layout.samplers[stage], stages_[stage].sampler_table);
  }
  return true;
}

bool BindfulResourceBindings::UpdateViews(const StageShaders& shaders) {
  const bool with_edram =
      command_processor_.render_target_cache().GetPath() == RenderTargetPath::kRov;
  // The request names two sizes: what is stale, for staying in the current heap, and everything,
  // for moving to another. With 2 unchanged vertex textures, 3 stale pixel textures and no EDRAM
  // view, these are 3 and 2 * 2 + 5 = 9.
  u32 stale_count = 0;
  u32 full_count = shared_memory_tables_.size() * (with_edram ? 3 : 2);
  for (const ShaderStage stage : kStages) {
    const u32 count = BindingCounts::Of(shaders[stage]).textures;
    if (stages_[stage].resources.textures_stale) stale_count += count;
    full_count += count;
  }
  std::optional<BindfulHeaps::Allocation> views =
      heaps_.RequestViews(view_heap_index_, stale_count, full_count);
  if (!views) {
    QEL_LOG_ERROR(log::gpu, "Failed to allocate view descriptors");
    return false;
  }
  if (std::exchange(view_heap_index_, views->heap_index) != views->heap_index) {
    // Only one view heap can be set at a time, so tables in the previous heap are out of reach and
    // even unchanged ones have to be written here.
    for (Stage& stage : stages_) stage.resources.textures_stale = true;
    WriteSharedMemoryTables(*views, with_edram);
  }

  for (const ShaderStage index : kStages) {
    Stage& stage = stages_[index];
    if (!stage.resources.textures_stale || !BindingCounts::Of(shaders[index]).textures) continue;
    // Taken before the loop, since Take moves next forward. The descriptors follow in binding
    // order, which makes them one table.
    stage.texture_table = views->next.gpu;
    for (const ShaderTextureBinding& texture :
         shaders[index]->GetTextureBindingsAfterTranslation()) {
      command_processor_.texture_cache().WriteActiveTextureBindfulSRV(texture, views->Take().cpu);
    }
    stage.resources.textures_stale = false;
  }
  return true;
}

void BindfulResourceBindings::WriteSharedMemoryTables(BindfulHeaps::Allocation& views,
                                                      bool with_edram) {
  ID3D12Device* device = command_processor_.device();
  const D3D12SharedMemory& shared_memory = command_processor_.shared_memory();
  for (const bool writable : {false, true}) {
    // The order SRV, UAV, EDRAM has to match offsets 0, 1 and 2 of the table in the root
    // signature, whichever of the first two is null.
    shared_memory_tables_[writable] = views.next.gpu;
    // The buffer is in one state at a time, so the other view is null.
    if (writable) {
      ui::d3d12::util::CreateBufferRawSRV(device, views.Take().cpu, nullptr, 0);
      shared_memory.WriteRawUAVDescriptor(views.Take().cpu);
    } else {
      shared_memory.WriteRawSRVDescriptor(views.Take().cpu);
      ui::d3d12::util::CreateBufferRawUAV(device, views.Take().cpu, nullptr, 0);
    }
    if (with_edram)
      command_processor_.render_target_cache().WriteEdramUintPow2UAVDescriptor(views.Take().cpu, 2);
  }
}

bool BindfulResourceBindings::UpdateSamplers(const StageShaders& shaders) {
  u32 stale_count = 0;
  u32 full_count = 0;
  for (const ShaderStage stage : kStages) {
    const u32 count = BindingCounts::Of(shaders[stage]).samplers;
    if (stages_[stage].resources.samplers_stale) stale_count += count;
    full_count += count;
  }
  // Samplers have no shared tables, so without any in use there is nothing to allocate and the
  // current heap stays.
  if (!full_count) return true;
  std::optional<BindfulHeaps::Allocation> samplers =
      heaps_.RequestSamplers(sampler_heap_index_, stale_count, full_count);
  if (!samplers) {
    QEL_LOG_ERROR(log::gpu, "Failed to allocate sampler descriptors");
    return false;
  }
  if (std::exchange(sampler_heap_index_, samplers->heap_index) != samplers->heap_index) {
    // As with views, a new heap needs the samplers of both stages, which full_count has made room
    // for.
    for (Stage& stage : stages_) stage.resources.samplers_stale = true;
  }

  for (const ShaderStage index : kStages) {
    Stage& stage = stages_[index];
    if (!stage.resources.samplers_stale || !BindingCounts::Of(shaders[index]).samplers) continue;
    stage.sampler_table = samplers->next.gpu;
    for (const auto parameters : stage.resources.samplers()) {
      command_processor_.texture_cache().WriteSampler(parameters, samplers->Take().cpu);
    }
    stage.resources.samplers_stale = false;
  }
  return true;
}

}  // namespace qel::graphics::d3d12
