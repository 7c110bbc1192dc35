#pragma once

#include <qel/system/xmodule.h>

#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

namespace qel {
class Runtime;
}
namespace qel::runtime {
class ExportResolver;
}

namespace qel::system {

// One of the console's own modules. It has no guest image: its exports are host functions, to which
// every module that imports them gets guest addresses (thunks) of its own.
class KernelModule : public XModule {
 public:
  KernelModule(KernelState* kernel_state, std::string_view path);

  const std::string& path() const override { return path_; }
  const std::string& name() const override { return name_; }
  u32 GetProcAddressByOrdinal(u16 ordinal, u32 caller_address) override;
  u32 GetProcAddressByName(std::string_view name) override;

  // Forgets thunks that lie in [start, end): the module that they were made for is gone.
  void InvalidateThunkCacheInRange(u32 start, u32 end);

 protected:
  Runtime* const emulator_;
  memory::Memory* const memory_;
  runtime::ExportResolver* const export_resolver_;

 private:
  std::string name_;
  std::string path_;

  std::mutex thunk_mutex_;
  // By (base of the calling module << 16 | ordinal); guarded by thunk_mutex_.
  std::unordered_map<u64, u32> thunks_;
};

}  // namespace qel::system
