#pragma once

#include <qel/types.h>

#include <span>
#include <vector>

#include "filesystem/devices/image_entry.h"
#include "filesystem/devices/package_files.h"

namespace qel::filesystem {

// The extents of a file in a package: runs of blocks that are contiguous in one host file.
class BlockList {
 public:
  struct Record {
    u64 start;     // Of the extent, as an offset in the file.
    u64 fragment;  // The number of the host file,
    u64 offset;    // and the offset in it.
    u64 length;
  };

  // Appends the file's next bytes.
  void Add(u64 fragment, u64 offset, u64 length);
  u64 size() const { return records_.empty() ? 0 : records_.back().start + records_.back().length; }

  // Whether the host files contain the first `size` bytes.
  bool IsComplete(const PackageFiles& files, u64 size) const;

  // Reads on across stretches, and ends where bytes are missing.
  std::size_t Read(const PackageFiles& files, u64 offset, std::span<u8> buffer) const;

 private:
  std::vector<Record> records_;
};

// A file or folder of a package. The device owns the files.
class StfsContainerEntry final : public ImageEntry {
 public:
  StfsContainerEntry(Device* device, Entry* parent, const EntryInfo& info,
                     const PackageFiles* files, BlockList blocks = {});

  X_STATUS Open(u32 desired_access, File** out_file) override;

  std::size_t Read(u64 offset, std::span<u8> buffer) const {
    return blocks_.Read(*files_, offset, buffer);
  }

 private:
  const PackageFiles* const files_;
  const BlockList blocks_;
};

// The time stamps of packages: local to nowhere, taken as UTC.
u64 decode_fat_timestamp(u32 date, u32 time);

}  // namespace qel::filesystem
