/*
 * Draws rectangles that sample the former owners of EDRAM tiles into the new owners, then runs the
 * clears. ApplyTransfersAndClears fixes the order: it saves host depth that a target would read
 * from itself, queues the first transitions, requests the source views, and then handles one
 * target after another. TransferInto turns the transfers of a target into keyed entries, sorts
 * them so that equal batches are adjacent, and has DrawBatch draw each batch. The steps hand
 * rectangles to each other in rects_, which must be refilled before each use.
 */
#include "graphics/d3d12/render_target/transfer_pass.h"

#include <algorithm>
#include <cstring>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/occlusion_queries.h"

namespace qel::graphics::d3d12 {
namespace {

using Transfers = RenderTargetCache::Transfers;

// 2 MiB. A rectangle takes 48 bytes, six vertices of two floats, so a page has room for 43690 of
// them.
constexpr u64 kVertexPageSize = 2 << 20;
// One viewport serves targets of all sizes.
constexpr i32 kViewportSize = D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;

struct Vertex {
  float x;
  float y;
};
using RectVertices = std::array<Vertex, 6>;

// Maps pixel edges to clip space for the fixed viewport of 16384 pixels: 0 becomes -1, 4096
// becomes -0.5 and 16384 becomes 1. Y is negated because clip space points up while pixel rows go
// down. The divisor is a power of two, so the results are exact and rectangles that share an edge
// leave no gap.
RectVertices MakeVertices(const D3D12_RECT& rect) {
  const auto to_clip = [](i32 pixels) {
    return static_cast<float>(pixels) * 2 / kViewportSize - 1;
  };
  const float x0 = to_clip(rect.left), x1 = to_clip(rect.right);
  const float y0 = -to_clip(rect.top), y1 = -to_clip(rect.bottom);
  return {{{x0, y0}, {x1, y0}, {x0, y1}, {x0, y1}, {x1, y0}, {x1, y1}}};
}

// Finds the mode by its properties, and its index in kTransferModes is the enum value. A depth
// source with depth output and a host depth gives index 7, kDepthAndHostDepthToDepth. The table
// pairs host depth with depth output only, so source_host_depth must be null for the other
// outputs.
TransferPipelineKey MakeKey(const RenderTarget& dest, const OwnershipTransfer& transfer,
                            TransferOutput output) {
  const EdramSurfaceKey source = transfer.source->key();
  const RenderTarget* host_depth = transfer.source_host_depth;
  const auto mode = std::ranges::find_if(kTransferModes, [&](const TransferModeInfo& info) {
    return info.source_is_depth == static_cast<bool>(source.is_depth) && info.output == output &&
           info.has_host_depth == (host_depth != nullptr);
  });
  TransferPipelineKey key{.dest_msaa_samples = dest.key().msaa,
                          .dest_resource_format = dest.key().resource_format,
                          .source_msaa_samples = source.msaa,
                          .source_resource_format = source.resource_format,
                          .host_depth_source_is_copy = host_depth == &dest,
                          .mode = static_cast<TransferMode>(mode - kTransferModes)};
  // The destination's own depth has the destination's sample count, which the key already holds,
  // so the field stays zero for it.
  if (host_depth && host_depth != &dest)
    key.host_depth_source_msaa_samples = host_depth->key().msaa;
  return key;
}

// The base difference is signed: a destination at tile 100 and a source at tile 300 give -200. Its
// 12 bits hold -2048 to 2047.
TransferAddress MakeAddress(EdramSurfaceKey dest, EdramSurfaceKey source) {
  return {.dest_pitch = dest.row_tiles(),
          .source_pitch = source.row_tiles(),
          .dest_base_minus_source_base = dest.base_tile - source.base_tile};
}

}  // namespace

// The destination is not compared, because pending_ holds the transfers of one destination at a
// time. A host depth of 0 cannot be confused with a real surface whose key is 0, since the mode
// within the key bits tells whether there is one.
std::array<u32, 3> TransferPass::PendingTransfer::batch() const {
  const RenderTarget* host_depth = transfer.source_host_depth;
  return {key.bits(), transfer.source->key().bits(), host_depth ? host_depth->key().bits() : 0};
}

TransferPass::TransferPass(const PassContext& context, RenderTargetBinder& binder)
    : context_(context),
      command_processor_(context.command_processor),
      binder_(binder),
      host_depth_store_(context),
      pipelines_(context),
      clear_pass_(context, binder),
      vertex_pool_(command_processor_.provider(), kVertexPageSize),
      views_(context) {}

bool TransferPass::Initialize() {
  return host_depth_store_.Initialize() && pipelines_.Initialize() && clear_pass_.Initialize();
}

// UploadVertices requests its memory under the current submission, so pages can be reused once the
// GPU has completed that submission.
void TransferPass::CompletedSubmissionUpdated() {
  vertex_pool_.Reclaim(command_processor_.completed_submission());
}

void TransferPass::ApplyTransfersAndClears(Targets targets, TransferLists transfers,
                                           const Clear* clear) {
  if (!clear && std::ranges::all_of(transfers, &Transfers::empty)) return;
  // Samples drawn here would otherwise be counted by an occlusion query that is still open.
  command_processor_.occlusion_queries().Pause();

  const PixelRect* cutout = clear ? &clear->rect : nullptr;
  // This must precede the draws, which overwrite the host depth to be saved. Only the first target
  // is checked because only it can be a depth target.
  const bool has_depth_copy =
      targets[0] && SaveOwnHostDepth(*AsD3D12(targets[0]), transfers[0], cutout);
  BatchTransitions(targets, transfers, clear != nullptr);
  if (has_depth_copy) context_.edram.Transition(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
  // Without the views nothing can be sampled, so the call ends here and the clears are not done
  // either.
  if (!RequestSourceViews(transfers, has_depth_copy)) return;

  for (std::size_t i = 0; i < targets.size(); ++i) {
    D3D12RenderTarget* target = AsD3D12(targets[i]);
    if (!target) continue;
    if (!transfers[i].empty()) TransferInto(*target, transfers[i], cutout, has_depth_copy);
    // The clear fills the rectangle that the cutout kept out of the transfers. Null targets still
    // take up an index, so the values must line up with the targets.
    if (clear) clear_pass_.Clear(*target, clear->values[i], clear->rect);
  }
}

// A target cannot be sampled while it is bound for depth writes, so the tiles that it would read
// from itself are first copied to the EDRAM buffer. Host depth that lies in another target is read
// directly and needs no copy.
bool TransferPass::SaveOwnHostDepth(D3D12RenderTarget& target, const Transfers& transfers,
                                    const PixelRect* cutout) {
  rects_.clear();
  for (const OwnershipTransfer& transfer : transfers) {
    if (transfer.source_host_depth != &target) continue;
    GetTileRangeRects(transfer.first_tile, transfer.end_tile, target.key(), cutout, &rects_);
  }
  // False means either that there was nothing to save or that the store failed. TransferInto
  // treats both alike and does without the target's own host depth.
  return !rects_.empty() && host_depth_store_.Store(target, rects_);
}

// Queues the first transition of every target involved, so that one barrier command serves all. A
// target that is both written and read gets its second transition when its turn comes.
void TransferPass::BatchTransitions(Targets targets, TransferLists transfers, bool clears) {
  first_uses_.clear();
  const auto use = [&](RenderTarget* target, bool is_source) {
    // The first use wins. If a target is written at index 0 and is a source at index 1, it is made
    // ready for drawing here, and BindSources makes it readable later.
    if (!target || std::ranges::find(first_uses_, target) != first_uses_.end()) return;
    first_uses_.push_back(target);
    if (is_source) {
      AsD3D12(target)->Transition(command_processor_, D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
    } else {
      AsD3D12(target)->TransitionForDrawing(command_processor_);
    }
  };
  // This follows the order of the later draws, destination before sources, so that the state
  // queued for a target is the one it needs first.
  for (std::size_t i = 0; i < targets.size(); ++i) {
    if (clears || !transfers[i].empty()) use(targets[i], false);
    for (const OwnershipTransfer& transfer : transfers[i]) {
      use(transfer.source, true);
      use(transfer.source_host_depth, true);
    }
  }
}

// Collects the views for all targets before the single Commit. BindSources looks them up in
// views_, so a view that it uses must have been added here.
bool TransferPass::RequestSourceViews(TransferLists lists, bool has_depth_copy) {
  views_.Clear();
  if (has_depth_copy) views_.Add(EdramView::kR32UintSRV);
  for (const Transfers& transfers : lists) {
    for (const OwnershipTransfer& transfer : transfers) {
      AsD3D12(transfer.source)->AddSourceViews(views_);
      if (transfer.source_host_depth) views_.Add(AsD3D12(transfer.source_host_depth)->srv());
    }
  }
  return views_.Commit();
}

void TransferPass::TransferInto(D3D12RenderTarget& dest, const Transfers& transfers,
                                const PixelRect* cutout, bool has_depth_copy) {
  const bool is_depth = dest.key().is_depth;
  const bool draws_stencil_bits = is_depth && !context_.options.use_native_stencil_output;
  pending_.clear();
  // The transfer is taken by value because its host depth may be dropped below, while the caller's
  // list must stay as it is.
  for (OwnershipTransfer transfer : transfers) {
    // Without the copy, the transfer still happens from the source alone:
    // kDepthAndHostDepthToDepth becomes kDepthToDepth, for example.
    if (transfer.source_host_depth == &dest && !has_depth_copy)
      transfer.source_host_depth = nullptr;
    const TransferOutput output = is_depth ? TransferOutput::kDepth : TransferOutput::kColor;
    pending_.push_back({transfer, MakeKey(dest, transfer, output)});
    if (draws_stencil_bits) {
      // No stencil bit mode has a host depth, so MakeKey would find no match if it were kept.
      transfer.source_host_depth = nullptr;
      pending_.push_back({transfer, MakeKey(dest, transfer, TransferOutput::kStencilBit)});
    }
  }
  // Equal batches must be adjacent for the loop below to merge them. Within a batch, the tiles go
  // in ascending order.
  std::ranges::sort(pending_, {}, [](const PendingTransfer& pending) {
    return std::pair(pending.batch(), pending.transfer.first_tile);
  });

  binder_.BindAlone(dest);
  if (draws_stencil_bits) {
    ClearStencil(dest, transfers, cutout);
    // The draws replace the stencil with this reference under a write mask of one bit, so each
    // sets exactly its own bit: 0xFF under mask 0x08 sets bit 3.
    command_processor_.SetStencilReference(0xFF);
  }
  command_processor_.SetViewport({0, 0, kViewportSize, kViewportSize, 0, 1});
  command_processor_.SetScissorRect({0, 0, kViewportSize, kViewportSize});
  command_processor_.SetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);

  RootArguments arguments(command_processor_, RootArguments::Pipeline::kGraphics);
  for (auto it = pending_.begin(); it != pending_.end();) {
    // This refers into pending_, which must not change until the loop is over.
    const PendingTransfer& first = *it;
    rects_.clear();
    for (; it != pending_.end() && it->batch() == first.batch(); ++it) {
      GetTileRangeRects(it->transfer.first_tile, it->transfer.end_tile, dest.key(), cutout,
                        &rects_);
    }
    DrawBatch(dest, first, arguments);
  }
}

// The stencil bit draws can only set bits.
void TransferPass::ClearStencil(D3D12RenderTarget& dest, const Transfers& transfers,
                                const PixelRect* cutout) {
  rects_.clear();
  for (const OwnershipTransfer& transfer : transfers) {
    GetTileRangeRects(transfer.first_tile, transfer.end_tile, dest.key(), cutout, &rects_);
  }
  host_rects_.clear();
  for (const PixelRect& rect : rects_) host_rects_.push_back(context_.ToHostRect(rect));
  // The clear writes to the target, so the transitions queued for it must reach the command list
  // first.
  command_processor_.SubmitBarriers();
  command_processor_.deferred_command_list().ClearDepthStencilView(
      dest.draw_view(), D3D12_CLEAR_FLAG_STENCIL, 0, 0, static_cast<u32>(host_rects_.size()),
      host_rects_.data());
}

void TransferPass::DrawBatch(const D3D12RenderTarget& dest, const PendingTransfer& pending,
                             RootArguments& arguments) {
  const auto pipelines = pipelines_.GetOrCreateTransferPipelines(pending.key);
  // A failure skips this batch only, and the caller goes on with the next one.
  if (pipelines.empty() || !UploadVertices()) return;

  const TransferBindings bindings =
      pending.key.mode_info().bindings(context_.options.use_native_stencil_output);
  // Root arguments belong to the signature that is set, so it has to be set before BindSources
  // fills in its parameters.
  arguments.SetSignature(pipelines_.root_signature(pending.key.mode));
  BindSources(dest, pending, bindings, arguments);
  // BindSources may have queued transitions of the sources, which have to take effect before the
  // draws read them.
  command_processor_.SubmitBarriers();

  const u32 vertex_count = static_cast<u32>(rects_.size() * std::tuple_size_v<RectVertices>);
  // There are eight pipelines for the stencil bit output and one otherwise. The constant has to
  // name the bit that the pipeline can write: for bit 3, both masks are 0x08.
  for (u32 bit = 0; bit < pipelines.size(); ++bit) {
    if (bindings.Has(TransferBinding::kStencilMask)) {
      arguments.SetConstant(bindings.RootParameter(TransferBinding::kStencilMask), 1u << bit);
    }
    command_processor_.SetExternalPipeline(pipelines[bit].Get());
    command_processor_.deferred_command_list().DrawInstanced(vertex_count, 1, 0, 0);
  }
}

bool TransferPass::UploadVertices() {
  D3D12_VERTEX_BUFFER_VIEW view{
      .SizeInBytes = static_cast<u32>(rects_.size() * sizeof(RectVertices)),
      .StrideInBytes = sizeof(Vertex)};
  u8* memory = vertex_pool_.Request(command_processor_.current_submission(), view.SizeInBytes,
                                    alignof(Vertex), nullptr, nullptr, &view.BufferLocation);
  if (!memory) return false;
  for (const PixelRect& rect : rects_) {
    const RectVertices vertices = MakeVertices(context_.ToHostRect(rect));
    std::memcpy(memory, &vertices, sizeof(vertices));
    memory += sizeof(vertices);
  }
  command_processor_.deferred_command_list().IASetVertexBuffers(0, 1, &view);
  return true;
}

void TransferPass::BindSources(const D3D12RenderTarget& dest, const PendingTransfer& pending,
                               TransferBindings bindings, RootArguments& arguments) {
  using enum TransferBinding;
  D3D12RenderTarget& source = *AsD3D12(pending.transfer.source);
  // The source may have been drawn into earlier in the same call, after its first transition was
  // queued.
  source.Transition(command_processor_, D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
  // Parameter indices count the lower bindings that are present. For kDepthToColor the mask is
  // 0x1C, so the depth is parameter 0, the stencil 1 and the address 2.
  arguments.SetConstant(bindings.RootParameter(kAddress), MakeAddress(dest.key(), source.key()));
  for (const TransferBinding binding : {kColor, kDepth, kStencil}) {
    if (!bindings.Has(binding)) continue;
    arguments.SetTable(bindings.RootParameter(binding),
                       views_[binding == kStencil ? source.stencil_srv() : source.srv()]);
  }

  D3D12RenderTarget* host_depth = AsD3D12(pending.transfer.source_host_depth);
  if (!host_depth) return;
  arguments.SetConstant(bindings.RootParameter(kHostDepthAddress),
                        MakeAddress(dest.key(), host_depth->key()));
  // The copy is read from the EDRAM buffer, and the destination itself must stay in its drawing
  // state, so it gets no transition here.
  if (pending.key.host_depth_source_is_copy) {
    arguments.SetTable(bindings.RootParameter(kHostDepth), views_[EdramView::kR32UintSRV]);
  } else {
    host_depth->Transition(command_processor_, D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
    arguments.SetTable(bindings.RootParameter(kHostDepth), views_[host_depth->srv()]);
  }
}

}  // namespace qel::graphics::d3d12
