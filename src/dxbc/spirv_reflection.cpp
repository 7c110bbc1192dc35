/*
 * Reads the declarations of a SPIR-V module to learn what a pipeline must provide: pushed
 * descriptors, specialization defaults, and whether heap sets or sample shading are used.
 * ReflectSpirv splits the words into instructions and passes them to Visit, which notes facts
 * about ids in a map and combines them when a variable appears. A malformed module or an
 * unsupported pushed variable ends the walk with an error.
 */
#include "dxbc/spirv_reflection.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <spirv/unified1/spirv.hpp>
#include <unordered_map>

#include "dxbc/spirv_translator.h"

namespace qel::graphics::dxbc {

namespace {

constexpr std::size_t kHeaderWords = 5;

// One pass is enough: decorations precede types, and a type precedes its users.
class Reflector {
 public:
  // Returns false at a pushed variable that is no descriptor of a supported kind.
  bool Visit(spv::Op op, std::span<const u32> operands) {
    // A missing operand reads as 0, so a short instruction cannot cause a read past its end.
    const auto at = [&](std::size_t i) { return i < operands.size() ? operands[i] : 0; };
    switch (op) {
      case spv::OpCapability:
        result.uses_sample_shading |= at(0) == spv::CapabilitySampleRateShading;
        break;
      case spv::OpDecorate:
        if (at(1) == spv::DecorationDescriptorSet) ids_[at(0)].set = at(2);
        if (at(1) == spv::DecorationBinding) ids_[at(0)].binding = at(2);
        if (at(1) == spv::DecorationSpecId) ids_[at(0)].constant_id = at(2);
        break;
      case spv::OpSpecConstant:
        if (const auto id = ids_[at(1)].constant_id) result.specialization_defaults[*id] = at(2);
        break;
      case spv::OpTypeSampler:
        ids_[at(0)].kind = DescriptorKind::kSampler;
        break;
      case spv::OpTypeImage:
        // Operand 2 is the dimension and operand 6 tells how the image is accessed, where 2 means
        // without a sampler, as storage.
        ids_[at(0)].kind = ImageKind(at(2) == spv::DimBuffer, at(6) == 2);
        break;
      case spv::OpTypePointer:
        // Outside the Uniform class a pointer takes the kind of its pointee. Types that are not
        // handled here, such as arrays, have none.
        ids_[at(0)].kind =
            at(1) == spv::StorageClassUniform ? DescriptorKind::kUniformBuffer : ids_[at(2)].kind;
        break;
      case spv::OpVariable:
        // The second lookup may grow the map, but an unordered_map keeps references to its
        // elements valid.
        return AddVariable(ids_[at(1)], ids_[at(0)].kind);
      default:
        break;
    }
    return true;
  }

  SpirvReflection result;

 private:
  struct IdInfo {
    std::optional<u32> set;
    u32 binding = 0;
    std::optional<u32> constant_id;
    std::optional<DescriptorKind> kind;
  };

  static DescriptorKind ImageKind(bool is_buffer, bool is_storage) {
    using enum DescriptorKind;
    if (is_buffer) return is_storage ? kStorageTexelBuffer : kUniformTexelBuffer;
    return is_storage ? kStorageImage : kSampledImage;
  }

  bool AddVariable(const IdInfo& variable, std::optional<DescriptorKind> kind) {
    result.uses_heap_sets |= variable.set == kViewHeapSet || variable.set == kSamplerHeapSet;
    // A variable without a set, such as a stage input, also leaves here.
    if (variable.set != kPushedSet) return true;
    if (!kind) return false;
    const PushedDescriptor descriptor{variable.binding, *kind};
    auto& list = result.pushed_descriptors;
    const auto place =
        std::ranges::lower_bound(list, variable.binding, {}, &PushedDescriptor::binding);
    // Variables may share a binding if their kinds agree. The list stays sorted by binding without
    // duplicates.
    if (place != list.end() && place->binding == variable.binding) return *place == descriptor;
    list.insert(place, descriptor);
    return true;
  }

  std::unordered_map<u32, IdInfo> ids_;
};

}  // namespace

std::expected<SpirvReflection, std::string> ReflectSpirv(std::span<const u32> words) {
  if (words.size() < kHeaderWords || words[0] != spv::MagicNumber) {
    return std::unexpected("the bytecode is not a SPIR-V module");
  }
  Reflector reflector;
  for (std::size_t position = kHeaderWords; position < words.size();) {
    const auto op = spv::Op(words[position] & spv::OpCodeMask);
    // The high half of the first word is the length, including that word: 0x0004003B is an
    // OpVariable of 4 words with 3 operands. A length of 0 would never advance.
    const u32 length = words[position] >> spv::WordCountShift;
    if (length == 0 || length > words.size() - position) {
      return std::unexpected(
          fmt::format("the SPIR-V instruction at word {} is cut short", position));
    }
    // Global declarations precede all functions, so the rest has nothing to collect.
    if (op == spv::OpFunction) break;
    if (!reflector.Visit(op, words.subspan(position + 1, length - 1))) {
      return std::unexpected(
          fmt::format("the SPIR-V variable at word {} cannot be pushed", position));
    }
    position += length;
  }
  return std::move(reflector.result);
}

}  // namespace qel::graphics::dxbc
