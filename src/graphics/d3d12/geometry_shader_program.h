#pragma once

#include "dxbc/assembler.h"
#include "graphics/d3d12/geometry_shader_layout.h"

namespace qel::graphics::d3d12 {

u32 GeometryShaderTempCount(const GeometryShaderLayout& layout);

// Writes the instructions that follow the declarations. Point lists read the system constants as
// constant buffer 0 at b0.
void WriteGeometryShaderProgram(const GeometryShaderLayout& layout, dxbc::Assembler& assembler);

}  // namespace qel::graphics::d3d12
