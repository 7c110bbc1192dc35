/*
 * Decides whether GPU debug markers are emitted, looking for RenderDoc only when the flag is off;
 * the static keeps the first answer, so later changes to the flag have no effect.
 */
#include <qel/logging.h>
#include <qel/ui/renderdoc_api.h>

#include "graphics/flags.h"

namespace qel::graphics {

bool IsGpuDebugMarkersEnabled() {
  static const bool enabled = [] {
    if (FLAGS_gpu_debug_markers_storage_()) {
      QEL_LOG_INFO(log::core, "GPU debug markers enabled via CVar");
      return true;
    }
    if (!ui::RenderDocAPI::CreateIfConnected()) return false;
    QEL_LOG_INFO(log::core, "GPU debug markers auto-enabled (RenderDoc detected)");
    return true;
  }();
  return enabled;
}

}  // namespace qel::graphics
