/*
 * Tracks the guest's EDRAM for draws and resolves along one of two paths, chosen once in
 * Initialize and told apart afterwards by whether the host passes exist. With host render targets,
 * a draw runs its transfers and then binds its targets, and a resolve writes the owned areas back
 * into the EDRAM buffer before copying out of it. On the interlock path draws write that buffer
 * directly, so the code manages barriers and tile ownership instead. Everything but the format and
 * limit queries goes through the passes, so Initialize must have succeeded first.
 */
#include "graphics/d3d12/render_target/render_target_cache.h"

#include <qel/logging.h>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/render_target/dump_pass.h"
#include "graphics/d3d12/render_target/edram_clear_pass.h"
#include "graphics/d3d12/render_target/formats.h"
#include "graphics/d3d12/render_target/resolve_copy_pass.h"
#include "graphics/d3d12/render_target/transfer_pass.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/pipeline/render_target/flags.h"

namespace qel::graphics::d3d12 {

// All that Initialize creates.
struct D3D12RenderTargetCache::Passes {
  // Members are constructed in the order of declaration, so the binder has to stay ahead of the
  // transfer pass, which is constructed from it.
  struct HostTargets {
    explicit HostTargets(const PassContext& context)
        : factory(context),
          binder(context.command_processor),
          transfer(context, binder),
          dump(context) {}

    RenderTargetFactory factory;
    RenderTargetBinder binder;
    TransferPass transfer;
    DumpPass dump;
  };

  Passes(D3D12CommandProcessor& command_processor, const RenderTargetOptions& options,
         bool bindless_resources_used)
      : edram(command_processor),
        context{command_processor, options, edram, bindless_resources_used} {}

  bool Initialize() {
    const RenderTargetOptions& options = context.options;
    // The buffer is sized by the product of the scales, so 2 by 2 passes 4.
    if (!edram.Initialize(options.scale_x * options.scale_y) || !resolve_copy.Initialize()) {
      return false;
    }
    // Returning here leaves `host` null, which the methods of the cache take as the sign of the
    // interlock path.
    if (options.path == RenderTargetPath::kRov) {
      edram_clear = std::make_unique<EdramClearPass>(context);
      return edram_clear->Initialize();
    }
    host = std::make_unique<HostTargets>(context);
    return host->binder.Initialize(host->factory) && host->transfer.Initialize() &&
           host->dump.Initialize();
  }

  EdramBuffer edram;
  // This sits between the buffer, which it is built from, and the resolve copy pass, whose
  // initializer uses it. The pass keeps a reference to it, so a Passes object must stay at one
  // address.
  const PassContext context;
  ResolveCopyPass resolve_copy{context};
  std::unique_ptr<HostTargets> host;            // kRtv only
  std::unique_ptr<EdramClearPass> edram_clear;  // kRov only
};

D3D12RenderTargetCache::D3D12RenderTargetCache(const RegisterFile& register_file,
                                               const memory::Memory& memory, u32 scale_x,
                                               u32 scale_y,
                                               D3D12CommandProcessor& command_processor,
                                               bool bindless_resources_used)
    : RenderTargetCache(register_file, memory, scale_x, scale_y),
      command_processor_(command_processor),
      bindless_resources_used_(bindless_resources_used) {}

// Defined here because destroying the unique_ptr needs the complete Passes type, which the header
// only declares.
D3D12RenderTargetCache::~D3D12RenderTargetCache() = default;

bool D3D12RenderTargetCache::Initialize() {
  options_ = RenderTargetOptions::Choose(command_processor_.provider(), scale_x(), scale_y());
  auto passes = std::make_unique<Passes>(command_processor_, options_, bindless_resources_used_);
  if (!passes->Initialize()) return false;
  // Moving the pointer leaves the object where it is, so the references between its passes stay
  // valid. Nothing is stored until all of them have initialized.
  passes_ = std::move(passes);
  return true;
}

DXGI_FORMAT D3D12RenderTargetCache::GetColorDrawDXGIFormat(
    xenos::ColorRenderTargetFormat format) const {
  return GetHostColorFormat(format, options_.use_gamma_as_unorm16).draw;
}

DXGI_FORMAT D3D12RenderTargetCache::GetDepthDXGIFormat(xenos::DepthRenderTargetFormat format) {
  return GetHostDepthFormat(format).depth_stencil;
}

u32 D3D12RenderTargetCache::GetMaxRenderTargetWidth() const {
  return D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;
}

u32 D3D12RenderTargetCache::GetMaxRenderTargetHeight() const {
  return D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;
}

// Needs the host passes, which do not exist on the interlock path.
std::unique_ptr<RenderTarget> D3D12RenderTargetCache::CreateRenderTarget(EdramSurfaceKey key) {
  return passes_->host->factory.Create(key, GetRenderTargetHeight(key.pitch_tiles, key.msaa));
}

bool D3D12RenderTargetCache::IsHostDepthEncodingDifferent(
    xenos::DepthRenderTargetFormat format) const {
  // The host holds the guest's exact kD24FS8 values only if the pixel shader converts them. For
  // the other format that depends on the exact D24S8 option.
  return format == xenos::DepthRenderTargetFormat::kD24FS8
             ? !options_.use_depth_float24_convert_in_ps
             : !options_.has_exact_d24s8;
}

bool D3D12RenderTargetCache::IsInUse(const RenderTarget& target) const {
  // Some are drawn only every few frames, such as the distant parts of a shadow.
  constexpr u64 kKeptMs = 500;
  const auto& used = static_cast<const D3D12RenderTarget&>(target);
  // The target is kept if the GPU may still use it, if it was used in this frame or the one
  // before, or if its last use is under 500 ms old. With frame 10 completed and 12 current, last
  // use in 11 keeps it by either frame test, while last use in 10 leaves it to the time: used at
  // 1000 ms, it is released from 1500 ms on.
  return used.last_used_frame() > command_processor_.completed_frame() ||
         used.last_used_frame() + 1 >= command_processor_.current_frame() ||
         used.last_used_time_ms() + kKeptMs >
             command_processor_.texture_cache().current_submission_time_ms();
}

void D3D12RenderTargetCache::BeginSubmission() {
  const bool had_writes = passes_->edram.BeginSubmission();
  // A new command list starts with no render targets bound, so the binder must not skip a binding
  // it remembers from the previous one.
  if (passes_->host) {
    passes_->host->binder.Forget();
  } else if (had_writes) {
    ForgetTileOwnership();
  }
}

void D3D12RenderTargetCache::CompletedSubmissionUpdated() {
  if (passes_->host) passes_->host->transfer.CompletedSubmissionUpdated();
}

// After a barrier no earlier write can conflict, so ownership starts afresh.
void D3D12RenderTargetCache::CommitEdramBufferWrites(EdramModification level) {
  if (passes_->edram.CommitWrites(level)) ForgetTileOwnership();
}

void D3D12RenderTargetCache::RequestInterlockBarrier() {
  CommitEdramBufferWrites(EdramModification::kOrdered);
}

bool D3D12RenderTargetCache::Update(bool is_rasterization_done,
                                    reg::RB_DEPTHCONTROL normalized_depth_control,
                                    u32 normalized_color_mask, const Shader& vertex_shader) {
  Passes::HostTargets* host = passes_->host.get();
  if (!host) {
    // This comes first because it may forget the ownership, which must include this draw's.
    passes_->edram.Transition(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
    CommitEdramBufferWrites(EdramModification::kUnordered);
  }
  // A failure returns before any transfer is recorded or any write is marked.
  if (!RenderTargetCache::Update(is_rasterization_done, normalized_depth_control,
                                 normalized_color_mask, vertex_shader)) {
    return false;
  }
  if (host) {
    // The transfer pass shares the binder and may bind targets of its own, so the targets of the
    // draw are bound last.
    host->transfer.ApplyTransfersAndClears(bound_render_targets(), draw_transfers());
    host->binder.BindRenderTargets(bound_render_targets());
  } else {
    // Marked after the barrier above, so that this draw's writes count as pending for the next
    // commit and not for its own.
    passes_->edram.MarkModified(EdramModification::kOrdered);
  }
  return true;
}

bool D3D12RenderTargetCache::Resolve(const memory::Memory& memory, D3D12SharedMemory& shared_memory,
                                     D3D12TextureCache& texture_cache,
                                     draw_util::ResolveInfo& info) {
  // False on the interlock path whatever the flag says, since the flag concerns how host render
  // targets store these formats.
  const bool is_fixed_truncated =
      passes_->host && !FLAGS_snorm16_render_target_full_range_storage_();
  if (!draw_util::GetResolveInfo(register_file(), memory, scale_x(), scale_y(), is_fixed_truncated,
                                 is_fixed_truncated, info)) {
    return false;
  }
  // An empty area succeeds with nothing copied or cleared.
  if (info.coordinate_info.width_div_8 == 0 || info.height_div_8 == 0) return true;

  // While there is no video memory for its destination, which the texture cache has reported, a
  // resolve only clears.
  u32& length = info.copy_dest_extent_length;
  // `length` refers into `info`, so the caller sees the zero too. If the shared memory request is
  // what fails, the length stays, and Copy meets the same request and reports the failure.
  if (texture_cache.IsDrawResolutionScaled() &&
      shared_memory.RequestRange(info.copy_dest_extent_start, length) &&
      !texture_cache.EnsureScaledResolveMemoryCommitted(info.copy_dest_extent_start, length)) {
    length = 0;
  }
  // Stays true when the copy is skipped, so the result then depends on the clear alone.
  bool copied = true;
  if (length != 0) {
    // The copy reads the EDRAM buffer, so what host render targets own must be written there
    // first. Failing here also skips the clear, which leaves the source contents intact.
    if (passes_->host && !DumpResolveArea(info)) {
      QEL_LOG_ERROR(log::gpu,
                    "D3D12RenderTargetCache: Failed to dump host render targets for resolve");
      return false;
    }
    copied = passes_->resolve_copy.Copy(info, shared_memory, texture_cache);
  }
  // The clear comes after the copy because it overwrites the source. It is the left operand so
  // that it runs even when the copy has failed.
  return ClearResolveArea(info) && copied;
}

bool D3D12RenderTargetCache::DumpResolveArea(const draw_util::ResolveInfo& info) {
  const draw_util::ResolveEdramInfo source = info.source_edram_info();
  TileArea area{.pitch = source.pitch_tiles};
  draw_util::GetResolveEdramTileSpan(source, info.coordinate_info, info.height_div_8, area.base,
                                     area.row_length, area.rows);
  // Both ways of dumping below work from this same list, which is refilled for each resolve.
  CollectOwnedRects(area, owned_rects_);
  DumpPass& dump = passes_->host->dump;
  // The direct attempt is made only with the flag set, and if it returns false the ordinary dump
  // takes over.
  return (FLAGS_direct_host_resolve_storage_() && dump.TryDirectHostResolve(area, owned_rects_)) ||
         dump.DumpHostRenderTargets(area, owned_rects_);
}

bool D3D12RenderTargetCache::ClearResolveArea(const draw_util::ResolveInfo& info) {
  if (!info.IsClearingDepth() && !info.IsClearingColor()) return true;

  if (!passes_->host) {
    passes_->edram.Transition(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
    // Draws mark their writes as kOrdered, so committing at that level keeps the clear from
    // overlapping them.
    CommitEdramBufferWrites(EdramModification::kOrdered);
    return passes_->edram_clear->Clear(info);
  }
  // A false result means there is nothing to clear in host render targets, which still counts as
  // success.
  if (PrepareHostRenderTargetsResolveClear(info, resolve_clear_)) {
    // Depth comes first, then color, both as 64 bits so that a 64 bpp clear color fits.
    const u64 values[] = {info.rb_depth_clear, info.color_clear_value()};
    const TransferPass::Clear clear{resolve_clear_.rect, values};
    passes_->host->transfer.ApplyTransfersAndClears(resolve_clear_.render_targets,
                                                    resolve_clear_.transfers, &clear);
  }
  return true;
}

void D3D12RenderTargetCache::WriteEdramRawSRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) {
  passes_->edram.CopyView(EdramView::kRawSRV, handle);
}

void D3D12RenderTargetCache::WriteEdramRawUAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle) {
  passes_->edram.CopyView(EdramView::kRawUAV, handle);
}

void D3D12RenderTargetCache::WriteEdramUintPow2SRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                             u32 element_size_log2) {
  // For other element sizes the descriptor at `handle` is left as it was.
  if (!IsEdramElementSize(element_size_log2)) return;
  passes_->edram.CopyView(EdramUintSRV(element_size_log2), handle);
}

void D3D12RenderTargetCache::WriteEdramUintPow2UAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                             u32 element_size_log2) {
  if (!IsEdramElementSize(element_size_log2)) return;
  passes_->edram.CopyView(EdramUintUAV(element_size_log2), handle);
}

}  // namespace qel::graphics::d3d12
