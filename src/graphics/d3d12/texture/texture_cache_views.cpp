/*
 * Turns the textures bound to fetch constants into shader resource views, which shaders get either
 * as copied descriptors or as bindless indices. OnFetchBindingsChanged refreshes the unsigned and
 * signed view indices of the changed slots and gives each slot a new version. A shader binding is
 * then resolved against those indices, and falls back on a null view of the dimension the shader
 * expects. CreateNullViews has to succeed before the bindful path can use that fallback. The
 * descriptors live in view_heap_, while each texture maps its view keys to their indices. Samplers
 * and the swap texture are served here too.
 */
#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/perf/zone.h>
#include <qel/ui/d3d12/d3d12_provider.h>

#include <algorithm>
#include <bit>
#include <iterator>

#include "graphics/d3d12/command_processor.h"
#include "graphics/d3d12/texture/texture_cache.h"
#include "graphics/pipeline/texture/flags.h"

namespace qel::graphics::d3d12 {
namespace {

using xenos::DataDimension;

// The widths 1 + 12 + 2 + 17 fill 32 bits, so std::bit_cast to u32 is possible, and the named
// padding is set to zero so that equal views give equal keys. The swizzle is four 3-bit selectors;
// the always-set bit of the D3D12 mapping lies above them and is not part of the key.
struct ViewKey {
  u32 is_signed : 1;
  u32 host_swizzle : 12;
  DataDimension dimension : 2;
  u32 padding : 17;
};

// The order of the null views, here and among the bindless system views.
constexpr DataDimension kViewDimensions[] = {DataDimension::k2DOrStacked, DataDimension::k3D,
                                             DataDimension::kCube};

// 1D textures are sampled as 2D.
DataDimension ViewDimension(DataDimension dimension) {
  // Needs the 1D enumerator to be the lowest: max lifts it to 2D and leaves 3D and cube alone.
  return std::max(dimension, DataDimension::k2DOrStacked);
}

DataDimension ViewDimension(const ShaderTextureBinding& binding) {
  return ViewDimension(static_cast<DataDimension>(binding.dimension));
}

u32 NullViewIndex(const ShaderTextureBinding& binding) {
  // Needs consecutive enumerators: 2D gives 0, 3D gives 1 and cube gives 2, the positions in
  // kViewDimensions. Mapping 1D to 2D first keeps the unsigned subtraction from wrapping.
  return static_cast<u32>(ViewDimension(binding)) - static_cast<u32>(kViewDimensions[0]);
}

D3D12_SHADER_RESOURCE_VIEW_DESC DescribeView(DXGI_FORMAT format, u32 swizzle,
                                             DataDimension dimension, u32 levels, u32 array_size) {
  D3D12_SHADER_RESOURCE_VIEW_DESC desc = {
      .Format = format,
      .Shader4ComponentMapping = swizzle | D3D12_SHADER_COMPONENT_MAPPING_ALWAYS_SET_BIT};
  switch (dimension) {
    case DataDimension::k3D:
      desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
      desc.Texture3D = {.MipLevels = levels};
      break;
    case DataDimension::kCube:
      desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBE;
      desc.TextureCube = {.MipLevels = levels};
      break;
    // Single and stacked 2D textures both get an array view, so one shader declaration fits
    // either. Only this case reads array_size.
    default:
      desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY;
      desc.Texture2DArray = {.MipLevels = levels, .ArraySize = array_size};
  }
  return desc;
}

}  // namespace

// The heap is created without flags, so it is not shader-visible and can be the source of a
// descriptor copy. Returns false if the heap cannot be created.
bool D3D12TextureCache::CreateNullViews() {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const D3D12_DESCRIPTOR_HEAP_DESC heap_desc = {D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                                std::size(kViewDimensions)};
  if (FAILED(
          provider.GetDevice()->CreateDescriptorHeap(&heap_desc, IID_PPV_ARGS(&null_srv_heap_)))) {
    QEL_LOG_ERROR(log::gpu,
                  "D3D12TextureCache: Failed to create the descriptor heap for null SRVs");
    return false;
  }
  for (u32 i = 0; i < std::size(kViewDimensions); ++i) {
    const D3D12_SHADER_RESOURCE_VIEW_DESC desc =
        DescribeView(DXGI_FORMAT_R8G8B8A8_UNORM, kSwizzleAllZero, kViewDimensions[i], 1, 1);
    // With a null resource D3D12 has nothing to infer the view from, so the description is
    // mandatory. Reads through such a view return zero.
    provider.GetDevice()->CreateShaderResourceView(
        nullptr, &desc,
        provider.OffsetViewDescriptor(null_srv_heap_->GetCPUDescriptorHandleForHeapStart(), i));
  }
  return true;
}

// Returns nothing if the format has no view of that signedness or view_heap_ has no free slot.
// Failures are not stored, so the next call tries again and counts another miss.
std::optional<u32> D3D12TextureCache::FindOrCreateTextureDescriptor(D3D12Texture& texture,
                                                                    DataDimension dimension,
                                                                    bool is_signed,
                                                                    u32 host_swizzle) {
  const u32 view_key = std::bit_cast<u32>(ViewKey{is_signed, host_swizzle, dimension, 0});
  if (const auto found = texture.srv_descriptors.find(view_key);
      found != texture.srv_descriptors.end()) {
    perf::IncrementCounter(perf::CounterId::kTextureCacheHits);
    return found->second;
  }
  perf::IncrementCounter(perf::CounterId::kTextureCacheMisses);

  const TextureKey& key = texture.key();
  const HostTextureFormat host = GetHostFormat(key);
  const DXGI_FORMAT format = is_signed ? host.signed_view : host.unsigned_view;
  if (format == DXGI_FORMAT_UNKNOWN) {
    unsupported_format_features_used_[static_cast<u32>(key.format)] |=
        is_signed ? kSignedView : kUnsignedView;
    return {};
  }
  // Allocated after the format check, so that an unsupported view takes no slot.
  const std::optional<u32> index = view_heap_.Allocate();
  if (!index) return {};
  // mip_max_level is the index of the last level, so 3 means 4 levels.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc =
      DescribeView(format, host_swizzle, dimension, key.mip_max_level + 1, key.array_size());
  command_processor_.device()->CreateShaderResourceView(texture.resource(), &desc,
                                                        view_heap_.GetCpuHandle(*index));
  texture.srv_descriptors.emplace(view_key, *index);
  return index;
}

// Nothing if no component is read with that signedness.
std::optional<u32> D3D12TextureCache::FindBindingView(const FetchBinding& binding,
                                                      DataDimension dimension, bool is_signed) {
  if (!(is_signed ? binding.needs_signed() : binding.needs_unsigned())) return {};
  // Signed data sits in a second texture only if it needs its own conversion; otherwise both views
  // are made on the same resource.
  auto* texture = static_cast<D3D12Texture*>(
      is_signed && HasSeparateSignedData(binding.key) ? binding.texture_signed : binding.texture);
  if (texture && binding.key.is_3d() && dimension != DataDimension::k3D) {
    // D3D12 cannot view a 3D resource as a 2D array, so a 2D read needs the separate wrapper
    // texture. With the flag off or no wrapper present, the result is nothing.
    // OnFetchBindingsChanged never gets here, since it passes the dimension of the binding itself.
    texture = FLAGS_gpu_3d_to_2d_texture_storage_() ? texture->wrapper_3d_as_2d.get() : nullptr;
  }
  if (!texture) return {};
  return FindOrCreateTextureDescriptor(*texture, dimension, is_signed, binding.host_swizzle);
}

void D3D12TextureCache::OnFetchBindingsChanged(u32 changed_mask) {
  // Clears the lowest set bit on each pass: a mask of 0b10100 visits slot 2, becomes 0b10000,
  // visits slot 4 and ends. A mask of zero does nothing.
  for (u32 mask = changed_mask; mask; mask &= mask - 1) {
    const u32 index = tzcnt(mask);
    const FetchBinding& binding = fetch_binding(index);
    const DataDimension dimension = ViewDimension(binding.key.dimension);
    // The version rises even if both indices come out the same, so a stored key can be outdated
    // without a visible change, but a change is not missed.
    fetch_binding_descriptors_[index] = {FindBindingView(binding, dimension, false),
                                         FindBindingView(binding, dimension, true),
                                         ++last_binding_version_};
  }
}

std::optional<u32> D3D12TextureCache::FindActiveView(const ShaderTextureBinding& shader_binding) {
  const FetchBinding& binding = fetch_binding(shader_binding.fetch_constant);
  const DataDimension dimension = ViewDimension(shader_binding);
  // The usual case needs no lookup. Both sides are mapped first, so a shader that reads 1D matches
  // a 2D texture.
  if (dimension == ViewDimension(binding.key.dimension)) {
    const FetchBindingDescriptors& views =
        fetch_binding_descriptors_[shader_binding.fetch_constant];
    return shader_binding.is_signed ? views.signed_srv_index : views.unsigned_srv_index;
  }
  // The stored indices are for the 3D view, so the 2D one is looked up on demand, and after its
  // first creation comes from the map of the wrapper. Other mismatches, such as a cube read of a
  // 2D texture, end in a null view.
  if (dimension == DataDimension::k2DOrStacked && binding.key.is_3d()) {
    return FindBindingView(binding, dimension, shader_binding.is_signed);
  }
  return {};
}

void D3D12TextureCache::WriteActiveTextureBindfulSRV(const ShaderTextureBinding& binding,
                                                     D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  const std::optional<u32> index = FindActiveView(binding);
  const D3D12_CPU_DESCRIPTOR_HANDLE source =
      index ? view_heap_.GetCpuHandle(*index)
            : command_processor_.provider().OffsetViewDescriptor(
                  null_srv_heap_->GetCPUDescriptorHandleForHeapStart(), NullViewIndex(binding));
  QEL_PROFILE_ZONE(
      "qel::graphics::d3d12::D3D12TextureCache::WriteActiveTextureBindfulSRV->"
      "CopyDescriptorsSimple");
  command_processor_.device()->CopyDescriptorsSimple(1, destination, source,
                                                     D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

u32 D3D12TextureCache::GetActiveTextureBindlessSRVIndex(const ShaderTextureBinding& binding) {
  // View heap indices and system view indices are used as one index space here. The null views
  // must follow kNullTexture2DArray in the order of kViewDimensions, so a cube read falls back on
  // that value plus 2.
  return FindActiveView(binding).value_or(
      static_cast<u32>(SystemBindlessView::kNullTexture2DArray) + NullViewIndex(binding));
}

// A key holds only the version of its slot, not the dimension or signedness the shader asks for.
// The keys must therefore have been written for the same bindings in the same order. A count of
// zero is up to date.
bool D3D12TextureCache::AreActiveTextureSrvKeysUpToDate(const TextureSrvKey* keys,
                                                        const ShaderTextureBinding* bindings,
                                                        std::size_t count) const {
  for (std::size_t i = 0; i < count; ++i) {
    if (keys[i].binding_version != fetch_binding_descriptors_[bindings[i].fetch_constant].version) {
      return false;
    }
  }
  return true;
}

void D3D12TextureCache::WriteActiveTextureSrvKeys(TextureSrvKey* keys,
                                                  const ShaderTextureBinding* bindings,
                                                  std::size_t count) const {
  for (std::size_t i = 0; i < count; ++i) {
    keys[i] = {fetch_binding_descriptors_[bindings[i].fetch_constant].version};
  }
}

void D3D12TextureCache::WriteSampler(SamplerParameters parameters,
                                     D3D12_CPU_DESCRIPTOR_HANDLE destination) const {
  const D3D12_SAMPLER_DESC desc = parameters.ToDesc();
  command_processor_.device()->CreateSampler(&desc, destination);
}

// Takes the texture from fetch constant 0. On a null result none of the outputs has been written;
// width_out and height_out may be null.
ID3D12Resource* D3D12TextureCache::RequestSwapTexture(D3D12_SHADER_RESOURCE_VIEW_DESC& view_out,
                                                      xenos::TextureFormat& format_out,
                                                      u32* width_out, u32* height_out) {
  const xenos::pl_gpu_texture_fetch_t fetch = register_file().GetTextureFetch(0);
  const TextureKey wanted_key = GetTextureKey(fetch);
  if (wanted_key.base_page == 0 || wanted_key.dimension != DataDimension::k2DOrStacked) {
    return nullptr;
  }
  // The flag covers just this one lookup, and is cleared before the early return below so that
  // later textures are not created as front buffers.
  is_front_buffer_ = true;
  auto* const texture = static_cast<D3D12Texture*>(GetOrCreateTexture(wanted_key));
  is_front_buffer_ = false;
  if (!texture || !EnsureTextureLoaded(*texture)) return nullptr;
  texture->MarkUsed();
  texture->TransitionTo(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);

  const TextureKey& key = texture->key();
  const HostTextureFormat host = GetHostFormat(key);
  // Unlike the views of DescribeView, this is a plain 2D view of the top level, with the guest
  // swizzle composed with that of the host format.
  view_out = {.Format = host.unsigned_view,
              .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
              .Shader4ComponentMapping = ComposeHostSwizzle(fetch.swizzle, host.swizzle) |
                                         D3D12_SHADER_COMPONENT_MAPPING_ALWAYS_SET_BIT,
              .Texture2D = {.MipLevels = 1}};
  format_out = key.format;
  if (width_out) *width_out = key.width();
  if (height_out) *height_out = key.height();
  return texture->resource();
}

}  // namespace qel::graphics::d3d12
