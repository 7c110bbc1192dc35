#pragma once

#include <qel/system/xmodule.h>

#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

namespace qel::runtime {
struct Export;
class ExportResolver;
}  // namespace qel::runtime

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

  // Removes cached thunks in [start, end), because their module was unloaded.
  void InvalidateThunkCacheInRange(u32 start, u32 end);

 protected:
  runtime::ExportResolver* const export_resolver_;

 private:
  u32 GetThunk(const runtime::Export& function, u32 caller_address);

  const std::string path_;
  const std::string name_;

  // Also held while a thunk is made, so that a module never gets two for one export.
  std::mutex thunks_mutex_;
  // By (base of the calling module << 16 | ordinal); guarded by thunks_mutex_.
  std::unordered_map<u64, u32> thunks_;
};

}  // namespace qel::system
