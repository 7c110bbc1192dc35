#pragma once

#include <qel/types.h>

#include "graphics/d3d12/host_blending.h"
#include "graphics/d3d12/render_target/options.h"
#include "graphics/pipeline/shader/dxbc/system_constants.h"
#include "graphics/primitive_processor.h"
#include "graphics/register_file.h"
#include "graphics/util/draw.h"

namespace qel::graphics::d3d12 {

// What the system constants depend on besides the registers and the textures.
struct SystemConstantInputs {
  bool shared_memory_is_uav;
  bool primitive_polygonal;
  const PrimitiveProcessingResult& primitives;
  const draw_util::ViewportInfo& viewport;
  reg::RB_DEPTHCONTROL normalized_depth_control;
  u32 normalized_color_mask;
  const HostBlending& blending;
};

// Writes the fields that the draw's shaders can read, except those about textures. The others keep
// their values, so that irrelevant state does not cause an upload.
void UpdateSystemConstantValues(const RegisterFile& regs, const RenderTargetOptions& options,
                                const SystemConstantInputs& draw, SystemConstants& constants);

}  // namespace qel::graphics::d3d12
