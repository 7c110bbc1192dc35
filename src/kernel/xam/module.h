#pragma once

#include <qel/kernel/export_tables.h>
#include <qel/system/kernel_module.h>
#include <qel/system/kernel_state.h>
#include <qel/types.h>

#include <mutex>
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

  // A record in guest memory, created when a title first asks for it.
  struct OnlineSchema {
    std::once_flag created;
    u32 address = 0;
  };

  // The kernel state keeps the module for as long as titles run.
  static XamModule& Get() {
    return static_cast<XamModule&>(*system::kernel_state()->GetKernelModule("xam.xex"));
  }

  explicit XamModule(system::KernelState* kernel_state)
      : KernelModule(kernel_state, "pl:\\xam.xex") {
    RegisterExportTable(export_resolver_);
  }

  LoaderData& loader_data() { return loader_data_; }
  OnlineSchema& online_schema() { return online_schema_; }

 private:
  LoaderData loader_data_;
  OnlineSchema online_schema_;
};

}  // namespace qel::kernel::xam
