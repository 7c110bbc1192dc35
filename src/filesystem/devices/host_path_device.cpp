#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/file.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/status.h>
#include <qel/string/utf8.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <limits>
#include <memory>
#include <mutex>
#include <system_error>
#include <utility>
#include <vector>

namespace qel::filesystem {
namespace {

// Keeps entries' sizes and times consistent while several threads write: reading them from the host
// and storing them is atomic. Taken after the global critical region.
std::mutex size_mutex;

class HostPathEntry final : public Entry {
 public:
  // Only the name is known yet; see `Examine`.
  HostPathEntry(HostPathDevice* device, HostPathEntry* parent, const std::filesystem::path& name);
  HostPathEntry(HostPathDevice* device, HostPathEntry* parent, const FileInfo& info);

  HostPathDevice* host_device() const { return static_cast<HostPathDevice*>(device()); }

  void EnsureListed() override;
  // Stores the size and the time that an open file of this entry has after it was changed.
  void Refresh(const FileHandle& file);

  // Notes a change of the file's content, or of the folder's list of entries.
  void OnChange();
  // Waits until the changes are on the disk.
  bool Sync();

  // Empty once the entry was deleted, so that it matches nothing on the host.
  std::filesystem::path host_path() const override;
  bool SetAttributes(u64 attributes) override;
  bool SetCreateTimestamp(u64 timestamp) override { return Set(&create_timestamp_, timestamp); }
  bool SetAccessTimestamp(u64 timestamp) override { return Set(&access_timestamp_, timestamp); }
  bool SetWriteTimestamp(u64 timestamp) override { return Set(&write_timestamp_, timestamp); }
  bool Truncate() override;
  X_STATUS Open(u32 desired_access, File** out_file) override;
  bool can_map() const override { return true; }
  std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode mode, u64 offset,
                                                   u64 length) override;
  bool update() override;

 protected:
  bool Examine() override;
  void DiscoverChild(std::string_view name) override;
  std::unique_ptr<Entry> CreateEntryInternal(std::string_view name, u32 attributes) override;
  bool DeleteEntryInternal(Entry* child) override;
  X_STATUS RenameEntryInternal(Entry* new_parent, std::string_view new_name) override;

 private:
  class OwnChange;

  HostPathEntry* host_parent() const { return static_cast<HostPathEntry*>(parent()); }

  // Empty together with `host_path`.
  std::filesystem::path HostPathOf(const std::filesystem::path& name) const;

  bool Set(auto* field, u64 value);
  void StoreInfo(const FileInfo& info);
  void StoreSize(u64 size);
  void StoreChange(const FileInfo& info);
  // Whether the guest must not know of such an entry in this folder.
  bool Hides(std::string_view name) const;
  // Adds entries of the host folder that are missing in the tree. Returns false when the host's
  // listing was incomplete.
  bool List();
  // Reads what the host has at the path of a child, unless the guest must not see it.
  bool Find(const std::filesystem::path& path, FileInfo* info) const;
  bool IsOwnAncestor(const std::filesystem::path& path) const;
  // Changes whenever an entry of the host folder is created or removed.
  u64 FolderTime() const;

  // How often a guest renamed or deleted something. Guarded by the global critical region.
  static inline u64 moves_ = 0;

  std::filesystem::path host_name_;
  std::atomic<bool> is_changed_ = false;
  bool is_listed_ = false;
  u64 listed_time_ = 0;  // `FolderTime` when all that the folder held was in the tree.
};

// Spans a change that we make to a host folder, so that it is not taken for one that others made:
// those cost a new listing.
class HostPathEntry::OwnChange {
 public:
  explicit OwnChange(HostPathEntry* folder)
      : folder_(folder), is_current_(folder->FolderTime() == folder->listed_time_) {}
  ~OwnChange() {
    const u64 time = folder_->FolderTime();
    if (is_current_) folder_->listed_time_ = time;
    folder_->write_timestamp_ = time;
    folder_->OnChange();
  }

 private:
  HostPathEntry* const folder_;
  const bool is_current_;
};

class HostPathFile final : public File {
 public:
  HostPathFile(u32 desired_access, HostPathEntry* entry, std::unique_ptr<FileHandle> handle)
      : File(desired_access, entry), entry_(entry), handle_(std::move(handle)) {}

  X_STATUS ReadSync(std::span<u8> buffer, u64 byte_offset, u64* out_bytes_read) override {
    if (!(desired_access() & (kAccessGenericRead | kAccessReadData))) return status::kAccessDenied;
    return Result(handle_->Read(byte_offset, buffer.data(), buffer.size(), out_bytes_read));
  }

  X_STATUS WriteSync(std::span<const u8> buffer, u64 byte_offset, u64* out_bytes_written) override {
    constexpr u32 kRights = kAccessGenericWrite | kAccessWriteData | kAccessAppendData;
    const X_STATUS check = CheckChange(kRights, byte_offset, buffer.size());
    if (check != status::kSuccess) return check;
    std::error_code error;
    const bool written =
        handle_->Write(byte_offset, buffer.data(), buffer.size(), out_bytes_written, &error);
    entry_->Refresh(*handle_);
    return ChangeResult(written, error);
  }

  X_STATUS SetLength(u64 length) override {
    const X_STATUS check = CheckChange(kAccessGenericWrite | kAccessWriteData, length, 0);
    if (check != status::kSuccess) return check;
    std::error_code error;
    const bool changed = handle_->SetLength(length, &error);
    entry_->Refresh(*handle_);
    return ChangeResult(changed, error);
  }

  X_STATUS Flush() override {
    if (!(desired_access() & kAccessAnyWrite)) return status::kSuccess;
    has_unflushed_data_ = false;
    const bool flushed = handle_->Flush();
    entry_->host_device()->OnChange();
    if (flushed) return status::kSuccess;
    entry_->host_device()->OnWriteFailed();
    return status::kUnsuccessful;
  }

  bool has_unflushed_data() const override { return has_unflushed_data_; }

 private:
  // Refuses what would fail on any disk: it is the title's mistake, and loses no data.
  X_STATUS CheckChange(u32 rights, u64 offset, u64 size) const {
    constexpr u64 kMaxSize = std::numeric_limits<i64>::max();
    if (entry_->is_directory() || !(desired_access() & rights)) return status::kAccessDenied;
    return offset > kMaxSize - size ? status::kInvalidParameter : status::kSuccess;
  }

  static X_STATUS Result(bool success) { return success ? status::kSuccess : status::kEndOfFile; }

  X_STATUS ChangeResult(bool success, std::error_code error) {
    has_unflushed_data_ = true;
    entry_->OnChange();
    if (!success) entry_->host_device()->OnWriteFailed(error);
    return Result(success);
  }

  HostPathEntry* const entry_;
  const std::unique_ptr<FileHandle> handle_;
  std::atomic<bool> has_unflushed_data_ = false;
};

HostPathEntry::HostPathEntry(HostPathDevice* device, HostPathEntry* parent,
                             const std::filesystem::path& name)
    : Entry(device, parent,
            parent ? string::utf8_join_paths(parent->path(), path_to_utf8(name), '\\') : ""),
      host_name_(name) {
  is_examined_ = false;
}

HostPathEntry::HostPathEntry(HostPathDevice* device, HostPathEntry* parent, const FileInfo& info)
    : HostPathEntry(device, parent, info.name) {
  StoreInfo(info);
}

void HostPathEntry::StoreInfo(const FileInfo& info) {
  create_timestamp_ = info.create_timestamp;
  access_timestamp_ = info.access_timestamp;
  write_timestamp_ = info.write_timestamp;
  if (info.type == FileInfo::Type::kDirectory) {
    attributes_ = kAttributeDirectory;
  } else {
    attributes_ = kAttributeNormal | (is_read_only() ? kAttributeReadOnly : 0);
    StoreSize(info.total_size);
  }
  is_examined_ = true;
}

bool HostPathEntry::Examine() {
  if (is_examined_) return true;
  auto lock = thread::global_critical_region::Acquire();
  const HostPathEntry* const folder = host_parent();
  const std::filesystem::path path = host_path();
  const u64 moves = moves_;
  lock.unlock();
  FileInfo info;
  bool exists = folder && folder->Find(path, &info);
  lock.lock();
  // If another thread moved something meanwhile, the path may have led elsewhere or nowhere.
  if (moves != moves_) exists = parent() && host_parent()->Find(host_path(), &info);
  if (exists && !is_examined_) StoreInfo(info);
  return exists;
}

std::filesystem::path HostPathEntry::host_path() const {
  const auto lock = thread::global_critical_region::Acquire();
  if (path().empty()) return host_device()->host_path();
  return parent() ? host_parent()->HostPathOf(host_name_) : std::filesystem::path();
}

std::filesystem::path HostPathEntry::HostPathOf(const std::filesystem::path& name) const {
  const std::filesystem::path folder = host_path();
  return folder.empty() ? folder : folder / name;
}

// Listed on first access only, because a game may be in a folder that contains half of the host's
// files.
void HostPathEntry::EnsureListed() {
  if (!is_listed_ && is_directory()) is_listed_ = List();
}

bool HostPathEntry::List() {
  // Read first: what changes during the listing calls for another one.
  const u64 time = FolderTime();
  std::error_code error;
  for (const FileInfo& info : ListNames(host_path(), &error)) {
    if (Hides(info.name.native())) continue;
    const std::string name = path_to_utf8(info.name);
    const auto* const known = static_cast<const HostPathEntry*>(FindKnownChild(name));
    // Of names that differ only in case the guest can reach one that exists.
    if (known && (known->host_name_ == info.name || FindExistingChild(name))) continue;
    AddChild(std::make_unique<HostPathEntry>(host_device(), this, info.name));
  }
  listed_time_ = error ? 0 : time;
  if (error) {
    QEL_LOG_WARN(log::fs, "The guest does not see all of the folder {}: {}", absolute_path(),
                 error.message());
  }
  return !error;
}

bool HostPathEntry::Hides(std::string_view name) const {
  const std::string& prefix = host_device()->hidden_prefix();
  return path().empty() && !prefix.empty() && string::utf8_starts_with_case(name, prefix);
}

bool HostPathEntry::Find(const std::filesystem::path& path, FileInfo* info) const {
  return GetInfo(path, info) && (info->type != FileInfo::Type::kDirectory || !IsOwnAncestor(path));
}

// Links may lead back up, and a tree that followed them would have no end.
bool HostPathEntry::IsOwnAncestor(const std::filesystem::path& path) const {
  std::error_code error;
  if (!std::filesystem::is_symlink(path, error)) return false;
  const auto lock = thread::global_critical_region::Acquire();
  for (const HostPathEntry* folder = this; folder; folder = folder->host_parent()) {
    if (std::filesystem::equivalent(folder->host_path(), path, error)) return true;
  }
  return false;
}

u64 HostPathEntry::FolderTime() const {
  FileInfo info;
  GetInfo(host_path(), &info);
  return info.write_timestamp;
}

void HostPathEntry::DiscoverChild(std::string_view name) {
  if (Hides(name)) return;
  FileInfo info;
  if (Find(HostPathOf(to_path(name)), &info)) {
    AddChild(std::make_unique<HostPathEntry>(host_device(), this, info));
  } else if (is_directory() && FolderTime() != listed_time_) {
    // Perhaps it is there in another spelling.
    List();
  }
}

bool HostPathEntry::SetAttributes(u64 attributes) {
  if (is_read_only()) return false;
  // The guest cannot change whether the entry is a folder.
  attributes_ = (attributes & ~u64{kAttributeDirectory}) | (attributes_ & kAttributeDirectory);
  return true;
}

bool HostPathEntry::Set(auto* field, u64 value) {
  if (is_read_only()) return false;
  *field = value;
  return true;
}

void HostPathEntry::StoreSize(u64 size) {
  const u64 sector = device()->bytes_per_sector();
  size_ = size;
  allocation_size_ = (std::max<u64>(size, 1) + sector - 1) / sector * sector;
}

void HostPathEntry::StoreChange(const FileInfo& info) {
  StoreSize(info.total_size);
  write_timestamp_ = info.write_timestamp;
}

void HostPathEntry::Refresh(const FileHandle& file) {
  const std::lock_guard lock(size_mutex);
  FileInfo info;
  if (file.GetInfo(&info)) StoreChange(info);
}

void HostPathEntry::OnChange() {
  host_device()->OnChange();
  if (!is_changed_.exchange(true)) host_device()->AddChanged(this);
}

bool HostPathEntry::Sync() {
  is_changed_ = false;
  std::unique_ptr<FileHandle> handle;
  {
    // Nobody may rename the entry between finding and opening it.
    const auto lock = thread::global_critical_region::Acquire();
    const std::filesystem::path path = host_path();
    if (path.empty()) return true;
    handle = FileHandle::OpenExisting(path, kAccessReadData);
    std::error_code ignored;
    // Another device for the same folder may have deleted it.
    if (!handle && std::filesystem::symlink_status(path, ignored).type() ==
                       std::filesystem::file_type::not_found) {
      return true;
    }
    if (!handle) {
      QEL_LOG_ERROR(log::fs, "Cannot open {} to write it to the disk", path_to_utf8(path));
      return false;
    }
  }
  return handle->Flush();
}

bool HostPathEntry::update() {
  const std::filesystem::path path = host_path();
  const std::lock_guard lock(size_mutex);
  FileInfo info;
  if (!GetInfo(path, &info)) return false;
  if ((info.type == FileInfo::Type::kDirectory) != is_directory()) return false;
  if (!is_directory()) StoreSize(info.total_size);
  return true;
}

bool HostPathEntry::Truncate() {
  if (is_read_only() || is_directory()) return false;
  const std::filesystem::path path = host_path();
  const auto file = FileHandle::OpenExisting(path, kAccessGenericWrite);
  const bool truncated = file ? file->SetLength(0) : CreateEmptyFile(path);
  OnChange();
  if (!truncated) host_device()->OnWriteFailed();
  const std::lock_guard lock(size_mutex);
  FileInfo info;
  if (!truncated || !GetInfo(path, &info)) return false;
  StoreChange(info);
  return true;
}

X_STATUS HostPathEntry::Open(u32 desired_access, File** out_file) {
  // Until the file counts as open its entry must not be deleted.
  const auto lock = thread::global_critical_region::Acquire();
  if (is_read_only() && (desired_access & kAccessAnyWrite)) {
    QEL_LOG_ERROR(log::fs, "Attempting to open file for write access on read-only device: {}",
                  absolute_path());
    return status::kAccessDenied;
  }
  auto handle = FileHandle::OpenExisting(host_path(), desired_access);
  if (!handle) {
    if (desired_access & kAccessAnyWrite) host_device()->OnWriteFailed();
    return status::kNoSuchFile;
  }
  *out_file = new HostPathFile(desired_access, this, std::move(handle));
  return status::kSuccess;
}

std::unique_ptr<memory::MappedMemory> HostPathEntry::OpenMapped(memory::MappedMemory::Mode mode,
                                                                u64 offset, u64 length) {
  if (mode != memory::MappedMemory::Mode::kRead && is_read_only()) return nullptr;
  return memory::MappedMemory::Open(host_path(), mode, offset, length);
}

bool CreateOnHost(const std::filesystem::path& path, bool is_folder, std::error_code* error) {
  if (is_folder) return std::filesystem::create_directory(path, *error);
  // Exclusively, so that a file created at this moment keeps its content.
  FILE* const file = OpenFile(path, "wbx");
  if (file && std::fclose(file) == 0) return true;
  *error = {errno, std::generic_category()};
  return false;
}

std::unique_ptr<Entry> HostPathEntry::CreateEntryInternal(std::string_view name, u32 attributes) {
  // A folder can be deleted while a title has it open. That is no failure of the disk.
  if (Hides(name) || host_path().empty()) return nullptr;
  const OwnChange change(this);
  const std::filesystem::path path = HostPathOf(to_path(name));
  FileInfo info;
  std::error_code error;
  if (!CreateOnHost(path, attributes & kAttributeDirectory, &error) || !GetInfo(path, &info)) {
    host_device()->OnWriteFailed(error);
    return nullptr;
  }
  return std::make_unique<HostPathEntry>(host_device(), this, info);
}

bool HostPathEntry::DeleteEntryInternal(Entry* child) {
  const OwnChange change(this);
  ++moves_;
  const std::filesystem::path path = static_cast<HostPathEntry*>(child)->host_path();
  std::error_code error;
  if (child->is_directory()) {
    // The host folder may contain files that the guest has not seen and cannot intend to delete.
    if (!child->HasChildren()) return std::filesystem::remove(path, error);
    const std::uintmax_t count = std::filesystem::remove_all(path, error);
    return !error && count != 0;
  }
  const auto type = std::filesystem::symlink_status(path, error).type();
  return type != std::filesystem::file_type::directory && std::filesystem::remove(path, error);
}

X_STATUS HostPathEntry::RenameEntryInternal(Entry* new_parent, std::string_view new_name) {
  auto* new_folder = static_cast<HostPathEntry*>(new_parent);
  const std::filesystem::path from = host_path();
  // A title can have a file open whose folder was deleted. That is no failure of the disk.
  if (is_read_only() || new_folder->Hides(new_name) || from.empty()) return status::kAccessDenied;
  const OwnChange old_change(host_parent());
  const OwnChange new_change(new_folder);
  ++moves_;
  // A replaced file's name is reused: with another spelling the host would keep both files.
  const auto* const replaced =
      static_cast<const HostPathEntry*>(new_folder->FindKnownChild(new_name));
  const std::filesystem::path to = new_folder->HostPathOf(
      replaced && replaced != this ? replaced->host_name_ : to_path(new_name));
  std::error_code error;
  std::filesystem::rename(from, to, error);
  if (error) {
    host_device()->OnWriteFailed(error);
    QEL_LOG_ERROR(log::fs, "RenameEntryInternal: failed to rename '{}' to '{}': {}",
                  path_to_utf8(from), path_to_utf8(to), error.message());
    return status::kAccessDenied;
  }
  host_name_ = to.filename();
  return status::kSuccess;
}

}  // namespace

HostPathDevice::HostPathDevice(std::string_view mount_path, const std::filesystem::path& host_path,
                               bool read_only, bool allow_share_delete,
                               std::string_view hidden_prefix)
    : Device(mount_path),
      host_path_(host_path),
      read_only_(read_only),
      allow_share_delete_(allow_share_delete),
      hidden_prefix_(hidden_prefix) {}

bool HostPathDevice::Initialize() {
  std::error_code error;
  if (!read_only_) std::filesystem::create_directories(host_path_, error);
  FileInfo info;
  if (!GetInfo(host_path_, &info) || info.type != FileInfo::Type::kDirectory) {
    QEL_LOG_ERROR(log::fs, "Host path does not exist or is no folder: {}{}{}",
                  path_to_utf8(host_path_), error ? ": " : "", error ? error.message() : "");
    return false;
  }
  auto root = std::make_unique<HostPathEntry>(this, nullptr, info);
  root->EnsureListed();
  root_entry_ = std::move(root);
  return true;
}

bool HostPathDevice::Sync() {
  std::vector<Entry*> changed;
  {
    const std::lock_guard lock(changed_mutex_);
    changed.swap(changed_);
  }
  bool synced = true;
  for (Entry* const entry : changed) synced &= static_cast<HostPathEntry*>(entry)->Sync();
  if (!synced) OnWriteFailed();
  return synced;
}

void HostPathDevice::OnWriteFailed(std::error_code error) {
  const bool fails_on_any_disk = error == std::errc::bad_address ||
                                 error == std::errc::file_too_large ||
                                 error == std::errc::filename_too_long;
  if (!fails_on_any_disk) has_failed_writes_ = true;
}

void HostPathDevice::AddChanged(Entry* entry) {
  const std::lock_guard lock(changed_mutex_);
  changed_.push_back(entry);
}

}  // namespace qel::filesystem
