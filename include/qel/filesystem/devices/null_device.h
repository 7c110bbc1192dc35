#pragma once

#include <qel/filesystem/device.h>

#include <initializer_list>
#include <string>
#include <vector>

namespace qel::filesystem {

// Answers for places that must exist but hold nothing: a list of empty files that swallow what is
// written.
class NullDevice : public Device {
 public:
  // The names begin with a backslash, because they follow the mount path.
  NullDevice(const std::string& mount_path, const std::initializer_list<std::string>& null_paths);

  bool Initialize() override;
  bool is_read_only() const override { return false; }
  Entry* ResolvePath(std::string_view path) override;

  const std::string& name() const override { return name_; }
  u32 attributes() const override { return 0; }
  u32 component_name_max_length() const override { return 40; }
  u32 total_allocation_units() const override { return 16; }
  u32 available_allocation_units() const override { return 16; }
  u32 sectors_per_allocation_unit() const override { return 128; }
  u32 bytes_per_sector() const override { return 512; }

 private:
  const std::string name_ = "NullDevice";
  const std::vector<std::string> null_paths_;
};

}  // namespace qel::filesystem
