#pragma once

#include <qel/types.h>

#include "graphics/d3d12/render_target/options.h"
#include "graphics/pipeline/shader/dxbc/modification.h"
#include "graphics/register_file.h"

// Selects the translation of an analyzed shader that the current draw state needs.
// `interpolator_mask` is what the vertex shader writes and the pixel shader reads.
namespace qel::graphics::d3d12 {

VertexShaderModification ComputeVertexShaderModification(const RegisterFile& regs,
                                                         const Shader& shader,
                                                         HostVertexShaderType host_type,
                                                         u32 interpolator_mask);

PixelShaderModification ComputePixelShaderModification(
    const RegisterFile& regs, const Shader& shader, u32 interpolator_mask,
    u32 param_gen_interpolator, reg::RB_DEPTHCONTROL normalized_depth_control,
    const RenderTargetOptions& options);

}  // namespace qel::graphics::d3d12
