#pragma once

#include <qel/system/xam/app_manager.h>

#include "kernel/xam/apps/app_ids.h"

namespace qel::kernel::xam::apps {

// Achievements, user contexts, sessions and statistics. Only achievements have an effect.
class XgiApp : public system::xam::App {
 public:
  explicit XgiApp(system::KernelState* kernel_state) : App(kernel_state, kXgiAppId) {}

  X_HRESULT DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) override;

 private:
  X_HRESULT WriteAchievements(u32 buffer_ptr, u32 buffer_length);
};

}  // namespace qel::kernel::xam::apps
