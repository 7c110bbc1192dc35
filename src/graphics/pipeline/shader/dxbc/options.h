#pragma once

#include <qel/types.h>

namespace qel::graphics::dxbc {

// What is fixed for the life of a translator.
struct TranslatorOptions {
  u32 vendor_id;
  bool bindless_resources_used;
  // Render targets are emulated in the EDRAM buffer through a rasterizer-ordered view (ROV).
  bool pixel_shader_interlock;
  // Gamma targets hold gamma-encoded values, so the pixel shader must convert its colors.
  bool gamma_render_target_as_srgb;
  bool native_2x_msaa;
  u32 draw_resolution_scale_x;
  u32 draw_resolution_scale_y;
  bool emit_source_map;

  // The components of a position (x = 1, y = 2) whose axis is scaled.
  u32 scaled_axes() const {
    return (draw_resolution_scale_x > 1 ? 0b01 : 0) | (draw_resolution_scale_y > 1 ? 0b10 : 0);
  }
};

}  // namespace qel::graphics::dxbc
