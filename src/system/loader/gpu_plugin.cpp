/*
 * Opens a graphics back end from a shared library at run time and hands its graphics system to the
 * caller. The library must load, export two functions and report the expected interface number
 * before its factory is called. Each failure is logged and gives null, which the caller must
 * accept as running without graphics.
 */
#include <qel/logging.h>
#include <qel/platform/dynamic_library.h>
#include <qel/system/graphics_system.h>

#include <string>
#include <utility>
#include <vector>

namespace qel::system {
namespace {

constexpr int kAbiVersion = 1;

using GetAbiVersion = int();
using CreateGraphicsSystem = IGraphicsSystem*(int host_abi, const GpuCreateInfo* info);

}  // namespace

std::unique_ptr<IGraphicsSystem> LoadGpuPlugin(std::string_view name, const char* backend) {
  const std::string file = fmt::format("qelgpu-{}", name);
  platform::DynamicLibrary library;
  if (!library.Load(file)) {
    QEL_LOG_ERROR(log::core, "GPU plug-in '{}' cannot be loaded; running without GPU emulation",
                  file);
    return nullptr;
  }
  const auto get_abi_version = library.GetSymbol<GetAbiVersion*>("qel_gpu_abi_version");
  const auto create = library.GetSymbol<CreateGraphicsSystem*>("qel_gpu_create");
  if (!get_abi_version || !create) {
    QEL_LOG_ERROR(log::core, "'{}' is no GPU plug-in; running without GPU emulation", file);
    return nullptr;
  }
  // Compared before create is called, because a plug-in built for another interface could read
  // GpuCreateInfo or lay out the graphics system differently.
  if (const int version = get_abi_version(); version != kAbiVersion) {
    QEL_LOG_ERROR(log::core,
                  "GPU plug-in '{}' has interface {}, not {}; running without GPU emulation", file,
                  version, kAbiVersion);
    return nullptr;
  }
  const GpuCreateInfo info = {.backend = backend};
  // The plug-in may use info only during this call, because it is a local variable here.
  std::unique_ptr<IGraphicsSystem> graphics_system(create(kAbiVersion, &info));
  if (!graphics_system) {
    QEL_LOG_ERROR(log::core,
                  "GPU plug-in '{}' gave no graphics system; running without GPU emulation", file);
    return nullptr;
  }
  // Its configuration variables and threads may outlive the graphics system, so it is never
  // unloaded.
  static auto& loaded_plugins = *new std::vector<platform::DynamicLibrary>;
  // Reached only on success; on the failures above, the local object keeps the library and ends
  // with the function.
  loaded_plugins.push_back(std::move(library));
  return graphics_system;
}

}  // namespace qel::system
