#pragma once

#include <qel/kernel/export_tables.h>
#include <qel/system/kernel_module.h>
#include <qel/types.h>

#include <string>
#include <vector>

namespace qel::kernel::xam {

// The system library.
class XamModule : public system::KernelModule {
 public:
  // What one title leaves for the next. Only the loader's exports use it, and a title calls these
  // from one thread at a time.
  struct LoaderData {
    bool launch_data_present = false;
    std::vector<u8> launch_data;
    u32 launch_flags = 0;
    std::string launch_path;
  };

  explicit XamModule(system::KernelState* kernel_state)
      : KernelModule(kernel_state, "pl:\\xam.xex") {
    RegisterExportTable(export_resolver_);
  }

  LoaderData& loader_data() { return loader_data_; }

 private:
  LoaderData loader_data_;
};

}  // namespace qel::kernel::xam
