#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include "graphics/register_file.h"

namespace qel::graphics {
class Shader;
}

// The diagnostics of `gpu_log_draw_drops`, which explain missing graphics. Together they write at
// most 400 messages in a process. Either shader may be null.
namespace qel::graphics::d3d12 {

void LogDrawDrop(const char* reason, const Shader* vertex_shader, const Shader* pixel_shader,
                 xenos::PrimitiveType primitive_type, u32 count);
// Follows the message of a draw that cannot rasterize.
void LogRasterizationState(const RegisterFile& regs, bool polygonal);
void Log8BitTextureFetches(const RegisterFile& regs, u32 used_texture_mask,
                           const Shader* vertex_shader, const Shader* pixel_shader);

}  // namespace qel::graphics::d3d12
