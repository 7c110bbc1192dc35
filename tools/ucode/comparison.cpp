/*
 * Checks the shader translator against the interpreter. A vertex shader runs on both with the same
 * inputs, and the interpolators that it exports are compared component by component. The index of
 * an interpolator selects how strict the comparison is, so a test shader chooses the tolerance by
 * where it writes its result. Each mismatch becomes one line of text, and an empty list means
 * agreement.
 */
#include "ucode/comparison.h"

#include <pmmintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "graphics/pipeline/shader/interpreter.h"
#include "ucode/translation.h"

namespace qel::ucode_tool {
namespace {

using namespace graphics;

// lavapipe runs shaders with denormals flushed.
class ScopedFlushToZero {
 public:
  ScopedFlushToZero() { _mm_setcsr(saved_ | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON); }
  ~ScopedFlushToZero() { _mm_setcsr(saved_); }

 private:
  // Initialized before the constructor body runs, so it holds the state from before the change.
  const u32 saved_ = _mm_getcsr();
};

struct InterpolatorSink : ShaderInterpreter::ExportSink {
  void Export(ucode::ExportRegister target, const float values[4], u32 mask) override {
    const auto index = static_cast<u32>(target);
    // Exports to registers beyond the interpolators are ignored.
    if (index >= interpolators.size()) return;
    for (u32 i = 0; i < 4; ++i) {
      if (mask & (1 << i)) interpolators[index][i] = values[i];
    }
  }

  // Zeroed, so a component that the shader never exports compares as 0.
  Interpolators interpolators{};
};

bool Matches(float expected, float actual, Tolerance tolerance) {
  // NaNs match each other whatever their bits, even under kExact.
  if (std::isnan(expected) || std::isnan(actual)) return std::isnan(expected) == std::isnan(actual);
  // lavapipe does not flush a result that it folds at compile time, such as rcp of FLT_MAX.
  if (tolerance != Tolerance::kExact && std::fpclassify(actual) == FP_SUBNORMAL) {
    actual = std::copysign(0.0f, actual);
  }
  if (std::bit_cast<u32>(expected) == std::bit_cast<u32>(actual)) return true;
  // Equal bits have already matched above, so an infinite expected value accepts nothing else.
  if (tolerance == Tolerance::kExact || std::isinf(expected)) return false;
  // An expected 1024 allows a difference below 1/64 in both modes. For an expected 0.01, kAbsolute
  // raises the scale to 1 and allows 2^-16, while kRelative stays proportional.
  const double scale =
      std::max(std::abs(expected), tolerance == Tolerance::kAbsolute ? 1.0f : 0.0f);
  // Strictly less, so that the sign of a zero counts under the relative tolerance.
  return std::abs(double{expected} - actual) < 0x1p-16 * scale;
}

}  // namespace

// Walks the interpreted vertices, so the translated span must hold at least as many.
std::vector<std::string> FindDifferences(std::span<const Interpolators> interpreted,
                                         std::span<const Interpolators> translated) {
  std::vector<std::string> differences;
  for (std::size_t vertex = 0; vertex < interpreted.size(); ++vertex) {
    for (u32 index = 0; index < xenos::kMaxInterpolators; ++index) {
      for (u32 component = 0; component < 4; ++component) {
        const float expected = interpreted[vertex][index][component];
        const float actual = translated[vertex][index][component];
        if (Matches(expected, actual, GetInterpolatorTolerance(index))) continue;
        differences.push_back(
            fmt::format("vertex {} o{}.{}: interpreted {} ({:08X}), translated {} ({:08X})", vertex,
                        index, "xyzw"[component], expected, std::bit_cast<u32>(expected), actual,
                        std::bit_cast<u32>(actual)));
      }
    }
  }
  return differences;
}

Comparison::Comparison() {
  if (!memory_.Initialize()) throw std::runtime_error("cannot reserve guest memory");
}

std::vector<std::string> Comparison::Run(std::span<const u32> microcode,
                                         const ShaderInputs& inputs) {
  DxbcShader shader(xenos::ShaderType::kVertex, 0, microcode.data(), microcode.size(), false);
  const Shader::Translation& translation = Translate(shader);
  if (!shader.texture_bindings().empty()) {
    throw std::runtime_error("the interpreter cannot sample textures");
  }
  return FindDifferences(Interpret(shader, inputs), gpu_.Run(translation, inputs));
}

std::vector<Interpolators> Comparison::Interpret(const Shader& shader, const ShaderInputs& inputs) {
  // The input dwords are placed at the start of guest physical memory, where the shader's fetches
  // can read them.
  std::memcpy(memory_.physical_membase(), inputs.memory.data(), inputs.memory.size() * sizeof(u32));
  const ScopedFlushToZero flush_to_zero;
  ShaderInterpreter interpreter(inputs.registers, memory_);
  interpreter.SetShader(shader);
  std::vector<Interpolators> vertices;
  for (u32 vertex = 0; vertex < ShaderInputs::kVertexCount; ++vertex) {
    InterpolatorSink sink;
    interpreter.SetExportSink(&sink);
    // Clears what the previous vertex left behind. The vertex index is then passed in r0.x as a
    // float.
    interpreter.temps() = {};
    interpreter.temps()[0][0] = static_cast<float>(vertex);
    interpreter.Execute();
    vertices.push_back(sink.interpolators);
  }
  return vertices;
}

}  // namespace qel::ucode_tool
