#pragma once

#include <qel/system/xmemory.h>

#include <string>

#include "ucode/gpu_runner.h"

namespace qel::ucode_tool {

enum class Tolerance {
  kExact,     // The same bits, or NaN on both sides.
  kRelative,  // Within 2^-16 of the value.
  kAbsolute,  // The same, but at least 2^-16: for functions that cross zero.
};

constexpr Tolerance GetInterpolatorTolerance(u32 interpolator) {
  if (interpolator < 12) return Tolerance::kExact;
  return interpolator < 14 ? Tolerance::kRelative : Tolerance::kAbsolute;
}

// One line for each component that differs.
std::vector<std::string> FindDifferences(std::span<const Interpolators> interpreted,
                                         std::span<const Interpolators> translated);

// Runs vertex shaders both on the interpreter and, translated, on the GPU.
class Comparison {
 public:
  Comparison();

  // Returns the differences. Throws std::runtime_error when the shader cannot run on the GPU.
  std::vector<std::string> Run(std::span<const u32> microcode, const ShaderInputs& inputs);

 private:
  std::vector<Interpolators> Interpret(const graphics::Shader& shader, const ShaderInputs& inputs);

  memory::Memory memory_;
  GpuRunner gpu_;
};

}  // namespace qel::ucode_tool
