#pragma once

#include <qel/ui/immediate_drawer.h>
#include <qel/ui/presenter.h>

#include <memory>

namespace qel::ui {

// The host's graphics device. Everything created from a provider must be destroyed before it.
class GraphicsProvider {
 public:
  virtual ~GraphicsProvider() = default;

  // Both log the reason and return null on failure.
  virtual std::unique_ptr<Presenter> CreatePresenter(
      Presenter::HostGpuLossCallback host_gpu_loss_callback) = 0;
  virtual std::unique_ptr<ImmediateDrawer> CreateImmediateDrawer() = 0;
};

}  // namespace qel::ui
