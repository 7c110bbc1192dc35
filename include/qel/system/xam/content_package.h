#pragma once

#include <qel/system/xam/content_data.h>

#include <filesystem>
#include <string>
#include <string_view>

namespace qel::filesystem {
class HostPathDevice;
}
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

  // False if the folder is unusable or the root name belongs to another device; that was logged.
  bool is_mounted() const { return device_ != nullptr; }
  // Only while it is mounted.
  filesystem::HostPathDevice& device() const { return *device_; }
  const XCONTENT_AGGREGATE_DATA& GetPackageContentData() const { return data_; }
  const std::filesystem::path& package_path() const { return package_path_; }

  // Whether the folder was created for this package, and its place may not be on the disk yet.
  bool is_new() const { return is_new_; }
  void set_new(bool is_new) { is_new_ = is_new; }

 private:
  KernelState* const kernel_state_;
  const std::string link_;
  std::string device_path_;
  filesystem::HostPathDevice* device_ = nullptr;
  const std::filesystem::path package_path_;
  const XCONTENT_AGGREGATE_DATA data_;
  bool is_new_ = false;
};

}  // namespace qel::system::xam
