#pragma once

#include <qel/system/kernel_module.h>
#include <qel/thread/timer_queue.h>

#include <memory>

#include "kernel/xboxkrnl/pool.h"

namespace qel::kernel::xboxkrnl {

struct Variables;

// The console's kernel, with the variables that it exports.
class XboxkrnlModule : public system::KernelModule {
 public:
  explicit XboxkrnlModule(system::KernelState* kernel_state);
  ~XboxkrnlModule() override;

  Pool& pool() { return pool_; }

 private:
  void Publish(u16 ordinal, const void* variable);
  void RegisterObjectTypes();
  void RegisterVideoExports();
  void UpdateTimeStamps();

  Variables* const variables_;  // in guest memory
  Pool pool_{memory()};
  // Null in tools.
  std::unique_ptr<thread::HighResolutionTimer> time_stamp_timer_;
};

}  // namespace qel::kernel::xboxkrnl
