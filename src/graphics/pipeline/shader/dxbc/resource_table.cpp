/*
 * Turns requests for constants, memory, textures and samplers into operands for the generated
 * code, adding a resource to a list on first use and finding it there afterwards. Positions in the
 * constant buffer, SRV and UAV lists are the ids that operands carry, so entries are only ever
 * appended. Textures and samplers take two steps: asking for a binding index registers the
 * binding, and the load call later turns that index into an operand. Bindful bindings have a
 * register each; bindless ones share unbounded arrays, indexed through a constant buffer.
 */
#include "graphics/pipeline/shader/dxbc/resource_table.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace qel::graphics::dxbc {
namespace {

using ucode::FetchDimension;
using xenos::AnisoFilter;
using xenos::TextureFilter;

struct TextureKind {
  const char* name;
  SrvSpace bindless_space;
};

TextureKind GetTextureKind(FetchDimension dimension) {
  switch (dimension) {
    case FetchDimension::k3D:
      return {"3d", SrvSpace::kBindlessTextures3D};
    case FetchDimension::kCube:
      return {"cube", SrvSpace::kBindlessTexturesCube};
    default:
      return {"2d", SrvSpace::kBindlessTextures2D};
  }
}

u32 GetBindfulTextureRegister(u32 binding_index) {
  return std::to_underlying(SrvMainRegister::kBindfulTexturesStart) + binding_index;
}

// kUseFetchConst does not count as anisotropic, so GetSamplerBindingIndex leaves the requested
// filters alone for it.
bool IsAnisotropic(AnisoFilter filter) {
  return filter != AnisoFilter::kDisabled && filter != AnisoFilter::kUseFetchConst;
}

std::string GetSamplerName(const ShaderSamplerBinding& sampler) {
  if (IsAnisotropic(sampler.aniso_filter)) {
    // An enumerator of value n is named by the ratio 2^(n-1), so value 3 gives "_a4".
    return fmt::format("pl_sampler{}_a{}", sampler.fetch_constant,
                       1u << (std::to_underlying(sampler.aniso_filter) - 1));
  }
  const auto letter = [](TextureFilter filter) { return "plbf"[std::to_underlying(filter)]; };
  // kUseFetchConst gets no suffix, which keeps its name apart from that of kDisabled.
  return fmt::format("pl_sampler{}_{}{}{}{}", sampler.fetch_constant, letter(sampler.mag_filter),
                     letter(sampler.min_filter), letter(sampler.mip_filter),
                     sampler.aniso_filter == AnisoFilter::kDisabled ? "_a0" : "");
}

template <typename T>
u32 FindOrAppend(std::vector<T>& list, T value) {
  // For an absent value this is the size of the list, which is also the position it gets once
  // appended.
  const u32 position = std::ranges::find(list, value) - list.begin();
  if (position == list.size()) list.push_back(value);
  return position;
}

// The descriptor index is not part of a binding's key.
template <typename Binding>
std::optional<u32> FindBinding(const std::vector<Binding>& list, Binding key) {
  for (u32 i = 0; i < list.size(); ++i) {
    // In bindless mode the key arrives with the index a new binding would get, which no listed
    // binding has, so without this the comparison would never succeed.
    key.bindless_descriptor_index = list[i].bindless_descriptor_index;
    if (list[i] == key) return i;
  }
  return std::nullopt;
}

}  // namespace

// The shader is held by reference and must outlive the table.
ResourceTable::ResourceTable(const Shader& shader, bool bindless)
    : shader_(shader), bindless_(bindless) {}

Src ResourceTable::ConstantBufferRow(CbufferRegister reg, Index row) {
  return Src::CB(FindOrAppend(constant_buffers_, reg), std::to_underlying(reg), row);
}

Src ResourceTable::ConstantBufferDword(CbufferRegister reg, u32 dword) {
  return ConstantBufferRow(reg, dword / 4).Select(dword % 4);
}

// For a member that starts at dword 5, `dword` 1 gives first = 6, which is row 1 with the swizzle
// starting at z. The usage bit set is 5, not 6, because reflection looks members up by their
// start.
Src ResourceTable::SystemVectorAt(u32 member_start, u32 dword) {
  static constexpr u32 kFromComponent[] = {Swizzle("xyzw"), Swizzle("yzw"), Swizzle("zw"),
                                           Swizzle("w")};
  system_constants_used_.set(member_start);
  const u32 first = member_start + dword;
  return ConstantBufferRow(CbufferRegister::kSystemConstants, first / 4)
      .Swizzled(kFromComponent[first % 4]);
}

Src ResourceTable::FloatConstant(Index packed_index) {
  return ConstantBufferRow(CbufferRegister::kFloatConstants, packed_index);
}

// Bool constant 70 is bit 6 of dword 2.
Src ResourceTable::BoolConstantDword(u32 index) {
  return ConstantBufferDword(CbufferRegister::kBoolLoopConstants, index / 32);
}

// Loop constants take a dword each and follow the bool constants, packed 32 to a dword, in the
// same buffer.
Src ResourceTable::LoopConstant(u32 index) {
  return ConstantBufferDword(CbufferRegister::kBoolLoopConstants,
                             xenos::kBoolConstantCount / 32 + index);
}

Src ResourceTable::FetchDword(u32 dword) {
  return ConstantBufferDword(CbufferRegister::kFetchConstants, dword);
}

std::optional<u32> ResourceTable::FindSrv(SrvSpace space, u32 reg) const {
  for (u32 id = 0; id < srvs_.size(); ++id) {
    if (srvs_[id].space == space && srvs_[id].reg == reg) return id;
  }
  return std::nullopt;
}

u32 ResourceTable::AddSrv(Srv srv) {
  srvs_.push_back(std::move(srv));
  return srvs_.size() - 1;
}

Src ResourceTable::SharedMemorySrv() {
  const u32 reg = std::to_underlying(SrvMainRegister::kSharedMemory);
  std::optional<u32> id = FindSrv(SrvSpace::kMain, reg);
  if (!id) id = AddSrv({"pl_shared_memory_srv", std::nullopt, SrvSpace::kMain, reg});
  return Src::T(*id, reg);
}

Src ResourceTable::Uav(UavRegister reg) {
  return Src::U(FindOrAppend(uavs_, reg), std::to_underlying(reg));
}

Src ResourceTable::SharedMemoryUav() { return Uav(UavRegister::kSharedMemory); }

Src ResourceTable::EdramUav() { return Uav(UavRegister::kEdram); }

u32 ResourceTable::GetTextureBindingIndex(u32 fetch_constant, FetchDimension dimension,
                                          bool is_signed) {
  // Lets 1D and 2D fetches from one fetch constant share a binding.
  if (dimension == FetchDimension::k1D) dimension = FetchDimension::k2D;
  // Textures and samplers draw descriptor indices from one sequence that starts at 1: after two
  // textures and a sampler, the next binding of either sort gets 4.
  const ShaderTextureBinding binding{NextDescriptorIndex(), fetch_constant, dimension, is_signed};
  if (const auto found = FindBinding(texture_bindings_, binding)) return *found;
  const u32 index = texture_bindings_.size();
  if (index == kMaxTextureBindings) return index - 1;

  texture_bindings_.push_back(binding);
  const TextureKind kind = GetTextureKind(dimension);
  if (!bindless_) {
    AddSrv({fmt::format("pl_texture{}_{}_{}", fetch_constant, kind.name, is_signed ? 's' : 'u'),
            dimension, SrvSpace::kMain, GetBindfulTextureRegister(index)});
  } else if (!FindSrv(kind.bindless_space, 0)) {
    // One array at register 0 of its space serves all bindings of this kind, so only the first of
    // them adds it.
    AddSrv({fmt::format("pl_textures_{}", kind.name), dimension, kind.bindless_space, 0});
  }
  return index;
}

u32 ResourceTable::GetSamplerBindingIndex(u32 fetch_constant, TextureFilter mag_filter,
                                          TextureFilter min_filter, TextureFilter mip_filter,
                                          AnisoFilter aniso_filter) {
  // The requested filters are overridden, so requests that differ only in them share a binding.
  // The sampler's name leaves the filters out and relies on this.
  if (IsAnisotropic(aniso_filter)) {
    aniso_filter = std::min(aniso_filter, AnisoFilter::kMax_16_1);
    mag_filter = min_filter = mip_filter = TextureFilter::kLinear;
  }
  const ShaderSamplerBinding binding{
      NextDescriptorIndex(), fetch_constant, mag_filter, min_filter, mip_filter, aniso_filter};
  if (const auto found = FindBinding(sampler_bindings_, binding)) return *found;
  const u32 index = sampler_bindings_.size();
  if (index == kMaxSamplerBindings) return index - 1;

  sampler_bindings_.push_back(binding);
  // Pushed in step with the bindings, so a name's position is also the sampler's register.
  if (!bindless_) bindful_sampler_names_.push_back(GetSamplerName(binding));
  return index;
}

// The index must come from GetTextureBindingIndex, which has added the SRV that is looked up and
// dereferenced here.
Src ResourceTable::LoadTexture(Assembler& a, u32 binding_index, TempComponent scratch) {
  if (!bindless_) {
    const u32 reg = GetBindfulTextureRegister(binding_index);
    return Src::T(*FindSrv(SrvSpace::kMain, reg), reg);
  }
  const ShaderTextureBinding& binding = texture_bindings_[binding_index];
  a.OpMov(scratch, ConstantBufferDword(CbufferRegister::kDescriptorIndices,
                                       binding.bindless_descriptor_index));
  return Src::T(*FindSrv(GetTextureKind(binding.dimension).bindless_space, 0), scratch.AsIndex());
}

Src ResourceTable::LoadSampler(Assembler& a, u32 binding_index, TempComponent scratch) {
  // A bindful sampler's id and register both equal its binding index.
  if (!bindless_) return Src::S(binding_index, binding_index);
  a.OpMov(scratch, ConstantBufferDword(CbufferRegister::kDescriptorIndices,
                                       sampler_bindings_[binding_index].bindless_descriptor_index));
  return Src::S(0, scratch.AsIndex());
}

}  // namespace qel::graphics::dxbc
