#pragma once

#include <array>
#include <bitset>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "dxbc/assembler.h"
#include "dxbc/reflection.h"
#include "graphics/pipeline/shader/dxbc/bindings.h"
#include "graphics/pipeline/shader/dxbc/system_constants.h"
#include "graphics/pipeline/shader/dxbc/temp.h"
#include "graphics/pipeline/shader/shader.h"

namespace qel::graphics::dxbc {

// The constant buffers, views and samplers of one translation. Asking for an operand records its
// resource as used, and only used resources are declared. Registers are fixed (bindings.h), while
// the ids that operands carry are assigned in the order of first use.
class ResourceTable {
 public:
  ResourceTable(const Shader& shader, bool bindless);

  // A system constant from its dword number `dword` on: x of the operand is that dword, y the
  // next, up to the end of the 16-byte row.
  template <typename T>
  Src SystemVector(T SystemConstants::* member, u32 dword = 0) {
    static constexpr SystemConstants kLayout{};
    const auto* start = reinterpret_cast<const char*>(&(kLayout.*member));
    return SystemVectorAt((start - reinterpret_cast<const char*>(&kLayout)) / sizeof(u32), dword);
  }
  // One dword of a system constant, replicated.
  template <typename T>
  Src SystemScalar(T SystemConstants::* member, u32 dword = 0) {
    return SystemVector(member, dword).Select(0);
  }

  Src FloatConstant(Index packed_index);
  // The dword that holds this bool constant, at bit `index % 32`.
  Src BoolConstantDword(u32 index);
  Src LoopConstant(u32 index);
  Src VertexFetchDword(u32 slot, u32 dword) { return FetchDword(2 * slot + dword); }
  Src TextureFetchDword(u32 index, u32 dword) { return FetchDword(6 * index + dword); }

  Src SharedMemorySrv();
  Src SharedMemoryUav();
  Src EdramUav();

  // These return the position in the binding list, adding the binding when it is new. A full list
  // yields its last position.
  u32 GetTextureBindingIndex(u32 fetch_constant, ucode::FetchDimension dimension, bool is_signed);
  u32 GetSamplerBindingIndex(u32 fetch_constant, xenos::TextureFilter mag_filter,
                             xenos::TextureFilter min_filter, xenos::TextureFilter mip_filter,
                             xenos::AnisoFilter aniso_filter);

  // In bindless mode, these first load the binding's heap index into `scratch`, which must keep it
  // for as long as the operand is in use.
  Src LoadTexture(Assembler& a, u32 binding_index, TempComponent scratch);
  Src LoadSampler(Assembler& a, u32 binding_index, TempComponent scratch);

  std::span<const ShaderTextureBinding> texture_bindings() const { return texture_bindings_; }
  std::span<const ShaderSamplerBinding> sampler_bindings() const { return sampler_bindings_; }

  // For the container, once all code has been emitted. The reflection refers to this table.
  void Declare(Assembler& a) const;
  Reflection Reflect() const;
  u64 GetFeatureFlags() const;

 private:
  // The position in `srvs_` is the id.
  struct Srv {
    std::string name;
    std::optional<ucode::FetchDimension> dimension;  // none for the shared memory
    SrvSpace space;
    u32 reg;

    bool is_unbounded() const { return space != SrvSpace::kMain; }
  };

  Src ConstantBufferRow(CbufferRegister reg, Index row);
  Src ConstantBufferDword(CbufferRegister reg, u32 dword);
  Src SystemVectorAt(u32 member_start, u32 dword);
  Src FetchDword(u32 dword);
  Src Uav(UavRegister reg);
  std::optional<u32> FindSrv(SrvSpace space, u32 reg) const;
  u32 AddSrv(Srv srv);
  u32 binding_count() const { return texture_bindings_.size() + sampler_bindings_.size(); }
  u32 NextDescriptorIndex() const { return bindless_ ? binding_count() + 1 : 0; }

  std::optional<u32> FindConstantBuffer(CbufferRegister reg) const;
  u32 GetConstantBufferRowCount(CbufferRegister reg) const;
  std::vector<Variable> ReflectVariables(CbufferRegister reg) const;

  const Shader& shader_;
  const bool bindless_;

  // In the order of their ids.
  std::vector<CbufferRegister> constant_buffers_ = {CbufferRegister::kSystemConstants};
  std::vector<Srv> srvs_;
  std::vector<UavRegister> uavs_;

  // Indexed by the first dword of a member.
  std::bitset<sizeof(SystemConstants) / sizeof(u32)> system_constants_used_;

  std::vector<ShaderTextureBinding> texture_bindings_;
  std::vector<ShaderSamplerBinding> sampler_bindings_;
  std::vector<std::string> bindful_sampler_names_;
};

// A UAV operand of the table as the destination of a store or, with mask 0, of an atomic.
inline Dest UavDest(const Src& uav, u32 mask) { return {uav, mask}; }

}  // namespace qel::graphics::dxbc
