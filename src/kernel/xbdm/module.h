/*
 * Constructing the module gives the base class its guest path, then passes the inherited resolver
 * to the export table registration.
 */
#pragma once

#include <qel/kernel/export_tables.h>
#include <qel/system/kernel_module.h>

namespace qel::kernel::xbdm {

// The debug monitor.
class XbdmModule : public system::KernelModule {
 public:
  explicit XbdmModule(system::KernelState* kernel_state)
      : KernelModule(kernel_state, "pl:\\xbdm.xex") {
    RegisterExportTable(export_resolver_);
  }
};

}  // namespace qel::kernel::xbdm
