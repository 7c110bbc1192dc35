#pragma once

#include <qel/types.h>

#include <vector>

// Direct3D 12 has no point sprites, rectangle lists or quad lists, so a generated geometry shader
// expands each of these primitives into a four-vertex triangle strip.
namespace qel::graphics::d3d12 {

// Stored in pipeline descriptions.
enum class GeometryShaderKind : u32 { kNone, kPointList, kRectangleList, kQuadList };

union GeometryShaderKey {
  u32 value = 0;
  struct {
    GeometryShaderKind kind : 2;
    u32 interpolator_count : 5;
    u32 user_clip_plane_count : 3;
    u32 user_clip_plane_cull : 1;
    u32 vertex_kill_and : 1;
    u32 point_size_input : 1;
    u32 point_coordinates_output : 1;
    u32 clip_plane_mode : 2;
  };
};

// Replaces the contents of `container` with the DXBC container for the key, whose kind is not
// kNone.
void GenerateGeometryShader(GeometryShaderKey key, std::vector<u32>& container);

}  // namespace qel::graphics::d3d12
