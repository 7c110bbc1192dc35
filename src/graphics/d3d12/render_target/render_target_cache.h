#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <memory>
#include <vector>

#include "graphics/d3d12/render_target/options.h"
#include "graphics/pipeline/render_target/cache.h"

// The EDRAM emulation on Direct3D 12. The work is divided among:
// - EdramBuffer: the buffer with the guest's layout. It is the EDRAM on the interlock path, and the
//   source of every resolve on both paths.
// - RenderTargetFactory, TransferPass, ClearPass and DumpPass: the host render targets, the copies
//   between them, their clears, and writing them back into the buffer.
// - ResolveCopyPass and EdramClearPass: from the buffer to guest memory, and clears of the buffer.
//
// All of them record into the command processor's deferred command list, on its thread.
namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;
class D3D12SharedMemory;
class D3D12TextureCache;
enum class EdramModification : u32;

class D3D12RenderTargetCache final : public RenderTargetCache {
 public:
  D3D12RenderTargetCache(const RegisterFile& register_file, const memory::Memory& memory,
                         u32 scale_x, u32 scale_y, D3D12CommandProcessor& command_processor,
                         bool bindless_resources_used);
  ~D3D12RenderTargetCache() override;

  // Chooses the path and creates the built-in objects. A failure is logged and leaves none of them.
  bool Initialize();

  // Constant after Initialize, so any thread may read them.
  RenderTargetPath GetPath() const override { return options_.path; }
  const RenderTargetOptions& options() const { return options_; }
  // DXGI_FORMAT_UNKNOWN for a format that does not exist.
  DXGI_FORMAT GetColorDrawDXGIFormat(xenos::ColorRenderTargetFormat format) const;
  static DXGI_FORMAT GetDepthDXGIFormat(xenos::DepthRenderTargetFormat format);

  void BeginSubmission();
  void CompletedSubmissionUpdated();

  // Also runs the transfers and binds the targets. That may change the pipeline, the root
  // signature, the viewport and other state, always through the command processor's setters.
  bool Update(bool is_rasterization_done, reg::RB_DEPTHCONTROL normalized_depth_control,
              u32 normalized_color_mask, const Shader& vertex_shader) override;

  // Performs the copy and the clears that the RB_COPY registers describe, and returns that
  // description.
  bool Resolve(const memory::Memory& memory, D3D12SharedMemory& shared_memory,
               D3D12TextureCache& texture_cache, draw_util::ResolveInfo& info);

  // Copy views of the whole EDRAM buffer. Typed views have elements of 4, 8 or 16 bytes.
  void WriteEdramRawSRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle);
  void WriteEdramRawUAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle);
  void WriteEdramUintPow2SRVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle, u32 element_size_log2);
  void WriteEdramUintPow2UAVDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE handle, u32 element_size_log2);

 private:
  struct Passes;

  bool IsGammaRenderTargetDistinct() const override { return options_.use_gamma_as_unorm16; }
  u32 GetMaxRenderTargetWidth() const override;
  u32 GetMaxRenderTargetHeight() const override;
  std::unique_ptr<RenderTarget> CreateRenderTarget(EdramSurfaceKey key) override;
  bool IsHostDepthEncodingDifferent(xenos::DepthRenderTargetFormat format) const override;
  bool IsInUse(const RenderTarget& target) const override;
  void RequestInterlockBarrier() override;

  void CommitEdramBufferWrites(EdramModification level);
  bool DumpResolveArea(const draw_util::ResolveInfo& info);
  bool ClearResolveArea(const draw_util::ResolveInfo& info);

  D3D12CommandProcessor& command_processor_;
  const bool bindless_resources_used_;
  RenderTargetOptions options_;
  std::unique_ptr<Passes> passes_;

  // Kept for their storage.
  ResolveClear resolve_clear_;
  std::vector<OwnedRect> owned_rects_;
};

}  // namespace qel::graphics::d3d12
