#pragma once

#include <qel/kernel/export_tables.h>
#include <qel/system/kernel_module.h>

namespace qel::kernel::xam {

// The system library.
class XamModule : public system::KernelModule {
 public:
  explicit XamModule(system::KernelState* kernel_state)
      : KernelModule(kernel_state, "pl:\\xam.xex") {
    RegisterExportTable(export_resolver_);
  }
};

}  // namespace qel::kernel::xam
