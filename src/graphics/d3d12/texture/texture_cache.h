#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <array>
#include <cstddef>
#include <memory>
#include <optional>
#include <unordered_map>

#include "graphics/d3d12/descriptor_handles.h"
#include "graphics/d3d12/texture/scaled_resolve_memory.h"
#include "graphics/d3d12/texture/texture_formats.h"
#include "graphics/d3d12/texture/texture_load_shaders.h"
#include "graphics/d3d12/texture/texture_sampler.h"
#include "graphics/d3d12/texture/texture_view_heap.h"
#include "graphics/pipeline/shader/dxbc/bindings.h"
#include "graphics/pipeline/texture/cache.h"

namespace qel::ui::d3d12 {
class D3D12Provider;
}

namespace qel::graphics::d3d12 {

class D3D12CommandProcessor;
class D3D12SharedMemory;
class TextureUploadPlan;

// The texture cache on Direct3D 12. Compute shaders convert guest data from shared memory, or from
// scaled resolve memory, into a scratch buffer that is then copied into the texture. Whatever has
// no view is sampled through a null view and reads 0.
class D3D12TextureCache final : public TextureCache {
 public:
  using SamplerParameters = d3d12::SamplerParameters;

  // What a descriptor table was written from. It changes whenever a binding's views do, which
  // comparing texture keys would miss when a texture is evicted and created again.
  struct TextureSrvKey {
    u64 binding_version = 0;
  };

  // Null on failure.
  static std::unique_ptr<D3D12TextureCache> Create(const RegisterFile& register_file,
                                                   D3D12SharedMemory& shared_memory, u32 scale_x,
                                                   u32 scale_y,
                                                   D3D12CommandProcessor& command_processor,
                                                   bool bindless_resources_used);
  ~D3D12TextureCache() override;

  // Returns false if the scale had to be lowered.
  static bool ClampDrawResolutionScaleToMaxSupported(u32& x, u32& y,
                                                     const ui::d3d12::D3D12Provider& provider);

  void ClearCache() override;
  void BeginSubmission(u64 submission_index) override;
  void BeginFrame() override;
  // Logs the unsupported formats that the frame used, and returns whether there were any.
  bool EndFrame();

  // May record compute work, which replaces the current pipeline.
  void RequestTextures(u32 used_texture_mask) override;

  // These follow RequestTextures and record nothing.
  bool AreActiveTextureSrvKeysUpToDate(const TextureSrvKey* keys,
                                       const ShaderTextureBinding* bindings,
                                       std::size_t count) const;
  void WriteActiveTextureSrvKeys(TextureSrvKey* keys, const ShaderTextureBinding* bindings,
                                 std::size_t count) const;
  void WriteActiveTextureBindfulSRV(const ShaderTextureBinding& binding,
                                    D3D12_CPU_DESCRIPTOR_HANDLE destination);
  // An index into the whole bindless view heap.
  u32 GetActiveTextureBindlessSRVIndex(const ShaderTextureBinding& binding);

  SamplerParameters GetSamplerParameters(const ShaderSamplerBinding& binding) const {
    return SamplerParameters::From(binding,
                                   register_file().GetTextureFetch(binding.fetch_constant));
  }
  void WriteSampler(SamplerParameters parameters, D3D12_CPU_DESCRIPTOR_HANDLE destination) const;

  // The front buffer, from fetch constant 0, as a non-pixel shader resource; or null. The size
  // outputs are optional and unscaled.
  ID3D12Resource* RequestSwapTexture(D3D12_SHADER_RESOURCE_VIEW_DESC& view_out,
                                     xenos::TextureFormat& format_out, u32* width_out = nullptr,
                                     u32* height_out = nullptr);

  bool EnsureScaledResolveMemoryCommitted(u32 start, u32 length,
                                          u32 scaled_alignment_log2 = 0) override;
  // These need a scaled resolution; see ScaledResolveMemory.
  bool MakeScaledResolveRangeCurrent(u32 start, u32 length, u32 scaled_alignment_log2 = 0) {
    return scaled_resolve_memory_->MakeRangeCurrent(start, length, scaled_alignment_log2);
  }
  void TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATES state) {
    scaled_resolve_memory_->TransitionCurrentRange(state);
  }
  void CreateCurrentScaledResolveRangeUintPow2SRV(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                  u32 element_size_log2) const {
    scaled_resolve_memory_->CreateCurrentRangeSRV(handle, element_size_log2);
  }
  void CreateCurrentScaledResolveRangeUintPow2UAV(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                  u32 element_size_log2) const {
    scaled_resolve_memory_->CreateCurrentRangeUAV(handle, element_size_log2);
  }
  void MarkCurrentScaledResolveRangeUAVWritesCommitNeeded() {
    scaled_resolve_memory_->MarkCurrentRangeUAVWritesPending();
  }

 private:
  // The bits of `unsupported_format_features_used_`.
  enum FormatFeature : u8 { kResource = 1, kUnsignedView = 2, kSignedView = 4 };

  class D3D12Texture final : public Texture {
   public:
    D3D12Texture(D3D12TextureCache& cache, const TextureKey& key, ComPtr<ID3D12Resource> resource,
                 u64 size, bool is_wrapper);
    ~D3D12Texture() override;

    ID3D12Resource* resource() const { return resource_.Get(); }
    void TransitionTo(D3D12_RESOURCE_STATES state);

    // Depth slice 0 of a 3D texture's base level as a 2D texture, for shaders that sample it so.
    std::unique_ptr<D3D12Texture> wrapper_3d_as_2d;
    // The descriptor index of each view, by a packed ViewKey.
    std::unordered_map<u32, u32> srv_descriptors;

   private:
    D3D12TextureCache& cache_;
    const ComPtr<ID3D12Resource> resource_;
    D3D12_RESOURCE_STATES state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  };

  struct FetchBindingDescriptors {
    std::optional<u32> unsigned_srv_index;
    std::optional<u32> signed_srv_index;
    u64 version = 0;
  };

  struct Loader {
    const LoadShaderInfo* info = nullptr;
    ComPtr<ID3D12PipelineState> pipeline;
    ComPtr<ID3D12PipelineState> scaled_pipeline;
  };

  D3D12TextureCache(const RegisterFile& register_file, D3D12SharedMemory& shared_memory,
                    u32 scale_x, u32 scale_y, D3D12CommandProcessor& command_processor,
                    bool bindless_resources_used);

  // texture_cache.cpp
  bool HasSeparateSignedData(TextureKey key) const override;
  bool SupportsScaledLoad(TextureKey key) const override;
  u32 GetFormatHostSwizzle(TextureKey key) const override;
  u32 GetMaxWidthHeightForDimension(xenos::DataDimension dimension) const override;
  u32 GetMaxDepthOrArraySizeForDimension(xenos::DataDimension dimension) const override;
  std::unique_ptr<Texture> CreateHostTexture(TextureKey key) override;
  std::unique_ptr<D3D12Texture> CreateTexture(const TextureKey& key, bool is_wrapper);
  HostTextureFormat GetHostFormat(const TextureKey& key) const;
  void PrepareForSampling(Texture* texture);
  void Prepare3DAs2DWrapper(D3D12Texture& texture);

  // texture_cache_upload.cpp
  bool CreateLoaders();
  const Loader* GetLoader(const TextureKey& key) const;
  bool UploadTextureLevels(Texture& texture, bool load_base, bool load_mips) override;
  bool ConvertLevels(const Texture& texture, const Loader& loader, const TextureUploadPlan& plan,
                     ID3D12Resource* scratch_buffer);
  void BindSharedMemorySource(const DescriptorHandlePair& view, u32 element_size_log2);
  bool BindScaledSource(const Texture& texture, bool is_mips, const DescriptorHandlePair& view,
                        u32 element_size_log2);

  // texture_cache_views.cpp
  bool CreateNullViews();
  void OnFetchBindingsChanged(u32 changed_mask) override;
  std::optional<u32> FindBindingView(const FetchBinding& binding, xenos::DataDimension dimension,
                                     bool is_signed);
  std::optional<u32> FindActiveView(const ShaderTextureBinding& shader_binding);
  std::optional<u32> FindOrCreateTextureDescriptor(D3D12Texture& texture,
                                                   xenos::DataDimension dimension, bool is_signed,
                                                   u32 host_swizzle);

  D3D12CommandProcessor& command_processor_;
  D3D12SharedMemory& shared_memory_;
  const bool bindless_resources_used_;
  const bool unaligned_blocks_supported_;

  ComPtr<ID3D12RootSignature> load_root_signature_;
  std::array<Loader, kLoadShaderCount> loaders_;
  std::optional<ScaledResolveMemory> scaled_resolve_memory_;

  ComPtr<ID3D12DescriptorHeap> null_srv_heap_;
  TextureViewHeap view_heap_;
  std::array<FetchBindingDescriptors, xenos::kTextureFetchConstantCount> fetch_binding_descriptors_;
  u64 last_binding_version_ = 0;

  // Whether the texture that is being created is the front buffer, without which there is no
  // picture.
  bool is_front_buffer_ = false;

  std::array<u8, 64> unsupported_format_features_used_ = {};  // by guest format
};

}  // namespace qel::graphics::d3d12
