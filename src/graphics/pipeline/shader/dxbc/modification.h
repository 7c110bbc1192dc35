#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <bit>

#include "graphics/pipeline/shader/shader.h"

// A modification is the draw state that changes the generated code, packed into the 64-bit key of a
// translation. Pipeline storage files hold these words, so no bit may move.
namespace qel::graphics {

struct VertexShaderModification {
  u32 interpolator_mask : 16 = 0;  // written by this shader and read by the pixel shader
  u32 user_clip_plane_count : 3 = 0;
  u32 user_clip_plane_cull : 1 = 0;
  // A primitive is killed only when all its vertices are, through one more cull distance.
  u32 vertex_kill_and : 1 = 0;
  u32 output_point_size : 1 = 0;
  u32 dynamic_register_count : 8 = 0;
  u32 clip_plane_mode : 2 = 0;
  HostVertexShaderType host_vertex_shader_type : 4 = HostVertexShaderType::kVertex;
  u32 reserved : 28 = 0;

  static VertexShaderModification FromValue(u64 value) {
    return std::bit_cast<VertexShaderModification>(value);
  }
  u64 value() const { return std::bit_cast<u64>(*this); }

  u32 clip_distance_count() const { return user_clip_plane_cull ? 0 : user_clip_plane_count; }
  u32 cull_distance_count() const {
    return (user_clip_plane_cull ? user_clip_plane_count : 0) + vertex_kill_and;
  }
};

enum class DepthStencilMode : u32 {
  kNoModifiers,
  kEarlyHint,  // early depth and stencil may be forced
  // The shader writes its depth with the precision of the guest's 24-bit float format.
  kFloat24Truncating,
  kFloat24Rounding,
};

struct PixelShaderModification {
  u32 interpolator_mask : 16 = 0;  // provided by the vertex shader
  u32 interpolators_centroid : 16 = 0;
  u32 param_gen_enable : 1 = 0;
  u32 param_gen_interpolator : 4 = 0;
  u32 param_gen_point : 1 = 0;
  u32 dynamic_register_count : 8 = 0;
  DepthStencilMode depth_stencil_mode : 2 = DepthStencilMode::kNoModifiers;
  u32 reserved : 16 = 0;

  static PixelShaderModification FromValue(u64 value) {
    return std::bit_cast<PixelShaderModification>(value);
  }
  u64 value() const { return std::bit_cast<u64>(*this); }

  bool converts_depth_to_float24() const {
    return depth_stencil_mode >= DepthStencilMode::kFloat24Truncating;
  }
};

}  // namespace qel::graphics
