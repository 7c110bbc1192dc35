#pragma once

#include <qel/bits.h>
#include <qel/filesystem/entry.h>
#include <qel/types.h>

#include <string>

namespace qel::filesystem {

// Folders nested deeper than this are damage.
inline constexpr int kMaxFolderDepth = 64;

// The size that a file takes in whole units. An empty file takes one.
constexpr u64 allocated_size(u64 size, u64 unit) { return round_up(size ? size : 1, unit); }

// The attributes of a file or folder, as an image records them.
struct EntryInfo {
  std::string name;
  u32 attributes = kAttributeDirectory;
  u64 size = 0;
  u64 allocation_size = 0;
  u64 create_timestamp = 0;
  u64 write_timestamp = 0;  // Also the time of the last access.
};

// An entry of a device whose tree never changes.
class ImageEntry : public Entry {
 public:
  // Without a parent it is the device's root.
  ImageEntry(Device* device, Entry* parent, const EntryInfo& info);
};

}  // namespace qel::filesystem
