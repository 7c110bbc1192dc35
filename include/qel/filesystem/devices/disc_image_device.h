#pragma once

#include <qel/filesystem/device.h>
#include <qel/memory/mapped_memory.h>
#include <qel/types.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace qel::filesystem {

// The image of a game disc, mounted read-only. The whole image is mapped once: entries refer to
// ranges of the mapping, and reading a file copies from it.
class DiscImageDevice final : public Device {
 public:
  DiscImageDevice(std::string_view mount_path, const std::filesystem::path& host_path);
  ~DiscImageDevice() override;

  bool Initialize() override;
  Entry* ResolvePath(std::string_view path) override;
  void Dump(string::StringBuffer* buffer) override;

  const std::string& name() const override { return name_; }
  u32 attributes() const override { return 0; }
  u32 component_name_max_length() const override { return 255; }
  u32 total_allocation_units() const override;
  u32 available_allocation_units() const override { return 0; }
  u32 sectors_per_allocation_unit() const override { return 1; }
  u32 bytes_per_sector() const override { return 512; }

 private:
  enum class Error : i32 {
    kSuccess = 0,
    kUnreadableTree = -1,
    kNoVolume = -30,
    kImpossibleRootSize = -31,
  };

  // Finds the game's partition in the image.
  Error Verify();
  Error ReadAllEntries();

  const std::string name_ = "GDFX";
  const std::filesystem::path host_path_;
  std::unique_ptr<memory::MappedMemory> mmap_;
  u64 game_offset_ = 0;  // All sectors count from here.
  u32 root_sector_ = 0;
  u32 root_size_ = 0;
  u64 file_count_ = 0;
  u64 total_bytes_ = 0;
};

}  // namespace qel::filesystem
