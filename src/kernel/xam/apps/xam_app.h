#pragma once

#include <qel/system/xam/app_manager.h>

#include "kernel/xam/apps/app_ids.h"

namespace qel::kernel::xam::apps {

// The system library's own messages: aggregate content enumeration and a few system queries.
class XamApp : public system::xam::App {
 public:
  explicit XamApp(system::KernelState* kernel_state) : App(kernel_state, kXamAppId) {}

  X_HRESULT DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) override;
};

}  // namespace qel::kernel::xam::apps
