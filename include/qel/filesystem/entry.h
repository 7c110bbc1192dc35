#pragma once

#include <qel/memory/mapped_memory.h>
#include <qel/string/string_key.h>
#include <qel/types.h>

#include <atomic>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace qel::string {
class StringBuffer;
}

namespace qel::filesystem {

class Device;
class File;
class WildcardEngine;

inline constexpr u32 kAttributeReadOnly = 0x01;
inline constexpr u32 kAttributeDirectory = 0x10;
inline constexpr u32 kAttributeNormal = 0x80;

// Whether an entry can have that name. Other names cannot be addressed by a path and could refer to
// another folder on the host, or they are too long for the host.
bool is_entry_name(std::string_view name);

// A file or folder of a device, as the guest sees it. Paths are UTF-8 with backslashes; names are
// compared without regard to ASCII case.
//
// The device owns the root entry, and a folder its children. The global critical region guards the
// tree. Even a deleted entry stays in memory until its device is destroyed, because open files may
// refer to it.
class Entry {
 public:
  virtual ~Entry();
  Entry(const Entry&) = delete;
  Entry& operator=(const Entry&) = delete;

  Device* device() const { return device_; }
  Entry* parent() const { return parent_; }          // Null for a device's root.
  const std::string& path() const { return path_; }  // From the device's root on.
  const std::string& absolute_path() const { return absolute_path_; }
  const std::string& name() const { return name_; }
  u32 attributes() const { return attributes_; }
  u64 size() const { return size_; }
  u64 allocation_size() const { return allocation_size_; }
  // Times count 100 ns since 1601.
  u64 create_timestamp() const { return create_timestamp_; }
  u64 access_timestamp() const { return access_timestamp_; }
  u64 write_timestamp() const { return write_timestamp_; }
  // A copy of the list, which may change at any time.
  std::vector<Entry*> children();
  bool HasChildren();
  bool is_directory() const { return attributes_ & kAttributeDirectory; }
  bool is_read_only() const;
  // Empty if the host has no such file, as for a disc image's entries.
  virtual std::filesystem::path host_path() const { return {}; }

  // Marks the entry for deletion when its last file is closed, which is up to the code that closes
  // it. The file system only clears the mark when the file is overwritten.
  bool delete_on_close() const { return delete_on_close_; }
  void set_delete_on_close(bool value) { delete_on_close_ = value; }

  // The child of that name, or null. Devices that others write to as well may discover it only now.
  Entry* GetChild(std::string_view name);
  // Walks down from this entry; the empty path is the entry itself.
  Entry* ResolvePath(std::string_view path);
  // The next known child whose name matches, or null. `cursor` starts at 0 and stays valid when
  // entries are deleted in between.
  Entry* IterateChildren(const WildcardEngine& engine, u64* cursor);
  // The cursor behind all children that are known now.
  u64 EndCursor();

  // Null when the device is read-only, the name is taken or impossible, or the device cannot create
  // it.
  Entry* CreateEntry(std::string_view name, u32 attributes);
  // Deletes a child with all it contains. Refused while a file in it is open, unless the device
  // shares deletion.
  bool Delete(Entry* child);
  bool Delete();
  // Moves the entry to a guest path on the same device. The path must not exist, except that
  // `replace` allows overwriting a file that is not open.
  X_STATUS Rename(const std::filesystem::path& destination, bool replace = false);

  void Dump(string::StringBuffer* buffer, int indent);

  // Each returns false when the device does not support it.
  virtual bool SetAttributes(u64 /*attributes*/) { return false; }
  virtual bool SetCreateTimestamp(u64 /*timestamp*/) { return false; }
  virtual bool SetAccessTimestamp(u64 /*timestamp*/) { return false; }
  virtual bool SetWriteTimestamp(u64 /*timestamp*/) { return false; }
  virtual bool Truncate() { return false; }

  // The caller closes the file with `File::Destroy`.
  [[nodiscard]] virtual X_STATUS Open(u32 desired_access, File** out_file) = 0;

  virtual bool can_map() const { return false; }
  virtual std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode /*mode*/,
                                                           u64 /*offset*/, u64 /*length*/) {
    return nullptr;
  }

  // Reads the size again from the storage. Returns false when the entry no longer exists.
  virtual bool update() { return true; }

  // For devices that build their tree: appends a child and returns it. Lookups find the first of
  // two equal names.
  Entry* AddChild(std::unique_ptr<Entry> child);

 protected:
  Entry(Device* device, Entry* parent, std::string_view path);

  // Called each time before a child is returned to anybody, and false if it does not exist after
  // all. A device may list only the names in a folder, and read the rest here the first time: on a
  // slow disk each file takes milliseconds. Where the caller is not inside the global critical
  // region, no other thread has to wait for that.
  virtual bool Examine() { return true; }
  // Whether that has nothing more to do. All that it finds out is set before.
  std::atomic<bool> is_examined_ = true;

  // The device's part of the operations above. They run inside the global critical region, after
  // the general conditions were checked. The caller changes the tree. Only two functions add
  // entries themselves: `EnsureListed`, called before the children are accessed, and
  // `DiscoverChild`, called for names that are not in the tree.
  virtual void EnsureListed() {}
  virtual void DiscoverChild(std::string_view /*name*/) {}
  [[nodiscard]] virtual std::unique_ptr<Entry> CreateEntryInternal(std::string_view /*name*/,
                                                                   u32 /*attributes*/) {
    return nullptr;
  }
  virtual bool DeleteEntryInternal(Entry* /*child*/) { return false; }
  virtual X_STATUS RenameEntryInternal(Entry* new_parent, std::string_view new_name);

  // The child in the tree, without a look at the device.
  Entry* FindKnownChild(std::string_view name) const;
  // The same, but null for one that does not exist. That is taken out of the tree.
  Entry* FindExistingChild(std::string_view name);

  u32 attributes_ = 0;
  std::atomic<u64> size_ = 0;
  std::atomic<u64> allocation_size_ = 0;
  u64 create_timestamp_ = 0;
  u64 access_timestamp_ = 0;
  std::atomic<u64> write_timestamp_ = 0;

 private:
  friend class File;
  friend class VirtualFileSystem;

  // The next child in the tree, without a look at the device.
  Entry* IterateKnownChildren(const WildcardEngine& engine, u64* cursor);
  // Into the list of children, which is sorted by position.
  Entry* InsertChild(std::unique_ptr<Entry> child, u64 position);
  std::unique_ptr<Entry> DetachChild(Entry* child);
  // Takes a child out of the tree that is no longer on the device.
  void ForgetChild(Entry* child);
  bool HasOpenFiles() const;
  void UpdatePaths();
  static u64 Position(const std::unique_ptr<Entry>& child) { return child->position_; }

  Device* const device_;
  Entry* parent_;
  std::string path_;
  std::string absolute_path_;
  std::string name_;
  bool delete_on_close_ = false;
  std::atomic<u32> open_files_ = 0;

  std::vector<std::unique_ptr<Entry>> children_;
  std::unordered_map<string::string_key_case, Entry*> children_by_name_;  // Keys refer to `name_`.
  // Numbers the children of a folder in ascending order, with gaps where some were removed.
  u64 position_ = 0;
  u64 next_position_ = 0;
};

}  // namespace qel::filesystem
