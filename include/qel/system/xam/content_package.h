#pragma once

#include <qel/system/xam/content_data.h>

#include <filesystem>
#include <string>
#include <string_view>

namespace qel::system {
class KernelState;
}

namespace qel::system::xam {

// Mounts a package's host folder at the guest path "ROOT_NAME:" for as long as it exists.
class ContentPackage {
 public:
  ContentPackage(KernelState* kernel_state, std::string_view root_name,
                 const XCONTENT_AGGREGATE_DATA& data, const std::filesystem::path& package_path);
  ~ContentPackage();
  ContentPackage(const ContentPackage&) = delete;
  ContentPackage& operator=(const ContentPackage&) = delete;

  // Logs the reason and returns false if the root name already leads to a device.
  static bool CanMountAs(KernelState* kernel_state, std::string_view root_name);

  // False if the folder is unusable or the root name belongs to another device; that was logged.
  bool is_mounted() const { return !device_path_.empty(); }
  const XCONTENT_AGGREGATE_DATA& GetPackageContentData() const { return data_; }
  const std::filesystem::path& package_path() const { return package_path_; }

 private:
  KernelState* const kernel_state_;
  const std::string link_;
  std::string device_path_;
  const std::filesystem::path package_path_;
  const XCONTENT_AGGREGATE_DATA data_;
};

}  // namespace qel::system::xam
