// Shared by the stages that run before a guest vertex shader that has become a domain shader.

// The start of SystemConstants (pipeline/shader/dxbc/system_constants.h).
layout(CBV(0)) uniform pl_system_cbuffer {
  uint pl_flags;
  float pl_tessellation_factor_min;
  float pl_tessellation_factor_max;
  uint pl_line_loop_closing_index;
  uint pl_vertex_index_endian;
  uint pl_vertex_index_offset;
  uvec2 pl_vertex_index_min_max;
};

// The index as the guest's shader receives it.
float GuestIndex(uint index) {
  index = (index + pl_vertex_index_offset) & 0xFFFFFFu;
  return float(min(max(index, pl_vertex_index_min_max.x), pl_vertex_index_min_max.y));
}
