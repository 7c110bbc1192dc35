#pragma once

#include <qel/types.h>

#include <cstddef>
#include <filesystem>
#include <memory>
#include <string_view>

namespace qel::runtime {
class FunctionDispatcher;
}
namespace qel::ui {
class GraphicsProvider;
class Presenter;
class WindowedAppContext;
}  // namespace qel::ui

namespace qel::system {

class KernelState;

// The runtime's interface to a GPU plug-in. The runtime owns the object. A status of 0x40000000 or
// above is a failure. The order of the operations is part of the plug-in's binary interface.
class IGraphicsSystem {
 public:
  virtual ~IGraphicsSystem() = default;
  [[nodiscard]] virtual X_STATUS SetupPresentation(ui::WindowedAppContext* app_context) = 0;
  [[nodiscard]] virtual X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* dispatcher,
                                               KernelState* kernel_state) = 0;
  virtual bool HasPresenter() const = 0;
  virtual ui::GraphicsProvider* provider() const { return nullptr; }
  virtual ui::Presenter* presenter() const { return nullptr; }
  virtual void SetInterruptCallback(u32 /*callback*/, u32 /*user_data*/) {}
  virtual void InitializeRingBuffer(u32 /*address*/, u32 /*size_log2*/) {}
  virtual void EnableReadPointerWriteBack(u32 /*address*/, u32 /*block_size_log2*/) {}
  virtual void InitializeShaderStorage(const std::filesystem::path& /*cache_root*/,
                                       u32 /*title_id*/, bool /*blocking*/) {}
  // Called once, before destruction.
  virtual void Shutdown() = 0;
};

// The parameters for the creation of a graphics system; part of the plug-in's binary interface.
struct GpuCreateInfo {
  u32 size = sizeof(GpuCreateInfo);
  const char* backend = nullptr;  // null: any
};
static_assert(sizeof(GpuCreateInfo) == 16 && offsetof(GpuCreateInfo, backend) == 8);

// Loads the plug-in of that name from the executable's folder and has it make a graphics system.
// Null, with the reason in the log, when there is no plug-in that fits; the game then runs without
// GPU emulation.
[[nodiscard]] std::unique_ptr<IGraphicsSystem> LoadGpuPlugin(std::string_view name,
                                                             const char* backend = nullptr);

}  // namespace qel::system
