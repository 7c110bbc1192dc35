/*
 * Copies resolved samples from the EDRAM buffer to guest memory with a compute shader chosen for
 * each resolve. Initialize builds one pipeline per shader index, in the variant that fits the
 * resolution scale. Copy gets the shader, its constants and the group counts from the resolve
 * description, secures the destination, binds both views, dispatches, and then reports what was
 * written. The destination must be requested before it is used, because the scaled path works on a
 * current range that the request selects.
 */
#include "graphics/d3d12/render_target/resolve_copy_pass.h"

#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "shaders/resolve_fast_32bpp.h"
#include "shaders/resolve_fast_32bpp_4x.h"
#include "shaders/resolve_fast_32bpp_4x_scaled.h"
#include "shaders/resolve_fast_32bpp_scaled.h"
#include "shaders/resolve_fast_64bpp.h"
#include "shaders/resolve_fast_64bpp_4x.h"
#include "shaders/resolve_fast_64bpp_4x_scaled.h"
#include "shaders/resolve_fast_64bpp_scaled.h"
#include "shaders/resolve_full_128bpp.h"
#include "shaders/resolve_full_128bpp_scaled.h"
#include "shaders/resolve_full_16bpp.h"
#include "shaders/resolve_full_16bpp_scaled.h"
#include "shaders/resolve_full_32bpp.h"
#include "shaders/resolve_full_32bpp_scaled.h"
#include "shaders/resolve_full_64bpp.h"
#include "shaders/resolve_full_64bpp_scaled.h"
#include "shaders/resolve_full_8bpp.h"
#include "shaders/resolve_full_8bpp_scaled.h"

namespace qel::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// These are indices into the root signature, so they must follow the order in which Initialize
// lists its parameters.
enum RootParameter : u32 { kConstants, kDest, kSource };

// By draw_util::ResolveCopyShaderIndex, unscaled and scaled.
constexpr std::span<const u32> kShaders[][2] = {
    {shaders::resolve_fast_32bpp, shaders::resolve_fast_32bpp_scaled},
    {shaders::resolve_fast_32bpp_4x, shaders::resolve_fast_32bpp_4x_scaled},
    {shaders::resolve_fast_64bpp, shaders::resolve_fast_64bpp_scaled},
    {shaders::resolve_fast_64bpp_4x, shaders::resolve_fast_64bpp_4x_scaled},
    {shaders::resolve_full_8bpp, shaders::resolve_full_8bpp_scaled},
    {shaders::resolve_full_16bpp, shaders::resolve_full_16bpp_scaled},
    {shaders::resolve_full_32bpp, shaders::resolve_full_32bpp_scaled},
    {shaders::resolve_full_64bpp, shaders::resolve_full_64bpp_scaled},
    {shaders::resolve_full_128bpp, shaders::resolve_full_128bpp_scaled},
};
// This checks only the number of rows. Their order has to be kept by hand, because one index
// selects the shader here, its properties in kResolveCopyShaders and its pipeline.
static_assert(std::size(kShaders) == draw_util::kResolveCopyShaders.size());

}  // namespace

bool ResolveCopyPass::Initialize() {
  root_signature_ =
      context_.CreateRootSignature({{util::RootConstants(0, constant_count()),
                                     util::RootTable(kRangeU0), util::RootTable(kRangeT[0])}});
  if (!CheckCreated(root_signature_, "the resolve copy root signature")) return false;

  for (std::size_t i = 0; i < pipelines_.size(); ++i) {
    const char* name = draw_util::kResolveCopyShaders[i].debug_name;
    // The bool picks the column, 0 for unscaled and 1 for scaled, so just one variant of each
    // shader is compiled.
    pipelines_[i] = context_.CreateComputePipeline(root_signature_.Get(),
                                                   kShaders[i][context_.options.is_scaled()], name);
    if (!CheckCreated(pipelines_[i], fmt::format("{} resolve copy pipeline", name))) return false;
  }
  return true;
}

// The view of scaled memory begins at the destination, so the base address is left out.
u32 ResolveCopyPass::constant_count() const {
  // The bool subtracts as 1 and so drops the last word of the struct, which is why the base
  // address must remain its last member. The root signature and the upload in Copy both take their
  // count from here and so agree.
  return sizeof(draw_util::ResolveCopyShaderConstants) / sizeof(u32) - context_.options.is_scaled();
}

bool ResolveCopyPass::Copy(const draw_util::ResolveInfo& info, D3D12SharedMemory& shared_memory,
                           D3D12TextureCache& texture_cache) {
  const RenderTargetOptions& options = context_.options;
  draw_util::ResolveCopyShaderConstants constants;
  u32 groups_x, groups_y;
  const auto index =
      info.GetCopyShader(options.scale_x, options.scale_y, constants, groups_x, groups_y);
  // Checked before the index is used, since kUnknown has no row in the tables.
  if (index == draw_util::ResolveCopyShaderIndex::kUnknown) return false;
  const auto& shader = draw_util::kResolveCopyShaders[static_cast<u32>(index)];

  // Done before any command is recorded, so a failure leaves the command list without a partial
  // copy.
  if (!RequestDestination(info, shared_memory, texture_cache)) {
    QEL_LOG_ERROR(log::gpu,
                  "D3D12RenderTargetCache: Failed to obtain the resolve destination memory region");
    return false;
  }
  const EdramView source =
      shader.source_is_raw ? EdramView::kRawSRV : EdramUintSRV(shader.source_bpe_log2);
  // Only unscaled bindless copies can use a view that the command processor already has. The
  // others need one extra descriptor, which UseDestination fills.
  const bool needs_dest_view = options.is_scaled() || !context_.bindless_resources_used;
  views_.Clear();
  views_.Add(source);
  if (!views_.Commit(needs_dest_view ? 1 : 0)) return false;

  // This has to follow Commit, which provides the extra descriptor that it writes to.
  const auto dest = UseDestination(shader.dest_bpe_log2, shared_memory, texture_cache);
  context_.edram.Transition(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  DeferredCommandList& list = context_.command_processor.deferred_command_list();
  // Setting a root signature discards earlier root arguments, so the tables and constants come
  // after it.
  list.SetComputeRootSignature(root_signature_.Get());
  list.SetComputeRootDescriptorTable(kSource, views_[source]);
  list.SetComputeRootDescriptorTable(kDest, dest);
  list.SetComputeRoot32BitConstants(kConstants, constant_count(), &constants, 0);
  context_.command_processor.SetExternalPipeline(pipelines_[static_cast<u32>(index)].Get());
  context_.Dispatch(groups_x, groups_y);

  // The writes go through a UAV, so whichever memory received them is marked as needing a barrier
  // before its next use.
  if (options.is_scaled()) {
    texture_cache.MarkCurrentScaledResolveRangeUAVWritesCommitNeeded();
  } else {
    shared_memory.MarkUAVWritesCommitNeeded();
  }
  // Textures in this range can now be taken from the resolved data.
  texture_cache.MarkRangeAsResolved(info.copy_dest_extent_start, info.copy_dest_extent_length);
  return true;
}

bool ResolveCopyPass::RequestDestination(const draw_util::ResolveInfo& info,
                                         D3D12SharedMemory& shared_memory,
                                         D3D12TextureCache& texture_cache) const {
  const u32 start = info.copy_dest_extent_start;
  const u32 length = info.copy_dest_extent_length;
  // Also when scaled data goes elsewhere: afterwards the range's pages count as valid, and they may
  // hold more than the texture.
  if (!shared_memory.RequestRange(start, length)) return false;
  // Unscaled copies write into the shared memory itself, so the range requested above is all they
  // need.
  if (!context_.options.is_scaled()) return true;
  // Memory is committed for the written extent alone, but the current range starts at the base,
  // because the shader's addresses are relative to it. With base 0x1000, start 0x1400 and length
  // 0x800, the extent ends at 0x1C00 and the range is 0xC00 long.
  return texture_cache.EnsureScaledResolveMemoryCommitted(start, length) &&
         texture_cache.MakeScaledResolveRangeCurrent(info.copy_dest_base,
                                                     start + length - info.copy_dest_base);
}

D3D12_GPU_DESCRIPTOR_HANDLE ResolveCopyPass::UseDestination(
    u32 element_size_log2, D3D12SharedMemory& shared_memory,
    D3D12TextureCache& texture_cache) const {
  if (context_.options.is_scaled()) {
    // This acts on the range that RequestDestination made current, so no other range may be
    // selected in between.
    texture_cache.TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
    texture_cache.CreateCurrentScaledResolveRangeUintPow2UAV(views_.extra(0).cpu,
                                                             element_size_log2);
    return views_.extra(0).gpu;
  }
  // The transition is needed with both kinds of view below, as neither changes the state of the
  // resource.
  shared_memory.UseAs(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  if (context_.bindless_resources_used) {
    return context_.command_processor
        .GetSharedMemoryUintPow2BindlessUAVHandlePair(element_size_log2)
        .gpu;
  }
  shared_memory.WriteUintPow2UAVDescriptor(views_.extra(0).cpu, element_size_log2);
  return views_.extra(0).gpu;
}

}  // namespace qel::graphics::d3d12
