/*
 * Flattens a D3D12 root signature description into an array of RootRange, and builds a
 * RootSignature from the bytes of such an array. FlattenRootSignature turns parameters and static
 * samplers into ranges and rejects registers that are bound twice. RootSignature::Create copies
 * the ranges back, makes their static samplers and notes which tables need a heap's descriptor
 * set. Pipelines then look up single registers with Find, and get the ranges that shaders index
 * with GetHeapRanges.
 */
#include "d3d12_vulkan/root_signature.h"

#include <fmt/format.h>

#include <cstring>

namespace qel::d3d12_vulkan {
namespace {

using dxbc::RegisterClass;
using Source = RootRange::Source;
using Result = std::expected<void, std::string>;

// Two ranges clash only if some stage sees both and they share a register of the same class and
// space. The ends are exclusive and computed in 64 bits, as a count may reach the top of the u32
// range. Registers 0 to 3 and register 4 do not clash, since 4 < 0 + 4 is false.
bool Overlap(const RootRange& a, const RootRange& b) {
  const bool share_a_stage = a.visibility == b.visibility ||
                             a.visibility == D3D12_SHADER_VISIBILITY_ALL ||
                             b.visibility == D3D12_SHADER_VISIBILITY_ALL;
  return share_a_stage && a.register_class == b.register_class && a.space == b.space &&
         a.first_register < u64(b.first_register) + b.count &&
         b.first_register < u64(a.first_register) + a.count;
}

// Adds one range for each descriptor range of the table. The error is the end of a sentence that
// FlattenRootSignature begins, as in "Root parameter 2 has an empty range".
Result AddTable(const D3D12_ROOT_PARAMETER& table, u32 index, std::vector<RootRange>& ranges) {
  u32 next_offset = 0;
  for (const D3D12_DESCRIPTOR_RANGE& range : std::span(table.DescriptorTable.pDescriptorRanges,
                                                       table.DescriptorTable.NumDescriptorRanges)) {
    if (range.NumDescriptors == 0) return std::unexpected("has an empty range");
    RegisterClass register_class;
    switch (range.RangeType) {
      case D3D12_DESCRIPTOR_RANGE_TYPE_SRV:
        register_class = RegisterClass::kResource;
        break;
      case D3D12_DESCRIPTOR_RANGE_TYPE_UAV:
        register_class = RegisterClass::kUnorderedAccessView;
        break;
      case D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER:
        register_class = RegisterClass::kSampler;
        break;
      default:
        return std::unexpected("has a range of constant buffers, which is not supported");
    }
    const bool appends =
        range.OffsetInDescriptorsFromTableStart == D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND;
    // An appended range starts where the one before it in the list ends, not after the furthest
    // one. Ranges of 3 appended, 2 at offset 10 and 1 appended get the offsets 0, 10 and 12.
    const u32 offset = appends ? next_offset : range.OffsetInDescriptorsFromTableStart;
    ranges.push_back({Source::kTable, register_class, table.ShaderVisibility, range.RegisterSpace,
                      range.BaseShaderRegister, range.NumDescriptors, index, offset});
    next_offset = offset + range.NumDescriptors;
  }
  return {};
}

Result AddParameter(const D3D12_ROOT_PARAMETER& parameter, u32 index,
                    std::vector<RootRange>& ranges) {
  // Root constants and root CBVs each fill one register, so count keeps its default of 1. Tables
  // do not use this range; AddTable makes its own.
  RootRange range = {.register_class = RegisterClass::kConstantBuffer,
                     .visibility = parameter.ShaderVisibility,
                     .parameter = index};
  switch (parameter.ParameterType) {
    case D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE:
      return AddTable(parameter, index, ranges);
    case D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS:
      range.source = Source::kConstants;
      range.space = parameter.Constants.RegisterSpace;
      range.first_register = parameter.Constants.ShaderRegister;
      range.constant_count = parameter.Constants.Num32BitValues;
      // RootArguments has room for this many words in each parameter. The limit is checked for
      // each parameter alone, not for their sum.
      if (range.constant_count == 0 || range.constant_count > kMaxRootConstants) {
        return std::unexpected(fmt::format("must have 1 to {} constants", kMaxRootConstants));
      }
      break;
    case D3D12_ROOT_PARAMETER_TYPE_CBV:
      range.source = Source::kConstantBufferView;
      range.space = parameter.Descriptor.RegisterSpace;
      range.first_register = parameter.Descriptor.ShaderRegister;
      break;
    default:
      return std::unexpected("is a root SRV or UAV, which is not supported");
  }
  ranges.push_back(range);
  return {};
}

}  // namespace

bool RootRange::IsVisibleTo(dxbc::Stage stage) const {
  static_assert(D3D12_SHADER_VISIBILITY_PIXEL - D3D12_SHADER_VISIBILITY_VERTEX ==
                u32(dxbc::Stage::kPixel));
  // Compute pipelines ignore the visibility.
  return visibility == D3D12_SHADER_VISIBILITY_ALL || stage == dxbc::Stage::kCompute ||
         visibility - D3D12_SHADER_VISIBILITY_VERTEX == u32(stage);
}

bool RootRange::is_in_heap_set() const {
  // Only tables have ranges with a count above 1. A table range of 8 SRVs goes to the heap set,
  // while one SRV is pushed, and so is each register of a range of 8 UAVs.
  return count > 1 && register_class != RegisterClass::kUnorderedAccessView;
}

std::expected<std::vector<RootRange>, std::string> FlattenRootSignature(
    const D3D12_ROOT_SIGNATURE_DESC& desc) {
  // Parameter numbers become bits in u32 masks and indices into arrays of this size.
  if (desc.NumParameters > dxbc::kRootParameterCount) {
    return std::unexpected(
        fmt::format("A root signature can have at most {} parameters", dxbc::kRootParameterCount));
  }
  std::vector<RootRange> ranges;
  for (u32 index = 0; index < desc.NumParameters; ++index) {
    if (const Result added = AddParameter(desc.pParameters[index], index, ranges); !added) {
      return std::unexpected(fmt::format("Root parameter {} {}", index, added.error()));
    }
  }
  for (const D3D12_STATIC_SAMPLER_DESC& sampler :
       std::span(desc.pStaticSamplers, desc.NumStaticSamplers)) {
    ranges.push_back({.source = Source::kStaticSampler,
                      .register_class = RegisterClass::kSampler,
                      .visibility = sampler.ShaderVisibility,
                      .space = sampler.RegisterSpace,
                      .first_register = sampler.ShaderRegister,
                      .sampler = sampler});
  }
  // Compares each pair once. This runs after all ranges are known, since a static sampler can
  // clash with a table's range.
  for (size_t later = 1; later < ranges.size(); ++later) {
    for (size_t earlier = 0; earlier < later; ++earlier) {
      if (!Overlap(ranges[earlier], ranges[later])) continue;
      return std::unexpected(fmt::format(
          "Register {}{} of space {} is bound twice", "btus"[u32(ranges[later].register_class)],
          std::max(ranges[earlier].first_register, ranges[later].first_register),
          ranges[later].space));
    }
  }
  return ranges;
}

ComPtr<RootSignature> RootSignature::Create(Device& device, std::span<const u8> blob) {
  // The blob must hold whole ranges. An empty one is valid and gives a root signature without any.
  if (blob.size() % sizeof(RootRange)) {
    Unsupported("a root signature that D3D12SerializeRootSignature did not write");
    return nullptr;
  }
  const ComPtr<RootSignature> signature = MakeCom<RootSignature>(device);
  for (size_t offset = 0; offset < blob.size(); offset += sizeof(RootRange)) {
    RootRange& range = signature->ranges_.emplace_back();
    // Copied as bytes because the blob need not be aligned for a RootRange. The struct's layout is
    // thus the serialized format, and the writer and reader must agree on it.
    std::memcpy(&range, &blob[offset], sizeof(range));
    // An entry is added for every range, null or not, because GetStaticSampler uses a range's
    // index in ranges_ to find its sampler.
    ViewPtr& sampler = signature->samplers_.emplace_back();
    if (range.source == Source::kStaticSampler) {
      sampler = device.samplers().Get(range.sampler);
      if (!sampler) return nullptr;
    } else if (range.is_in_heap_set()) {
      // Samplers and views live in separate heaps, so each has its own mask. Several ranges of one
      // table set the same bit.
      const bool holds_samplers = range.register_class == RegisterClass::kSampler;
      (holds_samplers ? signature->sampler_heap_tables_ : signature->view_heap_tables_) |=
          1u << range.parameter;
    }
  }
  return signature;
}

// The result points into ranges_, which GetStaticSampler needs to compute the index. The first
// match wins.
const RootRange* RootSignature::Find(const PushedRegister& pushed) const {
  for (const RootRange& range : ranges_) {
    // Pushed registers carry no space, so only space 0 can match. Subtracting after the lower
    // bound check cannot wrap: with first register 5 and count 3, register 7 gives 2 and matches,
    // while 8 gives 3 and does not.
    if (range.register_class == pushed.register_class && range.space == 0 &&
        range.IsVisibleTo(pushed.stage) && pushed.number >= range.first_register &&
        pushed.number - range.first_register < range.count) {
      return &range;
    }
  }
  return nullptr;
}

std::vector<dxbc::HeapRange> RootSignature::GetHeapRanges(dxbc::Stage stage) const {
  std::vector<dxbc::HeapRange> heap_ranges;
  for (const RootRange& range : ranges_) {
    if (!range.is_in_heap_set() || !range.IsVisibleTo(stage)) continue;
    // The parameter is also the index of the table's base in the push constants that
    // RootArguments::PushTableBases writes.
    heap_ranges.push_back({range.register_class, range.space, range.first_register, range.count,
                           range.parameter, range.offset_in_table});
  }
  return heap_ranges;
}

}  // namespace qel::d3d12_vulkan
