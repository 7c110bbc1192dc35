#pragma once

#include <array>
#include <vector>

#include "graphics/register_file.h"

namespace qel::ucode_tool {

// The o0 to o15 of one vertex.
using Interpolators = std::array<std::array<float, 4>, graphics::xenos::kMaxInterpolators>;

// Everything that a vertex shader reads in a comparison, made from a seed. Floats include zeros of
// both signs, infinities and NaN, but no denormals.
struct ShaderInputs {
  static constexpr u32 kVertexCount = 64;

  // Stream vf(4 * kind + endian mode) holds kStreamWords words of one kind.
  enum class StreamKind : u32 { kFloats, kHalfFloats, kIntegers, kCount };
  static constexpr u32 kStreamWords = 1024;

  // c0 and c1 are fixed. Generated shaders use them to keep a value within a range.
  static constexpr const char* kZero = "c0.x";
  static constexpr const char* kMinusEight = "c0.y";
  static constexpr const char* kEight = "c0.z";
  static constexpr const char* kFour = "c0.w";
  static constexpr const char* kMinusInfinity = "c1.x";

  // Every loop constant runs at most three times and keeps aL within these.
  static constexpr i32 kMinLoopIndex = -2;
  static constexpr i32 kMaxLoopIndex = 3;

  explicit ShaderInputs(u64 seed);

  graphics::RegisterFile registers;
  std::vector<u32> memory;  // Guest physical memory from address 0.
  // Translated code has one path for each way of binding that memory.
  bool is_memory_bound_as_uav;
};

}  // namespace qel::ucode_tool
