// Describes the used resources twice: as declarations in the code and as reflection data.

#include <algorithm>
#include <cstddef>
#include <utility>

#include "dxbc/container.h"
#include "graphics/pipeline/shader/dxbc/resource_table.h"

namespace qel::graphics::dxbc {
namespace {

constexpr u32 kRowSize = 16;
// A row has four dwords of 32 bits, hence 128 bool constants.
constexpr u32 kBoolConstantRows = xenos::kBoolConstantCount / 128;
constexpr u32 kLoopConstantRows = xenos::kLoopConstantCount / 4;
// A texture fetch constant takes six dwords, so two of them fill three rows. Vertex fetch
// constants, two dwords each, are read from the same rows.
constexpr u32 kFetchConstantRows = xenos::kTextureFetchConstantCount * 6 / 4;

// Positions in the list of GetVariableTypes.
enum TypeIndex : u32 {
  kFloat,
  kFloat2,
  kFloat3,
  kFloat4,
  kDword,
  kUint2,
  kUint4,
  kFloat4Array4,
  kFloat4Array6,
  kFloatConstantArray,
  kUint4Array2,
  kLoopConstantArray,
  kFetchConstantArray,
  kDescriptorIndexArray,
};

// Variables refer to a type by its position, so the entries must stay in the order of TypeIndex; a
// mismatch would still compile. The array lengths that depend on the shader are passed in, and the
// float constant array keeps at least one element even when the shader has no float constants.
std::vector<VariableType> GetVariableTypes(u16 float_constant_rows, u16 descriptor_index_rows) {
  constexpr auto kF = VariableBaseType::kFloat;
  constexpr auto kU = VariableBaseType::kUInt;
  return {
      {"float", kF, 1},
      {"float2", kF, 2},
      {"float3", kF, 3},
      {"float4", kF, 4},
      {"dword", kU, 1},
      {"uint2", kU, 2},
      {"uint4", kU, 4},
      {"float4", kF, 4, 4},
      {"float4", kF, 4, 6},
      {"float4", kF, 4, std::max<u16>(float_constant_rows, 1)},
      {"uint4", kU, 4, 2},
      {"uint4", kU, 4, kLoopConstantRows},
      {"uint4", kU, 4, kFetchConstantRows},
      {"uint4", kU, 4, descriptor_index_rows},
  };
}

// Offset and size are taken from the struct and follow its layout by themselves, but the type is
// chosen by hand and must be changed along with the member. The member `flags` is reflected as
// "pl_flags".
#define SYSTEM_CONSTANT(member, type) \
  {"pl_" #member, offsetof(SystemConstants, member), sizeof(SystemConstants::member), type}
// Usage is left out here, as it differs between shaders; ReflectVariables fills it in on a copy.
constexpr Variable kSystemConstants[] = {
    SYSTEM_CONSTANT(flags, kDword),
    SYSTEM_CONSTANT(tessellation_factor_range, kFloat2),
    SYSTEM_CONSTANT(line_loop_closing_index, kDword),
    SYSTEM_CONSTANT(vertex_index_endian, kDword),
    SYSTEM_CONSTANT(vertex_index_offset, kDword),
    SYSTEM_CONSTANT(vertex_index_min_max, kUint2),
    SYSTEM_CONSTANT(user_clip_planes, kFloat4Array6),
    SYSTEM_CONSTANT(ndc_scale, kFloat3),
    SYSTEM_CONSTANT(point_vertex_diameter_min, kFloat),
    SYSTEM_CONSTANT(ndc_offset, kFloat3),
    SYSTEM_CONSTANT(point_vertex_diameter_max, kFloat),
    SYSTEM_CONSTANT(point_constant_diameter, kFloat2),
    SYSTEM_CONSTANT(point_screen_diameter_to_ndc_radius, kFloat2),
    SYSTEM_CONSTANT(texture_swizzled_signs, kUint4Array2),
    SYSTEM_CONSTANT(textures_resolution_scaled, kDword),
    SYSTEM_CONSTANT(sample_count_log2, kUint2),
    SYSTEM_CONSTANT(alpha_test_reference, kFloat),
    SYSTEM_CONSTANT(alpha_to_mask, kDword),
    SYSTEM_CONSTANT(edram_32bpp_tile_pitch_dwords_scaled, kDword),
    SYSTEM_CONSTANT(edram_depth_base_dwords_scaled, kDword),
    SYSTEM_CONSTANT(color_exp_bias, kFloat4),
    SYSTEM_CONSTANT(edram_poly_offset_front, kFloat2),
    SYSTEM_CONSTANT(edram_poly_offset_back, kFloat2),
    SYSTEM_CONSTANT(edram_stencil, kUint4Array2),
    SYSTEM_CONSTANT(edram_rt_base_dwords_scaled, kUint4),
    SYSTEM_CONSTANT(edram_rt_format_flags, kUint4),
    SYSTEM_CONSTANT(edram_rt_clamp, kFloat4Array4),
    SYSTEM_CONSTANT(edram_rt_keep_mask, kUint4Array2),
    SYSTEM_CONSTANT(edram_rt_blend_factors_ops, kUint4),
    SYSTEM_CONSTANT(edram_blend_constant, kFloat4),
    SYSTEM_CONSTANT(alpha_exp_bias, kFloat4),
};
#undef SYSTEM_CONSTANT

// By register.
constexpr std::string_view kConstantBufferNames[] = {"pl_system_cbuffer", "pl_float_cbuffer",
                                                     "pl_bool_loop_cbuffer", "pl_fetch_cbuffer",
                                                     "pl_descriptor_indices_cbuffer"};

// Declarations and reflection data number the dimensions differently.
struct TextureDimensions {
  ResourceDimension declared;
  BindingDimension reflected;
};

// 2D textures are declared as arrays, so a fetch from one has to supply a layer. 1D does not get
// here, since GetTextureBindingIndex has replaced it by 2D. The cases must group dimensions as
// GetTextureKind does: a bindless array keeps the dimension of the first binding that asked for it
// and stands for all the later ones.
TextureDimensions GetTextureDimensions(ucode::FetchDimension dimension) {
  switch (dimension) {
    case ucode::FetchDimension::k3D:
      return {ResourceDimension::kTexture3D, BindingDimension::kTexture3D};
    case ucode::FetchDimension::kCube:
      return {ResourceDimension::kTextureCube, BindingDimension::kTextureCube};
    default:
      return {ResourceDimension::kTexture2DArray, BindingDimension::kTexture2DArray};
  }
}

}  // namespace

// Empty when no operand has asked for the buffer. The system constants are in the list from the
// start, so they are found, and declared, even if the code never reads them.
std::optional<u32> ResourceTable::FindConstantBuffer(CbufferRegister reg) const {
  const auto found = std::ranges::find(constant_buffers_, reg);
  if (found == constant_buffers_.end()) return std::nullopt;
  return found - constant_buffers_.begin();
}

// The count for the descriptor indices follows from the current number of bindings, so it is final
// only once the last texture and sampler have been registered. The division for the system
// constants drops a partial row, so the size of the struct has to be a multiple of 16 bytes.
u32 ResourceTable::GetConstantBufferRowCount(CbufferRegister reg) const {
  switch (reg) {
    case CbufferRegister::kSystemConstants:
      return sizeof(SystemConstants) / kRowSize;
    case CbufferRegister::kFloatConstants:
      return shader_.float_constant_count();
    case CbufferRegister::kBoolLoopConstants:
      return kBoolConstantRows + kLoopConstantRows;
    case CbufferRegister::kFetchConstants:
      return kFetchConstantRows;
    default:
      return GetDescriptorIndexRowCount(binding_count());
  }
}

// Each declaration repeats the id that operands already carry, which is why it comes from a
// position in a list and not from the order of declaring. A resource first requested after this
// call would have operands but no declaration.
void ResourceTable::Declare(Assembler& a) const {
  using enum CbufferRegister;
  // The most frequently read buffers come first.
  for (const CbufferRegister buffer : {kFloatConstants, kSystemConstants, kFetchConstants,
                                       kDescriptorIndices, kBoolLoopConstants}) {
    const std::optional<u32> id = FindConstantBuffer(buffer);
    if (!id) continue;
    // Only float constants can be read at a row computed at run time; the other buffers are read
    // through ConstantBufferDword or SystemVectorAt, which take fixed dword numbers. Indexing a
    // buffer dynamically requires the dynamic access pattern in its declaration.
    const bool is_dynamic =
        buffer == kFloatConstants && shader_.float_constants_dynamically_addressed();
    const u32 reg = std::to_underlying(buffer);
    a.OpDclConstantBuffer(Src::DclCB(*id, reg, reg), GetConstantBufferRowCount(buffer),
                          is_dynamic ? ConstantBufferAccessPattern::kDynamicIndexed
                                     : ConstantBufferAccessPattern::kImmediateIndexed);
  }

  // LoadSampler uses id 0 for every bindless sampler, so a single range from register 0 covers
  // them all.
  if (bindless_ && !sampler_bindings_.empty()) a.OpDclSampler(Src::DclS(0, 0, kUnbounded));
  // Does nothing in bindless mode, where no names are collected.
  for (u32 i = 0; i < bindful_sampler_names_.size(); ++i) a.OpDclSampler(Src::DclS(i, i, i));

  for (u32 id = 0; id < srvs_.size(); ++id) {
    const Srv& srv = srvs_[id];
    // The last two arguments are the first and last register of the range, equal for a single
    // view.
    const Src range = Src::DclT(id, srv.reg, srv.is_unbounded() ? kUnbounded : srv.reg);
    // Without a dimension the view is the shared memory, a raw buffer.
    if (srv.dimension) {
      a.OpDclResource(GetTextureDimensions(*srv.dimension).declared, ResourceReturnType::kFloat,
                      range, std::to_underlying(srv.space));
    } else {
      a.OpDclResourceRaw(range);
    }
  }

  for (u32 id = 0; id < uavs_.size(); ++id) {
    const u32 reg = std::to_underlying(uavs_[id]);
    // The rasterizer-ordered flag makes overlapping pixels access the EDRAM one after another in
    // drawing order. Without it, their reads and writes of the same sample could interleave.
    if (uavs_[id] == UavRegister::kEdram) {
      a.OpDclUnorderedAccessViewTyped(ResourceDimension::kBuffer, kUAVFlagRasterizerOrdered,
                                      ResourceReturnType::kUInt, Src::DclU(id, reg, reg));
    } else {
      a.OpDclUnorderedAccessViewRaw(0, Src::DclU(id, reg, reg));
    }
  }
}

std::vector<Variable> ResourceTable::ReflectVariables(CbufferRegister reg) const {
  const u32 size = GetConstantBufferRowCount(reg) * kRowSize;
  switch (reg) {
    case CbufferRegister::kSystemConstants: {
      std::vector variables(std::begin(kSystemConstants), std::end(kSystemConstants));
      for (Variable& variable : variables) {
        // Matches the bit that SystemVectorAt sets: a member at byte offset 20 is dword 5. Reading
        // any part of a member marks the whole of it as used.
        variable.is_used = system_constants_used_[variable.offset / sizeof(u32)];
      }
      return variables;
    }
    case CbufferRegister::kFloatConstants:
      return {{"pl_float_constants", 0, size, kFloatConstantArray}};
    case CbufferRegister::kBoolLoopConstants: {
      // The bool constants come first and the loop constants fill the rest, the same layout that
      // LoopConstant addresses. The type kUint4Array2 fixes the bool part at two rows, so
      // kBoolConstantRows must be 2, which means 256 bool constants.
      const u32 bool_size = kBoolConstantRows * kRowSize;
      // Usage comes from what the shader reports, not from the operands requested, and one set bit
      // in any word marks the whole array as used.
      const bool uses_bools =
          std::ranges::any_of(shader_.bool_constants_used(), [](u32 bits) { return bits != 0; });
      return {{"pl_bool_constants", 0, bool_size, kUint4Array2, uses_bools},
              {"pl_loop_constants", bool_size, size - bool_size, kLoopConstantArray,
               shader_.loop_constants_used() != 0}};
    }
    case CbufferRegister::kFetchConstants:
      return {{"pl_fetch_constants", 0, size, kFetchConstantArray}};
    default:
      return {{"pl_descriptor_indices", 0, size, kDescriptorIndexArray}};
  }
}

// Must describe the same ids, registers and ranges as Declare, so a change to one of them needs
// the same change in the other. Both read the finished lists and leave the table as it is.
Reflection ResourceTable::Reflect() const {
  Reflection reflection;
  if (bindless_) reflection.compile_flags |= kCompileFlagUnboundedDescriptorTables;
  // The list is complete whichever buffers are used, because leaving out an entry would shift the
  // positions that TypeIndex relies on.
  reflection.types =
      GetVariableTypes(shader_.float_constant_count(), GetDescriptorIndexRowCount(binding_count()));

  // Goes by register, unlike the list, which is in order of first use. If the fetch constants are
  // the first buffer asked for, they have id 1 but register 3, so the id has to be looked up.
  for (u32 reg = 0; reg < std::to_underlying(CbufferRegister::kCount); ++reg) {
    const auto buffer = static_cast<CbufferRegister>(reg);
    if (const std::optional<u32> id = FindConstantBuffer(buffer)) {
      reflection.constant_buffers.push_back({kConstantBufferNames[reg], *id,
                                             GetConstantBufferRowCount(buffer) * kRowSize,
                                             ReflectVariables(buffer)});
    }
  }

  std::vector<Binding>& bindings = reflection.bindings;
  if (bindless_ && !sampler_bindings_.empty()) {
    // A bind count of 0 denotes an unbounded range in reflection data.
    bindings.emplace_back(Binding::ForSampler("pl_samplers", 0, 0)).bind_count = 0;
  }
  for (u32 i = 0; i < bindful_sampler_names_.size(); ++i) {
    bindings.push_back(Binding::ForSampler(bindful_sampler_names_[i], i, i));
  }
  for (u32 id = 0; id < srvs_.size(); ++id) {
    const Srv& srv = srvs_[id];
    Binding& binding = bindings.emplace_back(
        srv.dimension ? Binding::ForTexture(srv.name, id, srv.reg,
                                            GetTextureDimensions(*srv.dimension).reflected,
                                            ResourceReturnType::kFloat, 4)
                      : Binding::ForRawBuffer(srv.name, id, srv.reg));
    // Needed to tell the bindless arrays apart, as they all start at register 0.
    binding.space = std::to_underlying(srv.space);
    if (srv.is_unbounded()) binding.bind_count = 0;
  }
  for (u32 id = 0; id < uavs_.size(); ++id) {
    const u32 reg = std::to_underlying(uavs_[id]);
    // The EDRAM has one component per element, a dword, which is why EmitEdramLoad selects
    // component 0.
    bindings.push_back(
        uavs_[id] == UavRegister::kEdram
            ? Binding::ForTypedBufferUAV("pl_edram", id, reg, ResourceReturnType::kUInt, 1)
            : Binding::ForRawBufferUAV("pl_shared_memory_uav", id, reg));
  }
  // Goes by id, so the register has to be read from the list before it can index the names.
  for (u32 id = 0; id < constant_buffers_.size(); ++id) {
    const u32 reg = std::to_underlying(constant_buffers_[id]);
    bindings.push_back(Binding::ForConstantBuffer(kConstantBufferNames[reg], id, reg));
  }
  return reflection;
}

// Tells the container which optional device features the code needs; it is 0 when no UAV is used.
// Pixel shaders may access a plain UAV without a flag, while a shared memory UAV in another
// graphics stage needs the feature for UAVs at every stage.
u64 ResourceTable::GetFeatureFlags() const {
  u64 flags = 0;
  for (const UavRegister uav : uavs_) {
    if (uav == UavRegister::kEdram) {
      flags |= kFeatureROVs;
    } else if (shader_.type() != xenos::ShaderType::kPixel) {
      flags |= kFeatureUAVsAtEveryStage;
    }
  }
  return flags;
}

}  // namespace qel::graphics::dxbc
