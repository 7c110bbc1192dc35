#pragma once

#include <qel/ui/d3d12/d3d12_descriptor_heap_pool.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>
#include <qel/ui/immediate_drawer.h>

#include <array>
#include <memory>
#include <optional>
#include <vector>

namespace qel::ui::d3d12 {

// Records into the command list of a D3D12Presenter's paint. Whatever a paint uses stays alive
// until that UI submission has completed.
class D3D12ImmediateDrawer final : public ImmediateDrawer {
 public:
  // Logs the reason and returns null on failure.
  static std::unique_ptr<D3D12ImmediateDrawer> Create(const D3D12Provider& provider);
  ~D3D12ImmediateDrawer() override;

  // Never null: a texture that could not be created draws as untextured.
  std::unique_ptr<ImmediateTexture> CreateTexture(u32 width, u32 height,
                                                  ImmediateTextureFilter filter, bool repeat,
                                                  const u8* data) override;

  void Begin(UIDrawContext& context, float coordinate_space_width,
             float coordinate_space_height) override;
  void BeginDrawBatch(const ImmediateDrawBatch& batch) override;
  void Draw(const ImmediateDraw& draw) override;
  void EndDrawBatch() override { batch_open_ = false; }

 private:
  enum SamplerIndex : u32 { kNearestClamp, kLinearClamp, kNearestRepeat, kLinearRepeat };

  class D3D12ImmediateTexture final : public ImmediateTexture {
   public:
    D3D12ImmediateTexture(u32 width, u32 height) : ImmediateTexture(width, height) {}
    ~D3D12ImmediateTexture() override {
      if (drawer) drawer->OnImmediateTextureDestroyed(*this);
    }

    // Both are null if creation failed or the drawer is gone.
    D3D12ImmediateDrawer* drawer = nullptr;
    ComPtr<ID3D12Resource> resource;
    SamplerIndex sampler_index = kNearestClamp;
    u64 last_usage_submission_index = 0;
  };

  struct PendingTextureUpload {
    ComPtr<ID3D12Resource> texture;
    ComPtr<ID3D12Resource> buffer;
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
  };

  // A resource that only the GPU still uses.
  struct RetiredResource {
    ComPtr<ID3D12Resource> resource;
    u64 last_usage_submission_index;
  };

  // What the command list has been given in this pass.
  struct BoundState {
    std::array<u32, 4> scissor = {};
    u64 heap_index = D3D12DescriptorHeapPool::kHeapIndexInvalid;
    ID3D12Resource* texture = nullptr;
    std::optional<SamplerIndex> sampler_index;
    std::optional<ImmediatePrimitiveType> primitive_type;
  };

  explicit D3D12ImmediateDrawer(const D3D12Provider& provider);
  bool CreatePipelines();
  bool CreateSamplers();
  void OnLeavePresenter() override;

  // Returns the texture, with its upload queued, or null.
  ComPtr<ID3D12Resource> CreateTextureResource(u32 width, u32 height, const u8* data);
  void UploadTextures();
  void OnImmediateTextureDestroyed(D3D12ImmediateTexture& texture);

  ID3D12GraphicsCommandList* command_list() const;
  // Copies `data` to upload memory; returns nothing if there is none.
  std::optional<D3D12_GPU_VIRTUAL_ADDRESS> Upload(const void* data, u32 size, u32 alignment);
  bool BindScissor(const ImmediateDraw& draw);
  bool BindTexture(D3D12ImmediateTexture* texture);
  bool BindPipeline(ImmediatePrimitiveType primitive_type);

  const D3D12Provider& provider_;
  ComPtr<ID3D12RootSignature> root_signature_;
  ComPtr<ID3D12PipelineState> pipeline_triangle_;
  ComPtr<ID3D12PipelineState> pipeline_line_;
  ComPtr<ID3D12DescriptorHeap> sampler_heap_;
  D3D12UploadBufferPool vertex_buffer_pool_;
  D3D12DescriptorHeapPool texture_descriptor_pool_;

  std::vector<D3D12ImmediateTexture*> textures_;
  std::vector<PendingTextureUpload> texture_uploads_pending_;
  std::vector<RetiredResource> retired_resources_;

  u64 last_paint_submission_index_ = 0;
  u64 last_completed_submission_index_ = 0;
  bool batch_open_ = false;
  bool batch_has_index_buffer_ = false;
  BoundState bound_;
};

}  // namespace qel::ui::d3d12
