/*
 * Looks up the printable name of a surface's format; the depth flag decides which of the two
 * enumerations the number is read as, since both use the same field.
 */
#include "graphics/pipeline/render_target/edram.h"

#include <qel/graphics/float_formats.h>

namespace qel::graphics {

const char* EdramSurfaceKey::format_name() const {
  return GetRenderTargetFormatName(is_depth, resource_format);
}

const char* GetRenderTargetFormatName(bool is_depth, u32 format) {
  return is_depth ? xenos::GetDepthRenderTargetFormatName(
                        static_cast<xenos::DepthRenderTargetFormat>(format))
                  : xenos::GetColorRenderTargetFormatName(
                        static_cast<xenos::ColorRenderTargetFormat>(format));
}

}  // namespace qel::graphics
