/*
 * Creates the host textures of the Direct3D 12 cache and brings those that draws sample into a
 * readable state. RequestTextures runs the base class first, then walks the used bindings to keep
 * the 2D wrappers of 3D textures loaded and to push transitions. Each texture tracks its own
 * state, which has to follow the order of the pushed barriers. Formats that have no host resource
 * are gathered during a frame, and EndFrame logs and clears them. The scaled resolve memory exists
 * only at a scaled resolution, so the calls that reach it depend on that.
 */
#include "graphics/d3d12/texture/texture_cache.h"

#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/perf/zone.h>
#include <qel/ui/d3d12/d3d12_provider.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <utility>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/shared_memory.h"
#include "graphics/pipeline/texture/flags.h"

namespace qel::graphics::d3d12 {
namespace {

using xenos::DataDimension;

constexpr D3D12_RESOURCE_STATES kSampledState =
    D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE | D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;

}  // namespace

D3D12TextureCache::D3D12Texture::D3D12Texture(D3D12TextureCache& cache, const TextureKey& key,
                                              ComPtr<ID3D12Resource> resource, u64 size,
                                              bool is_wrapper)
    : Texture(cache, key, size, /*track_usage=*/!is_wrapper),
      cache_(cache),
      resource_(std::move(resource)) {}

D3D12TextureCache::D3D12Texture::~D3D12Texture() {
  // The descriptors belong to the cache's view heap and have to be given back to it. A wrapper is
  // a texture with descriptors of its own, which its own destructor releases.
  for (const auto& [view_key, index] : srv_descriptors) cache_.view_heap_.Release(index);
}

void D3D12TextureCache::D3D12Texture::TransitionTo(D3D12_RESOURCE_STATES state) {
  // The exchange yields the old state and stores the new one, so state_ is the state after the
  // barriers pushed so far, not the one the GPU has reached.
  cache_.command_processor_.PushTransitionBarrier(resource(), std::exchange(state_, state), state);
}

std::unique_ptr<D3D12TextureCache> D3D12TextureCache::Create(
    const RegisterFile& register_file, D3D12SharedMemory& shared_memory, u32 scale_x, u32 scale_y,
    D3D12CommandProcessor& command_processor, bool bindless_resources_used) {
  std::unique_ptr<D3D12TextureCache> cache(new D3D12TextureCache(
      register_file, shared_memory, scale_x, scale_y, command_processor, bindless_resources_used));
  // A constructor cannot return a failure, so the steps that can fail run here. If either fails,
  // the cache is destroyed on return.
  return cache->CreateLoaders() && cache->CreateNullViews() ? std::move(cache) : nullptr;
}

D3D12TextureCache::D3D12TextureCache(const RegisterFile& register_file,
                                     D3D12SharedMemory& shared_memory, u32 scale_x, u32 scale_y,
                                     D3D12CommandProcessor& command_processor,
                                     bool bindless_resources_used)
    : TextureCache(register_file, shared_memory, scale_x, scale_y),
      command_processor_(command_processor),
      shared_memory_(shared_memory),
      bindless_resources_used_(bindless_resources_used),
      unaligned_blocks_supported_(
          command_processor.provider().AreUnalignedBlockTexturesSupported()),
      view_heap_(command_processor, bindless_resources_used) {
  // At 1 x 1 the optional stays empty. EnsureScaledResolveMemoryCommitted then returns false, but
  // the other scaled range members dereference it without a check.
  if (IsDrawResolutionScaled()) {
    scaled_resolve_memory_.emplace(command_processor, scale_x * scale_y);
  }
}

// Dying textures release their descriptors into view_heap_, so they have to go while the members
// of this class still exist. The base class destructor would be too late.
D3D12TextureCache::~D3D12TextureCache() { DestroyAllTextures(); }

bool D3D12TextureCache::ClampDrawResolutionScaleToMaxSupported(
    u32& x, u32& y, const ui::d3d12::D3D12Provider& provider) {
  const bool has_tiled_resources =
      provider.GetTiledResourcesTier() != D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED;
  // No scaled space fits in 0 address bits, so without tiled resources the scale drops to 1 x 1.
  return ScaledResolveSpace::ClampScale(
      x, y, has_tiled_resources ? provider.GetVirtualAddressBitsPerResource() : 0);
}

void D3D12TextureCache::ClearCache() {
  TextureCache::ClearCache();
  // Comes after the base class, because any texture destroyed there still releases its descriptors
  // into this heap.
  view_heap_.Clear();
}

void D3D12TextureCache::BeginSubmission(u64 submission_index) {
  TextureCache::BeginSubmission(submission_index);
  if (scaled_resolve_memory_) scaled_resolve_memory_->BeginSubmission();
}

void D3D12TextureCache::BeginFrame() {
  TextureCache::BeginFrame();
  unsupported_format_features_used_ = {};
}

bool D3D12TextureCache::EndFrame() {
  bool reported = false;
  for (u32 format = 0; format < unsupported_format_features_used_.size(); ++format) {
    // Reading an entry also clears it, so a second call in the same frame does not report it
    // again.
    const u8 features = std::exchange(unsupported_format_features_used_[format], 0);
    if (!features) continue;
    if (!std::exchange(reported, true)) {
      QEL_LOG_ERROR(log::gpu, "Unsupported texture formats used in the frame:");
    }
    QEL_LOG_ERROR(log::gpu, "* {}{}{}{}", FormatInfo::Get(format)->name,
                  features & kResource ? " resource" : "",
                  features & kUnsignedView ? " unsigned" : "",
                  features & kSignedView ? " signed" : "");
  }
  return reported;
}

bool D3D12TextureCache::EnsureScaledResolveMemoryCommitted(u32 start, u32 length,
                                                           u32 scaled_alignment_log2) {
  return scaled_resolve_memory_ &&
         scaled_resolve_memory_->EnsureCommitted(start, length, scaled_alignment_log2);
}

void D3D12TextureCache::RequestTextures(u32 used_texture_mask) {
  QEL_PROFILE_ZONE("qel::graphics::d3d12::D3D12TextureCache::RequestTextures");
  // Has to come first: a texture loaded here is left as a copy destination, and the loop below
  // makes it readable again.
  TextureCache::RequestTextures(used_texture_mask);
  // Clears the lowest set bit each time, so a mask of 0b0110 visits bindings 1 and 2.
  for (u32 mask = used_texture_mask; mask; mask &= mask - 1) {
    const FetchBinding& binding = fetch_binding(tzcnt(mask));
    PrepareForSampling(binding.texture);
    PrepareForSampling(binding.texture_signed);
  }
}

void D3D12TextureCache::PrepareForSampling(Texture* bound_texture) {
  if (!bound_texture) return;
  D3D12Texture& texture = static_cast<D3D12Texture&>(*bound_texture);
  // Without a base level the wrapper would have no data to load.
  if (texture.key().is_3d() && texture.key().base_page && FLAGS_gpu_3d_to_2d_texture_storage_())
    Prepare3DAs2DWrapper(texture);
  // Usage is marked on the 3D texture alone. Its wrapper is created without usage tracking and
  // lives as long as its owner.
  texture.MarkUsed();
  texture.TransitionTo(kSampledState);
}

// The wrapper has watches of its own, so this also reloads it after the guest wrote the slice.
void D3D12TextureCache::Prepare3DAs2DWrapper(D3D12Texture& texture) {
  std::unique_ptr<D3D12Texture>& wrapper = texture.wrapper_3d_as_2d;
  const bool is_new = !wrapper;
  if (is_new) {
    // The key stays 3D, because the guest data is tiled that way.
    TextureKey key = texture.key();
    // The field holds the size minus one, so 0 means a single slice.
    key.depth_or_array_size_minus_1 = 0;
    key.mip_max_level = 0;
    wrapper = CreateTexture(key, /*is_wrapper=*/true);
    if (!wrapper) {
      // The pointer stays null, so the next request for this texture tries again.
      QEL_LOG_ERROR(log::gpu, "D3D12TextureCache: Failed to create 3D-as-2D wrapper resource");
      return;
    }
  }
  if (!EnsureTextureLoaded(*wrapper)) {
    QEL_LOG_ERROR(log::gpu, "D3D12TextureCache: Failed to load 3D-as-2D wrapper data");
    // An older wrapper may still be in use on the GPU.
    if (is_new) return wrapper.reset();
  }
  // An older wrapper gets here even if its reload failed, so that it can still be sampled.
  wrapper->TransitionTo(kSampledState);
}

HostTextureFormat D3D12TextureCache::GetHostFormat(const TextureKey& key) const {
  return GetHostTextureFormat(key, unaligned_blocks_supported_);
}

bool D3D12TextureCache::HasSeparateSignedData(TextureKey key) const {
  // Such a format needs a second texture for signed data. GetLoader picks the signed shader when
  // the key has signed_separate set.
  return GetHostFormat(key).signed_load != LoadShader::kNone;
}

bool D3D12TextureCache::SupportsScaledLoad(TextureKey key) const {
  const Loader* loader = GetLoader(key);
  // At an unscaled resolution this is false for every format, because CreateLoaders makes no
  // scaled pipelines then.
  return loader && loader->scaled_pipeline;
}

u32 D3D12TextureCache::GetFormatHostSwizzle(TextureKey key) const {
  return GetHostFormat(key).swizzle;
}

u32 D3D12TextureCache::GetMaxWidthHeightForDimension(DataDimension dimension) const {
  return dimension == DataDimension::k3D ? 2048 : 16384;
}

u32 D3D12TextureCache::GetMaxDepthOrArraySizeForDimension(DataDimension dimension) const {
  // Only whole cubes count: 2048 / 6 * 6 is 2046, which is 341 cubes of six faces.
  return dimension == DataDimension::kCube ? 2048 / 6 * 6 : 2048;
}

std::unique_ptr<TextureCache::Texture> D3D12TextureCache::CreateHostTexture(TextureKey key) {
  return CreateTexture(key, /*is_wrapper=*/false);
}

std::unique_ptr<D3D12TextureCache::D3D12Texture> D3D12TextureCache::CreateTexture(
    const TextureKey& key, bool is_wrapper) {
  const DXGI_FORMAT format = GetHostFormat(key).resource;
  if (format == DXGI_FORMAT_UNKNOWN) {
    // Only noted here, so a format that fails many times in a frame takes one line in the log of
    // EndFrame.
    unsupported_format_features_used_[static_cast<u32>(key.format)] |= kResource;
    return nullptr;
  }
  // 1D textures and cube maps are 2D arrays too.
  D3D12_RESOURCE_DESC desc = ui::d3d12::util::Texture2DDesc(
      format, key.width() * (key.scaled_resolve ? draw_resolution_scale_x() : 1),
      key.height() * (key.scaled_resolve ? draw_resolution_scale_y() : 1));
  // Direct3D 12 cannot make a 2D view of a 3D resource, so the wrapper is a 2D resource although
  // its key is 3D.
  if (key.is_3d() && !is_wrapper) desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  desc.DepthOrArraySize = static_cast<u16>(key.depth_or_array_size());
  desc.MipLevels = static_cast<u16>(key.mip_max_level + 1);

  // The initial state must be the one that state_ starts with in D3D12Texture, or the first
  // transition would name a wrong state before it.
  ComPtr<ID3D12Resource> resource = command_processor_.CreateVideoResource(
      desc, command_processor_.provider().GetHeapFlagCreateNotZeroed(),
      D3D12_RESOURCE_STATE_COPY_DEST, nullptr, /*is_dispensable=*/!is_front_buffer_);
  if (!resource) return nullptr;
  const u64 size = command_processor_.device()->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes;
  return std::make_unique<D3D12Texture>(*this, key, std::move(resource), size, is_wrapper);
}

}  // namespace qel::graphics::d3d12
