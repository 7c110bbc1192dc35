/*
 * Offers a plug-in that the host can load: one function reports the ABI number, another creates a
 * graphics system whose methods succeed without doing anything.
 */
#include <qel/system/graphics_system.h>

#include <string_view>

// A GPU plug-in that draws nothing. It has a back end of that name only.

namespace {

struct FakeGraphics final : qel::system::IGraphicsSystem {
  X_STATUS SetupPresentation(qel::ui::WindowedAppContext*) override { return 0; }
  X_STATUS SetupGuestGpu(qel::runtime::FunctionDispatcher*, qel::system::KernelState*) override {
    return 0;
  }
  bool HasPresenter() const override { return true; }
  void Shutdown() override {}
};

}  // namespace

extern "C" __attribute__((visibility("default"))) int qel_gpu_abi_version() { return 1; }

extern "C" __attribute__((visibility("default"))) qel::system::IGraphicsSystem* qel_gpu_create(
    int host_abi, const qel::system::GpuCreateInfo* info) {
  // The ABI must be 1 and the info 16 bytes long; a null back end matches too. Otherwise the host
  // gets null.
  const bool fits = host_abi == 1 && info->size == 16 &&
                    (!info->backend || info->backend == std::string_view("nothing"));
  return fits ? new FakeGraphics : nullptr;
}
