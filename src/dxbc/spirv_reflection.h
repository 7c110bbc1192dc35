// The properties of a SPIR-V module, translated or built in, that a pipeline needs.
#pragma once

#include <qel/types.h>

#include <expected>
#include <map>
#include <span>
#include <string>
#include <vector>

namespace qel::graphics::dxbc {

enum class DescriptorKind {
  kUniformBuffer,
  kSampledImage,
  kStorageImage,
  kUniformTexelBuffer,
  kStorageTexelBuffer,
  kSampler,
};

struct PushedDescriptor {
  u32 binding;
  DescriptorKind kind;

  bool operator==(const PushedDescriptor&) const = default;
};

struct SpirvReflection {
  std::vector<PushedDescriptor> pushed_descriptors;  // Those of kPushedSet, sorted by binding.
  std::map<u32, u32> specialization_defaults;        // Of the 32-bit constants, by constant_id.
  bool uses_sample_shading = false;                  // The pipeline must enable it, with minimum 1.
  bool uses_heap_sets = false;  // It has a variable in kViewHeapSet or kSamplerHeapSet.
};

std::expected<SpirvReflection, std::string> ReflectSpirv(std::span<const u32> words);

}  // namespace qel::graphics::dxbc
