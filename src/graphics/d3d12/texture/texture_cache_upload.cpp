/*
 * Loads guest texture data on the GPU: compute shaders convert it into a scratch buffer, and
 * copies then move it into the texture. UploadTextureLevels picks the loader for the key, builds
 * the upload plan, lets ConvertLevels record the dispatches and, after a barrier, has CopyLevels
 * record the copies. Both halves take offsets, strides and footprints from the same plan, so the
 * copies read where the shaders wrote. All commands go into the deferred command list, so pushed
 * barriers have to be submitted before the command that relies on them. CreateLoaders has to
 * succeed before any upload.
 */
#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <cstddef>
#include <iterator>
#include <utility>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/deferred_command_list.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/d3d12/texture/texture_upload_plan.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// The order has to match the parameters array in CreateLoaders.
enum RootParameter : u32 { kRootConstants, kRootSource, kRootDest };

// A typed view has at most 2^27 elements.
constexpr u64 kMaxScratchSize = u64{1} << (27 + kLoadDestElementSizeLog2);

void DispatchSlices(DeferredCommandList& list, const TextureUploadPlan::Surface& surface,
                    const LoadShaderInfo& shader, u32 array_size) {
  // A copy, because the offsets advance with each slice, while CopyLevels still needs the plan's
  // offset of the first slice.
  LoadConstants constants = surface.constants;
  list.SetComputeRoot32BitConstants(kRootConstants, sizeof(constants) / sizeof(u32), &constants, 0);
  for (u32 slice = 0; slice < array_size; ++slice) {
    // Only the two offsets differ between slices. The other root constants keep the values set
    // before the loop.
    if (slice) {
      constants.guest_offset += surface.guest_slice_stride;
      constants.host_offset += surface.host_slice_stride;
      list.SetComputeRoot32BitConstants(kRootConstants, 1, &constants.guest_offset,
                                        offsetof(LoadConstants, guest_offset) / sizeof(u32));
      list.SetComputeRoot32BitConstants(kRootConstants, 1, &constants.host_offset,
                                        offsetof(LoadConstants, host_offset) / sizeof(u32));
    }
    // Rounds up so that a partly filled group still runs for the last blocks: if a group covered
    // 32 blocks across, 33 blocks would take 2 groups. The depth is not divided, so it gets one
    // group per block.
    list.Dispatch(
        divide_round_up(constants.size_blocks[0], kLoadGroupWidth * shader.guest_blocks_per_thread),
        divide_round_up(constants.size_blocks[1], kLoadGroupHeight), constants.size_blocks[2]);
  }
}

// Repeats the last columns and rows where the data is smaller than the level.
void CopyLevel(DeferredCommandList& list, const D3D12_TEXTURE_COPY_LOCATION& dest,
               const D3D12_TEXTURE_COPY_LOCATION& source,
               const TextureUploadPlan::LevelSource& area) {
  const D3D12_BOX& whole = area.box;
  // Four passes: the data itself, the missing columns, the missing rows and the corner between
  // them. With a box from 0 to 12 and 4 missing columns, the second pass copies columns 8 to 12 to
  // x = 12, which fills the level up to 16.
  for (const bool below : {false, true}) {
    for (const bool beside : {false, true}) {
      D3D12_BOX box = whole;
      // The strip comes from inside the box, so the missing columns must not outnumber the box's
      // own; the same holds for rows. The unsigned subtraction could wrap otherwise.
      if (beside) box.left = whole.right - area.missing_columns;
      if (below) box.top = whole.bottom - area.missing_rows;
      // If nothing is missing on a side, its strip is empty and the pass is skipped.
      if (box.left == box.right || box.top == box.bottom) continue;
      list.CopyTextureRegion(&dest, beside ? whole.right - whole.left : 0,
                             below ? whole.bottom - whole.top : 0, 0, &source, &box);
    }
  }
}

void CopyLevels(DeferredCommandList& list, const TextureUploadPlan& plan, const TextureKey& key,
                ID3D12Resource* scratch_buffer, ID3D12Resource* texture) {
  for (const TextureUploadPlan::Surface& surface : plan.surfaces()) {
    // Levels of one surface share its footprint and offset, and only the box from GetLevelSource
    // tells them apart.
    for (u32 level = surface.first_level; level <= surface.last_level; ++level) {
      const TextureUploadPlan::LevelSource area = plan.GetLevelSource(level);
      for (u32 slice = 0; slice < key.array_size(); ++slice) {
        // By default, Direct3D 12 wants the offset of a placed footprint to be a multiple of 512
        // bytes, so the plan's host offsets and slice strides have to keep to that.
        const D3D12_TEXTURE_COPY_LOCATION source = {
            .pResource = scratch_buffer,
            .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
            .PlacedFootprint = {surface.constants.host_offset + slice * surface.host_slice_stride,
                                surface.footprint}};
        // Subresources run through all levels of a slice before the next slice: with mip_max_level
        // 3, level 1 of slice 2 is 1 + 2 * 4 = 9.
        const D3D12_TEXTURE_COPY_LOCATION dest = {
            .pResource = texture,
            .Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
            .SubresourceIndex = level + slice * (key.mip_max_level + 1)};
        CopyLevel(list, dest, source, area);
      }
    }
  }
}

}  // namespace

bool D3D12TextureCache::CreateLoaders() {
  // The source and the destination have separate tables, so ConvertLevels can change the source
  // between surfaces and leave the destination set.
  const D3D12_DESCRIPTOR_RANGE source = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_DESCRIPTOR_RANGE dest = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::RootConstants(0, sizeof(LoadConstants) / sizeof(u32)), util::RootTable(source),
      util::RootTable(dest)};
  load_root_signature_ =
      util::CreateRootSignature(command_processor_.provider(), {std::size(parameters), parameters});
  if (!load_root_signature_) {
    QEL_LOG_ERROR(log::gpu,
                  "D3D12TextureCache: Failed to create the texture loading root signature");
    return false;
  }

  for (const LoadShaderInfo& info : GetLoadShaders()) {
    const u32 number = static_cast<u32>(info.shader);
    const auto create = [&](ComPtr<ID3D12PipelineState>& pipeline, std::span<const u32> code,
                            const char* kind) {
      pipeline = util::CreateComputePipeline(command_processor_.device(), code.data(),
                                             code.size_bytes(), load_root_signature_.Get());
      if (pipeline) return true;
      QEL_LOG_ERROR(
          log::gpu,
          "D3D12TextureCache: Failed to create the {}texture loading pipeline for shader {}", kind,
          number);
      return false;
    };
    Loader& loader = loaders_[number];
    // Keeps a pointer, so the shader table has to outlive the cache.
    loader.info = &info;
    if (!create(loader.pipeline, info.code, "")) return false;
    // Missing scaled code is not an error. The scaled pipeline stays null, and SupportsScaledLoad
    // and UploadTextureLevels then turn down scaled loads with this shader.
    if (IsDrawResolutionScaled() && !info.scaled_code.empty() &&
        !create(loader.scaled_pipeline, info.scaled_code, "resolution-scaled ")) {
      return false;
    }
  }
  return true;
}

const D3D12TextureCache::Loader* D3D12TextureCache::GetLoader(const TextureKey& key) const {
  const HostTextureFormat host = GetHostFormat(key);
  const LoadShader shader = key.signed_separate ? host.signed_load : host.load;
  // The index is the shader number, by which CreateLoaders filled the array. A format without a
  // shader for this kind of data gets null.
  return shader == LoadShader::kNone ? nullptr : &loaders_[static_cast<u32>(shader)];
}

// A false return leaves the texture's contents and state as they were, because every failure comes
// before its transition and copies. Dispatches into the scratch buffer may already be recorded by
// then.
bool D3D12TextureCache::UploadTextureLevels(Texture& base_texture, bool load_base, bool load_mips) {
  D3D12Texture& texture = static_cast<D3D12Texture&>(base_texture);
  const TextureKey& key = texture.key();
  const Loader* const loader = GetLoader(key);
  if (!loader || (key.scaled_resolve && !loader->scaled_pipeline)) return false;
  const TextureUploadPlan plan(key, texture.guest_layout(), GetHostFormat(key), *loader->info,
                               draw_resolution_scale_x(), draw_resolution_scale_y(), load_base,
                               load_mips);
  // A typed element has at most 16 bytes, so the limit is at most 2^31 bytes and the later casts
  // of the size to u32 lose nothing.
  if (plan.scratch_size() > kMaxScratchSize) return false;

  D3D12_RESOURCE_STATES scratch_state = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
  ID3D12Resource* const scratch_buffer = command_processor_.RequestScratchGPUBuffer(
      static_cast<u32>(plan.scratch_size()), scratch_state);
  if (!scratch_buffer) return false;
  const bool converted = ConvertLevels(texture, *loader, plan, scratch_buffer);
  if (converted) {
    texture.MarkUsed();
    texture.TransitionTo(D3D12_RESOURCE_STATE_COPY_DEST);
    // Leaving the UAV state also makes the copies wait for the shader writes, so no separate UAV
    // barrier is needed.
    command_processor_.PushTransitionBarrier(scratch_buffer, scratch_state,
                                             D3D12_RESOURCE_STATE_COPY_SOURCE);
    scratch_state = D3D12_RESOURCE_STATE_COPY_SOURCE;
    command_processor_.SubmitBarriers();
    CopyLevels(command_processor_.deferred_command_list(), plan, key, scratch_buffer,
               texture.resource());
  }
  // Reached after a failed conversion too, since the buffer has to be given back either way. The
  // state passed is the one it was left in: copy source after copies, otherwise still a UAV.
  command_processor_.ReleaseScratchGPUBuffer(scratch_buffer, scratch_state);
  return converted;
}

bool D3D12TextureCache::ConvertLevels(const Texture& texture, const Loader& loader,
                                      const TextureUploadPlan& plan,
                                      ID3D12Resource* scratch_buffer) {
  // All at once: a later request could switch heaps under the tables that are already set.
  DescriptorHandlePair views[3];
  const auto& [dest_view, base_view, mips_view] = views;
  const bool is_scaled = texture.key().scaled_resolve;
  // Base and mips are separate ranges of scaled memory and take a view each. Shared memory needs
  // one view for both, or none of its own in bindless mode; views that were not requested must not
  // be used.
  const u32 source_view_count = is_scaled ? 2 : bindless_resources_used_ ? 0 : 1;
  if (!command_processor_.RequestOneUseSingleViewDescriptors(1 + source_view_count, views)) {
    return false;
  }

  DeferredCommandList& list = command_processor_.deferred_command_list();
  command_processor_.SetExternalPipeline(
      (is_scaled ? loader.scaled_pipeline : loader.pipeline).Get());
  // Has to come before the tables and constants, because a change of root signature invalidates
  // the root arguments set earlier.
  list.SetComputeRootSignature(load_root_signature_.Get());
  // One view spans the whole scratch buffer, and host_offset in the constants tells each dispatch
  // where to write.
  util::CreateBufferTypedUAV(command_processor_.device(), dest_view.cpu, scratch_buffer,
                             GetUintPow2Format(kLoadDestElementSizeLog2),
                             static_cast<u32>(plan.scratch_size() >> kLoadDestElementSizeLog2));
  list.SetComputeRootDescriptorTable(kRootDest, dest_view.gpu);

  const u32 element_size_log2 = loader.info->source_element_size_log2;
  if (!is_scaled) BindSharedMemorySource(base_view, element_size_log2);
  // An empty optional differs from both true and false, so the first surface always binds its
  // source. Later ones bind only on a change between base and mips.
  std::optional<bool> bound_mips;
  for (const TextureUploadPlan::Surface& surface : plan.surfaces()) {
    // The GPU reads descriptors when the commands run, so writing the mips view over the base view
    // would also change the dispatches already recorded for the base.
    if (is_scaled && std::exchange(bound_mips, surface.is_mips) != surface.is_mips &&
        !BindScaledSource(texture, surface.is_mips, surface.is_mips ? mips_view : base_view,
                          element_size_log2)) {
      return false;
    }
    // Binding a source can push barriers, which have to be in the list before the dispatch that
    // reads it.
    command_processor_.SubmitBarriers();
    DispatchSlices(list, surface, *loader.info, texture.key().array_size());
  }
  return true;
}

// Bindless mode has a permanent view and ignores `view`.
void D3D12TextureCache::BindSharedMemorySource(const DescriptorHandlePair& view,
                                               u32 element_size_log2) {
  shared_memory_.UseAs(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE |
                       D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE |
                       D3D12_RESOURCE_STATE_INDEX_BUFFER);
  if (!bindless_resources_used_) {
    shared_memory_.WriteUintPow2SRVDescriptor(view.cpu, element_size_log2);
  }
  command_processor_.deferred_command_list().SetComputeRootDescriptorTable(
      kRootSource,
      bindless_resources_used_
          ? command_processor_.GetSharedMemoryUintPow2BindlessSRVHandlePair(element_size_log2).gpu
          : view.gpu);
}

bool D3D12TextureCache::BindScaledSource(const Texture& texture, bool is_mips,
                                         const DescriptorHandlePair& view, u32 element_size_log2) {
  const auto [start, length] = texture.GetRange(is_mips ? Texture::kMips : Texture::kBase);
  // The element size doubles as the length alignment, so the range ends on a whole element of the
  // view: with a log2 of 4, a scaled length of 100 bytes becomes 112, unless the space ends first.
  if (!scaled_resolve_memory_->MakeRangeCurrent(start, length, element_size_log2)) return false;
  // This call and the next work on whichever range was made current last, so no other range may be
  // made current in between.
  scaled_resolve_memory_->TransitionCurrentRange(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  scaled_resolve_memory_->CreateCurrentRangeSRV(view.cpu, element_size_log2);
  command_processor_.deferred_command_list().SetComputeRootDescriptorTable(kRootSource, view.gpu);
  return true;
}

}  // namespace qel::graphics::d3d12
