#include "d3d12_vulkan/com_object.h"

#include <qel/logging.h>

#include <mutex>
#include <set>
#include <string>

namespace qel::d3d12_vulkan {

HRESULT Unsupported(std::string_view what) {
  static std::mutex mutex;
  static auto* const reported =
      new std::set<std::string>;  // Threads may still draw while the process exits.
  const std::lock_guard lock(mutex);
  if (reported->emplace(what).second)
    QEL_LOG_ERROR(log::gpu, "Direct3D 12 layer: {} is not supported", what);
  return E_NOTIMPL;
}

}  // namespace qel::d3d12_vulkan
