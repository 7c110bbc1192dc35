#pragma once

#include <qel/filesystem/host_file.h>
#include <qel/types.h>

#include <filesystem>
#include <memory>
#include <span>
#include <vector>

namespace qel::filesystem {

// The open host files that contain a package's volume, by number: the package itself or its data
// files. Once all are open, any thread may read at any time.
class PackageFiles {
 public:
  // Opens a file under the next number.
  bool Open(const std::filesystem::path& path);

  // The size of a file, 0 for a number that is none.
  u64 size(u64 number) const;
  u64 total_size() const;

  // Returns the number of bytes read: fewer than requested at the end of the file or after an I/O
  // error.
  std::size_t Read(u64 number, u64 offset, std::span<u8> buffer) const;

 private:
  struct OpenFile {
    std::unique_ptr<FileHandle> handle;
    u64 size;
  };

  std::vector<OpenFile> files_;
};

}  // namespace qel::filesystem
