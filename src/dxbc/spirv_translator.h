// Translates DXBC to SPIR-V for Vulkan 1.3. The entry point is "main".
//
//   set 0, binding 0   the view heap, an array of sampled images
//   set 1, binding 0   the sampler heap
//   set 2              pushed descriptors, at PushedBinding()
//   push constants     uint base[kRootParameterCount]: the heap index of each descriptor table
//
// A constant buffer is a uniform buffer and every other buffer is a texel buffer (R32_UINT when
// raw). An output's location is its register.
#pragma once

#include <qel/types.h>

#include <expected>
#include <span>
#include <string>
#include <vector>

#include "dxbc/signature.h"
#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

constexpr u32 kViewHeapSet = 0;
constexpr u32 kSamplerHeapSet = 1;
constexpr u32 kPushedSet = 2;
constexpr u32 kRootParameterCount = 16;
constexpr u32 kPushedRegisterCount = 16;

enum class Stage : u32 { kVertex, kHull, kDomain, kGeometry, kPixel, kCompute };
enum class RegisterClass : u32 { kConstantBuffer, kResource, kUnorderedAccessView, kSampler };

constexpr u32 PushedBinding(Stage stage, RegisterClass register_class, u32 reg) {
  return (u32(stage) * 4 + u32(register_class)) * kPushedRegisterCount + reg;
}

// A range of a descriptor table that the shader reads from a heap. Register r is the heap's element
// base[root_parameter] + offset_in_table + (r - first_register).
struct HeapRange {
  RegisterClass register_class;  // kResource or kSampler.
  u32 space;
  u32 first_register;
  u32 count;  // May be kUnbounded.
  u32 root_parameter;
  u32 offset_in_table;
};

enum class Partitioning : u32 { kInteger = 1, kPow2, kFractionalOdd, kFractionalEven };

struct SpirvOptions {
  // The stage of the pipeline that the shader is for. A shader of another stage is refused.
  Stage stage;
  // The ranges visible to this stage. A register in none of them is pushed.
  std::span<const HeapRange> heap_ranges;
  // The outputs of the previous stage: an input takes the location of the element with the same
  // semantic, or reads 0. For a vertex shader, pass the input layout, each element with its place
  // as `register_index`. Null after a built-in stage: an input's location is then its own register.
  const Signature* previous_outputs = nullptr;
  // Domain shaders: the hull shader's partitioning. Triangles come out clockwise.
  Partitioning partitioning = Partitioning::kInteger;
  // For the last stage before the rasterizer, when that draws points.
  bool write_point_size = false;
  // For a 24-bit depth buffer that is stored as 32-bit float.
  bool round_depth_to_unorm24 = false;
  // The device has VK_EXT_fragment_shader_interlock. Without it, rasterizer-ordered views rely on
  // the driver running the fragments of a pixel in primitive order.
  bool has_interlock = false;
  // The device has shaderDenormFlushToZeroFloat32.
  bool has_denorm_flush = false;
};

struct SpirvShader {
  std::vector<u32> words;
  Signature outputs;  // The `previous_outputs` of the next stage.
};

// True for bytecode that starts as a DXBC container does.
bool IsContainer(std::span<const u8> bytecode);

// The error is one line that says what is wrong with the bytecode. Thread-safe.
std::expected<SpirvShader, std::string> TranslateToSpirv(std::span<const u8> bytecode,
                                                         const SpirvOptions& options);

}  // namespace qel::graphics::dxbc
