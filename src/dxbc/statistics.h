/*
 * Lays out a shader's counters as 37 consecutive 32-bit words in the order of the chunk, so the
 * position of a member matters more than its name.
 */
#pragma once

#include <qel/types.h>

#include "dxbc/tokens.h"

namespace qel::graphics::dxbc {

// The contents of the STAT chunk, counted by the Assembler.
struct Statistics {
  u32 instruction_count = 0;
  u32 temp_register_count = 0;
  u32 def_count = 0;
  u32 dcl_count = 0;
  u32 float_instruction_count = 0;
  u32 int_instruction_count = 0;
  u32 uint_instruction_count = 0;
  u32 static_flow_control_count = 0;
  u32 dynamic_flow_control_count = 0;
  u32 macro_instruction_count = 0;
  u32 temp_array_count = 0;
  u32 array_instruction_count = 0;
  u32 cut_instruction_count = 0;
  u32 emit_instruction_count = 0;
  u32 texture_normal_instructions = 0;
  u32 texture_load_instructions = 0;
  u32 texture_comp_instructions = 0;
  u32 texture_bias_instructions = 0;
  u32 texture_gradient_instructions = 0;
  u32 mov_instruction_count = 0;
  u32 movc_instruction_count = 0;
  u32 conversion_instruction_count = 0;
  // The number in a reserved name is its word index: 22 words, 0 to 21, come before this one.
  u32 reserved_22 = 0;
  Primitive input_primitive = {};
  PrimitiveTopology gs_output_topology = {};
  u32 gs_max_output_vertex_count = 0;
  u32 reserved_26 = 0;
  u32 lod_instructions = 0;
  u32 reserved_28[2] = {};
  u32 control_point_count = 0;
  u32 reserved_31[2] = {};
  TessellatorDomain tessellator_domain = {};
  u32 reserved_34 = 0;
  u32 interlocked_instructions = 0;
  u32 texture_store_instructions = 0;
};
// Catches a member added or dropped, but not two that trade places.
static_assert(sizeof(Statistics) == 37 * sizeof(u32));

}  // namespace qel::graphics::dxbc
