#pragma once

#include <qel/bits.h>
#include <qel/types.h>

#include "graphics/d3d12/geometry_shader.h"

namespace qel::graphics::d3d12 {

// What a key implies for the registers of a geometry shader. Interpolator i is register i on both
// sides. The input distances are one list, four to a register: clip distances, then cull distances.
struct GeometryShaderLayout {
  explicit GeometryShaderLayout(GeometryShaderKey key) : key(key) {}

  const GeometryShaderKey key;
  const bool is_point_list = key.kind == GeometryShaderKind::kPointList;
  const u32 vertex_count = is_point_list                                    ? 1
                           : key.kind == GeometryShaderKind::kRectangleList ? 3
                                                                            : 4;

  const u32 clip_count = key.user_clip_plane_cull ? 0 : key.user_clip_plane_count;
  const u32 user_cull_count = key.user_clip_plane_cull ? key.user_clip_plane_count : 0;
  // The vertex kill value is the last cull distance.
  const u32 cull_count = user_cull_count + key.vertex_kill_and;
  // In these modes a sprite is tested at its corners, not at its center.
  const bool clips_corners = is_point_list && clip_count && key.clip_plane_mode >= 2;
  const bool culls_corners = is_point_list && user_cull_count && key.clip_plane_mode == 3;

  const u32 clip_register_count = divide_round_up(clip_count, 4u);
  const u32 distance_register_count = divide_round_up(clip_count + cull_count, 4u);

  const u32 position_input = key.interpolator_count;
  const u32 first_distance_input = position_input + 1;
  const u32 point_size_input = first_distance_input + distance_register_count;
  const u32 point_coordinates_output = key.interpolator_count;
  const u32 position_output = point_coordinates_output + key.point_coordinates_output;
  const u32 first_clip_output = position_output + 1;

  // The components of the list's register `index` that hold each kind of distance.
  u32 ClipMask(u32 index) const { return MaskBelow(clip_count, index); }
  u32 CullMask(u32 index) const {
    return MaskBelow(clip_count + cull_count, index) ^ ClipMask(index);
  }

 private:
  static u32 MaskBelow(u32 count, u32 index) { return ((1u << count) - 1) >> (4 * index) & 0b1111; }
};

}  // namespace qel::graphics::d3d12
