#pragma once

#include <qel/filesystem/device.h>
#include <qel/filesystem/devices/package_header.h>
#include <qel/types.h>

#include <expected>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace qel::filesystem {

class PackageFiles;

// A content package of the console, mounted read-only: a saved game, an update, downloaded content
// or a whole game. Its header is followed either by a volume of blocks under hash tables, or by a
// disc's file system, which may be stored in data files in a folder next to the package.
class StfsContainerDevice final : public Device {
 public:
  // `host_path` is the package file, or a folder to search for one.
  StfsContainerDevice(std::string_view mount_path, const std::filesystem::path& host_path);
  ~StfsContainerDevice() override;

  // The header of a package, or null when the file is not one.
  static std::unique_ptr<StfsHeader> ReadPackageHeader(const std::filesystem::path& path);

  bool Initialize() override;
  bool is_read_only() const override;
  Entry* ResolvePath(std::string_view path) override;

  // The package file, once it has been found.
  const std::filesystem::path& host_path() const { return host_path_; }
  const StfsHeader& header() const { return header_; }
  // The size of the volume in bytes.
  u64 data_size() const;

  const std::string& name() const override { return name_; }
  u32 attributes() const override { return 0; }
  u32 component_name_max_length() const override { return 40; }
  u32 total_allocation_units() const override;
  u32 available_allocation_units() const override;
  u32 sectors_per_allocation_unit() const override { return 8; }
  u32 bytes_per_sector() const override { return 512; }

 private:
  bool FindPackage(const std::filesystem::path& folder);
  // Both return the reason of a failure.
  std::expected<void, std::string> OpenFiles();
  std::expected<void, std::string> OpenDataFiles();

  const std::string name_ = "STFS";
  std::filesystem::path host_path_;
  StfsHeader header_;
  u64 package_size_ = 0;  // Of the package file and its data files together.
  std::unique_ptr<PackageFiles> files_;
};

}  // namespace qel::filesystem
