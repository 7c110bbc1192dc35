#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "file.h"

// Reads the directory of a disc image. Nothing in an image is trusted; failures throw Error.

namespace orrun {

struct XdvdfsVolume {
  static constexpr std::uint64_t kSectorSize = 2048;

  std::uint64_t base;
  std::uint32_t root_sector;
  std::uint32_t root_size;

  std::uint64_t offset_of(std::uint32_t sector) const { return base + sector * kSectorSize; }
};

struct DiscEntry {
  std::string path;  // UTF-8, separated by "/"
  std::uint32_t sector;
  std::uint32_t size;
};

XdvdfsVolume find_xdvdfs_volume(File& image);

// All files of the volume, sorted by path. Malformed parts of a directory tree are left out.
std::vector<DiscEntry> list_disc_files(File& image, const XdvdfsVolume& volume);

// Where `disc_path` goes below `destination`. Refuses any path that could lead elsewhere, by the
// rules of Windows, which are the stricter ones.
fs::path safe_disc_path(const fs::path& destination, std::string_view disc_path);

}  // namespace orrun
