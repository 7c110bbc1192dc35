#pragma once

#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>

#include <span>
#include <vector>

#include "graphics/d3d12/render_target/binder.h"
#include "graphics/d3d12/render_target/clear_pass.h"
#include "graphics/d3d12/render_target/host_depth_store.h"
#include "graphics/d3d12/render_target/transfer_pipelines.h"

namespace qel::graphics::d3d12 {

// Executes ownership transfers by drawing the transferred tiles into each destination, and then
// the clears of a resolve.
class TransferPass {
 public:
  using Targets = std::span<RenderTarget* const>;
  using TransferLists = std::span<const RenderTargetCache::Transfers>;

  struct Clear {
    PixelRect rect;
    std::span<const u64> values;  // one for each target
  };

  TransferPass(const PassContext& context, RenderTargetBinder& binder);

  bool Initialize();
  void CompletedSubmissionUpdated();

  // Each target, which may be null, gets the transfers with its index. A depth target comes first.
  // The cleared rectangle is left out of the transfers.
  void ApplyTransfersAndClears(Targets targets, TransferLists transfers,
                               const Clear* clear = nullptr);

 private:
  struct PendingTransfer {
    OwnershipTransfer transfer;
    TransferPipelineKey key;

    // Equal for transfers that one draw can serve.
    std::array<u32, 3> batch() const;
  };

  // Returns whether the EDRAM buffer now has the host depth that `target` reads from itself.
  bool SaveOwnHostDepth(D3D12RenderTarget& target, const RenderTargetCache::Transfers& transfers,
                        const PixelRect* cutout);
  void BatchTransitions(Targets targets, TransferLists transfers, bool clears);
  bool RequestSourceViews(TransferLists transfers, bool has_depth_copy);

  void TransferInto(D3D12RenderTarget& dest, const RenderTargetCache::Transfers& transfers,
                    const PixelRect* cutout, bool has_depth_copy);
  void ClearStencil(D3D12RenderTarget& dest, const RenderTargetCache::Transfers& transfers,
                    const PixelRect* cutout);
  // Draws `rects_` with the pipeline and the sources of `pending`.
  void DrawBatch(const D3D12RenderTarget& dest, const PendingTransfer& pending,
                 RootArguments& arguments);
  bool UploadVertices();
  void BindSources(const D3D12RenderTarget& dest, const PendingTransfer& pending,
                   TransferBindings bindings, RootArguments& arguments);

  const PassContext& context_;
  D3D12CommandProcessor& command_processor_;
  RenderTargetBinder& binder_;
  HostDepthStore host_depth_store_;
  TransferPipelines pipelines_;
  ClearPass clear_pass_;
  ui::d3d12::D3D12UploadBufferPool vertex_pool_;

  // Meaningful only within one call, and kept for their storage.
  PassViews views_;
  std::vector<RenderTarget*> first_uses_;
  std::vector<PendingTransfer> pending_;
  std::vector<PixelRect> rects_;
  std::vector<D3D12_RECT> host_rects_;
};

}  // namespace qel::graphics::d3d12
