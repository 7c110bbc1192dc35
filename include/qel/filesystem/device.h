#pragma once

#include <qel/filesystem/entry.h>
#include <qel/types.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qel::filesystem {

class VirtualFileSystem;

// A device mounted in the guest's file namespace. Its creator initialises it and passes it to the
// file system; open files keep it alive after it was unmounted.
class Device : public std::enable_shared_from_this<Device> {
 public:
  virtual ~Device();
  Device(const Device&) = delete;
  Device& operator=(const Device&) = delete;

  const std::string& mount_path() const { return mount_path_; }
  // Null while the device is not mounted.
  VirtualFileSystem* file_system() const { return file_system_; }

  // Builds the tree. After a failure, which is logged, the device must not be mounted.
  [[nodiscard]] virtual bool Initialize() = 0;
  virtual bool is_read_only() const { return true; }
  // Whether entries may be deleted and moved while files are open on them.
  virtual bool allow_share_delete() const { return false; }

  // Whether entries, or bytes of files, are missing that the medium records.
  bool is_damaged() const { return damaged_; }
  void MarkDamaged() { damaged_ = true; }

  // The entry at a path below the mount path, or null; the empty path is the root.
  virtual Entry* ResolvePath(std::string_view path);
  virtual void Dump(string::StringBuffer* buffer);

  // The volume information for the guest.
  virtual const std::string& name() const = 0;
  virtual u32 attributes() const = 0;
  virtual u32 component_name_max_length() const = 0;
  virtual u32 total_allocation_units() const = 0;
  virtual u32 available_allocation_units() const = 0;
  virtual u32 sectors_per_allocation_unit() const = 0;
  virtual u32 bytes_per_sector() const = 0;

 protected:
  explicit Device(std::string_view mount_path);

  std::unique_ptr<Entry> root_entry_;

 private:
  friend class Entry;
  friend class VirtualFileSystem;

  const std::string mount_path_;
  VirtualFileSystem* file_system_ = nullptr;
  bool damaged_ = false;
  std::vector<std::unique_ptr<Entry>> removed_entries_;
};

}  // namespace qel::filesystem
