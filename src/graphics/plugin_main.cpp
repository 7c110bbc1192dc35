#include <qel/logging.h>
#include <qel/system/graphics_system.h>

#include <string_view>

#include "graphics/d3d12/graphics_system.h"

// The plug-in's binary interface. plugin_exports.map hides everything else.

namespace {

constexpr int kAbiVersion = 1;

}  // namespace

extern "C" {

// Drivers of hybrid-graphics machines look for these to choose the discrete GPU.
u32 NvOptimusEnablement = 1;
u32 AmdPowerXpressRequestHighPerformance = 1;

int qel_gpu_abi_version() { return kAbiVersion; }

qel::system::IGraphicsSystem* qel_gpu_create(int host_abi, const qel::system::GpuCreateInfo* info) {
  if (host_abi != kAbiVersion) {
    QEL_LOG_ERROR(qel::log::core, "qelgpu-xenos: host requested ABI {}, plugin is ABI {}", host_abi,
                  kAbiVersion);
    return nullptr;
  }
  if (!info || info->size < sizeof(*info)) {
    QEL_LOG_ERROR(qel::log::core, "qelgpu-xenos: invalid GpuCreateInfo");
    return nullptr;
  }
  const std::string_view backend = info->backend ? info->backend : "any";
  if (backend == "any" || backend == "d3d12") return new qel::graphics::d3d12::D3D12GraphicsSystem;
  QEL_LOG_ERROR(qel::log::core,
                "qelgpu-xenos: requested backend '{}' is not compiled into this plugin", backend);
  return nullptr;
}

}  // extern "C"
