#pragma once

#include <memory>

#include "graphics/register_file.h"

namespace qel::memory {
class Memory;
}

namespace qel::graphics {

class Shader;
class ShaderInterpreter;

// Estimates how many rows of EDRAM the current draw can touch. Guest surfaces have no height, so
// this determines where a render target ends and the next one begins.
class DrawExtentEstimator {
 public:
  DrawExtentEstimator(const RegisterFile& register_file, const memory::Memory& memory);
  ~DrawExtentEstimator();

  // The bottom row, exclusive, from the scissor and the viewport. For a draw without clipping, the
  // flag and `execute_unclipped_draw_vs_on_cpu` allow running the vertex shader as well.
  u32 EstimateMaxY(bool try_to_estimate_vertex_max_y, const Shader& vertex_shader);

  // The bottom row from the vertices alone, or 8192 when they cannot be computed on the CPU. The
  // shader must have been analyzed.
  u32 EstimateVertexMaxY(const Shader& vertex_shader);

 private:
  const RegisterFile& register_file_;
  const memory::Memory& memory_;
  const std::unique_ptr<ShaderInterpreter> interpreter_;
};

}  // namespace qel::graphics
