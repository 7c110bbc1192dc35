#pragma once

#include <qel/system/xam/app_manager.h>

#include "kernel/xam/apps/app_ids.h"

namespace qel::kernel::xam::apps {

// Queries about the online service. There is none, so the answers are fixed.
class XLiveBaseApp : public system::xam::App {
 public:
  explicit XLiveBaseApp(system::KernelState* kernel_state) : App(kernel_state, kXLiveBaseAppId) {}

  X_HRESULT DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) override;
};

}  // namespace qel::kernel::xam::apps
