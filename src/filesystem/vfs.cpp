/*
 * Maps guest paths to entries on the registered devices and carries out the guest's requests to
 * open, create and delete files. A path is canonicalized, its symbolic links are replaced until
 * none applies, and the first device whose mount path fits resolves the rest. OpenFile builds on
 * this lookup and decides from the disposition whether to open, create or replace. It holds the
 * global critical region throughout, so no other thread that takes the lock can change the tree
 * between the lookup and the opening.
 */
#include <qel/cvar.h>
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/string/utf8.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <optional>

QEL_DEFINE_FLAG(bool, allow_game_relative_writes, false, "Filesystem",
                "Not useful to non-developers. Allows code to write to paths relative to game://. "
                "Used for generating test data to compare with original hardware.");

namespace qel::filesystem {

using thread::global_critical_region;

namespace {

// Links that lead to each other would be followed for ever.
constexpr int kMaxLinks = 64;

std::string Canonicalize(std::string_view guest_path) {
  return string::utf8_canonicalize_path(string::utf8_from_bytes(guest_path), '\\');
}

// The rest of `path` after the device's mount path, or nothing when the path is not on the device.
std::optional<std::string_view> PathOnDevice(const Device& device, std::string_view path) {
  // With the mount path \Device\Cdrom0, the path \Device\Cdrom0\a.bin leaves \a.bin.
  std::string_view mount_path = device.mount_path();
  if (string::utf8_starts_with_case(path, mount_path)) return path.substr(mount_path.size());
  // The mount path of a content package ends with a backslash, which a path to its root need not
  // have.
  if (mount_path.ends_with('\\')) mount_path.remove_suffix(1);
  // An empty rest still counts as a match, namely the device's root, whereas nullopt sends
  // ResolvePath on to the next device.
  if (string::utf8_equal_case(path, mount_path)) return "";
  return std::nullopt;
}

u32 AddSpecificRights(u32 access) {
  // The generic bits are kept and the specific ones added. Write and read are tested separately,
  // so a request for both gets both.
  if (access & kAccessGenericAll) return access | kAccessReadData | kAccessWriteData;
  if (access & kAccessGenericWrite) access |= kAccessWriteData;
  if (access & kAccessGenericRead) access |= kAccessReadData;
  return access;
}

// Whether the host lets us open another file at all.
bool CanOpen(Entry* entry) {
  // No access rights are requested, as the file is only opened to see whether that works and is
  // destroyed at once.
  File* file = nullptr;
  if (status::Failed(entry->Open(0, &file))) return false;
  file->Destroy();
  return true;
}

// Truncates a file, or replaces it by a new one when the host refuses that.
Entry* Replace(Entry* entry, u32 attributes) {
  // Neither an existing folder nor a request for one can be served by replacing: both end as a
  // refusal.
  if (entry->is_directory() || (attributes & kAttributeDirectory)) return nullptr;
  // Rewriting a file cancels its pending deletion.
  entry->set_delete_on_close(false);
  if (entry->Truncate()) return entry;
  // With too many files open the old one would go and no new one could come.
  if (!CanOpen(entry)) return nullptr;
  // The folder has to be remembered first, because deleting clears the entry's parent. The entry's
  // name can still be read afterwards, since the device keeps removed entries.
  Entry* folder = entry->parent();
  return entry->Delete() ? folder->CreateEntry(entry->name(), attributes) : nullptr;
}

}  // namespace

VirtualFileSystem::VirtualFileSystem() = default;

VirtualFileSystem::~VirtualFileSystem() {
  // An open file shares ownership of its mounted device, so a device can outlive this object and
  // must not keep a pointer to it.
  for (const auto& device : devices_) device->file_system_ = nullptr;
}

bool VirtualFileSystem::RegisterDevice(std::unique_ptr<Device> device) {
  const auto lock = global_critical_region::Acquire();
  device->file_system_ = this;
  // The order of registration matters: ResolvePath asks the devices in this order and settles for
  // the first that fits.
  devices_.push_back(std::move(device));
  return true;
}

bool VirtualFileSystem::UnregisterDevice(std::string_view mount_path) {
  const auto lock = global_critical_region::Acquire();
  // The mount path must match exactly here, including case, although path lookups ignore case.
  const auto device = std::ranges::find(devices_, mount_path, &Device::mount_path);
  if (device == devices_.end()) return false;
  QEL_LOG_DEBUG(log::fs, "Unregistered device: {}", mount_path);
  (*device)->file_system_ = nullptr;
  devices_.erase(device);
  return true;
}

bool VirtualFileSystem::RegisterSymbolicLink(std::string_view link, std::string_view target) {
  const auto lock = global_critical_region::Acquire();
  // A link that is already registered keeps its old target. To change it, the link has to be
  // unregistered first.
  if (std::ranges::find(symlinks_, link, &SymbolicLink::first) == symlinks_.end()) {
    symlinks_.emplace_back(link, target);
  }
  QEL_LOG_DEBUG(log::fs, "Registered symbolic link: {} => {}", link, target);
  return true;
}

bool VirtualFileSystem::UnregisterSymbolicLink(std::string_view link) {
  const auto lock = global_critical_region::Acquire();
  const auto found = std::ranges::find_if(symlinks_, [&](const SymbolicLink& candidate) {
    return string::utf8_equal_case(candidate.first, link);
  });
  if (found == symlinks_.end()) return false;
  QEL_LOG_DEBUG(log::fs, "Unregistered symbolic link: {} => {}", found->first, found->second);
  symlinks_.erase(found);
  return true;
}

const VirtualFileSystem::SymbolicLink* VirtualFileSystem::FindLink(std::string_view path) const {
  // The first registered link that is a prefix wins, not the longest. The returned pointer leads
  // into symlinks_, so it is only good while the lock is held and the list unchanged.
  const auto link = std::ranges::find_if(symlinks_, [&](const SymbolicLink& candidate) {
    return string::utf8_starts_with_case(path, candidate.first);
  });
  return link == symlinks_.end() ? nullptr : &*link;
}

bool VirtualFileSystem::FindSymbolicLink(std::string_view path, std::string& target) const {
  const auto lock = global_critical_region::Acquire();
  const SymbolicLink* link = FindLink(path);
  if (!link) return false;
  // The target is copied while the lock is held, so the caller does not depend on the link staying
  // registered.
  target = link->second;
  return true;
}

bool VirtualFileSystem::ResolveSymbolicLink(std::string_view path, std::string& result) const {
  // No lock is taken here, so the caller has to hold it. If no link applies, `result` is the
  // unchanged path and the return value is false.
  result = path;
  for (int count = 0; count < kMaxLinks; ++count) {
    const SymbolicLink* link = FindLink(result);
    if (!link) return count != 0;
    // Only the prefix is replaced: with game: leading to \Device\Cdrom0, game:\a.bin becomes
    // \Device\Cdrom0\a.bin. The next round looks at the new path, as a target may begin with
    // another link.
    result.replace(0, link->first.size(), string::utf8_from_bytes(link->second));
  }
  QEL_LOG_WARN(log::fs, "VFS: the symbolic links of '{}' lead in a circle", path);
  return true;
}

Entry* VirtualFileSystem::ResolvePath(std::string_view path) {
  const auto lock = global_critical_region::Acquire();
  std::string target;
  const bool linked = ResolveSymbolicLink(Canonicalize(path), target);
  for (const auto& device : devices_) {
    const auto rest = PathOnDevice(*device, target);
    if (!rest) continue;
    Entry* entry = device->ResolvePath(*rest);
    if (entry) {
      QEL_LOG_TRACE(log::fs, "VFS resolved '{}'{} on device '{}' -> '{}'", path,
                    linked ? fmt::format(" via symlink '{}'", target) : "", device->mount_path(),
                    entry->absolute_path());
    } else {
      QEL_LOG_DEBUG(log::fs, "VFS: entry not found for '{}'{} on device '{}'", path,
                    linked ? fmt::format(" (via symlink '{}')", target) : "", device->mount_path());
    }
    // The first device that fits has the last word: if it lacks the entry, null is returned and no
    // other device is asked.
    return entry;
  }
  QEL_LOG_WARN(log::fs, "VFS: '{}' -> [no device]", path);
  // Games open this path repeatedly and tolerate its absence.
  if (path != "ShaderDumppl:\\CompareBackEnds") {
    QEL_LOG_ERROR(log::fs, "ResolvePath({}) failed - device not found", path);
  }
  return nullptr;
}

Entry* VirtualFileSystem::CreatePath(std::string_view path, u32 attributes) {
  const auto lock = global_critical_region::Acquire();
  const std::string fixed_path = Canonicalize(path);
  const std::string base_path = string::utf8_find_base_path(fixed_path, '\\');
  // This ends the recursion when no part of the path could be resolved.
  if (base_path.empty()) return nullptr;
  Entry* folder = ResolvePath(base_path);
  // Missing folders are created from the top down. If only game:\a exists, a call for
  // game:\a\b\c.txt first creates b through this recursion and then c.txt in it. They stay even if
  // the last step fails.
  if (!folder) folder = CreatePath(base_path, kAttributeDirectory);
  if (!folder) return nullptr;
  // CreateEntry refuses a name that exists, so null can also mean that the path was already there.
  return folder->CreateEntry(string::utf8_find_name_from_path(fixed_path, '\\'), attributes);
}

bool VirtualFileSystem::DeletePath(std::string_view path) {
  const auto lock = global_critical_region::Acquire();
  Entry* entry = ResolvePath(path);
  return entry && entry->Delete();
}

X_STATUS VirtualFileSystem::OpenFile(Entry* root_entry, std::string_view path,
                                     FileDisposition disposition, u32 desired_access,
                                     bool is_directory, bool is_non_directory, File** out_file,
                                     FileAction* out_action) {
  const auto lock = global_critical_region::Acquire();
  const std::string fixed_path = Canonicalize(path);
  // With a root entry the path is relative to it, and neither links nor devices are consulted.
  const auto find = [&](std::string_view from_root) {
    return root_entry ? root_entry->ResolvePath(from_root) : ResolvePath(from_root);
  };
  Entry* entry = find(fixed_path);
  if (entry && entry->parent() && !entry->update()) {
    // The host's file was deleted or replaced from outside.
    entry->parent()->ForgetChild(entry);
    // The outdated entry has just been taken out of the tree, so this second search can discover
    // what the host has there now.
    entry = find(fixed_path);
  }

  if (entry && is_non_directory && entry->is_directory()) return status::kFileIsADirectory;
  if (entry && disposition == FileDisposition::kCreate) {
    *out_action = FileAction::kExists;
    return status::kObjectNameCollision;
  }
  const bool must_exist =
      disposition == FileDisposition::kOpen || disposition == FileDisposition::kOverwrite;
  Entry* folder = nullptr;
  // Only the last part of the path may be missing. Unlike CreatePath, this does not create the
  // folders above it.
  if (!entry && !must_exist) folder = find(string::utf8_find_base_path(fixed_path, '\\'));
  if (!entry && !folder) {
    *out_action = FileAction::kDoesNotExist;
    return status::kNoSuchFile;
  }

  // The specific rights have to be added before the test for writing, so that a generic write
  // request already carries kAccessWriteData.
  desired_access = AddSpecificRights(desired_access);
  if ((desired_access & kAccessAnyWrite) && (entry ? entry : folder)->is_read_only()) {
    // Games open their data for writing out of habit; the disc only ever let them read.
    QEL_LOG_WARN(log::fs, "Attempted to open read-only file/dir for write: {}", path);
    // The request is reduced to reading instead of being refused, and any other rights it asked
    // for are dropped.
    desired_access = kAccessGenericRead | kAccessReadData;
  }

  const u32 attributes = is_directory ? kAttributeDirectory : kAttributeNormal;
  FileAction action = FileAction::kOpened;
  if (!entry) {
    action = FileAction::kCreated;
    entry = folder->CreateEntry(string::utf8_find_name_from_path(fixed_path, '\\'), attributes);
  } else if (disposition != FileDisposition::kOpen && disposition != FileDisposition::kOpenIf) {
    // kCreate has already returned for an existing entry, so what remains here is kSupersede and
    // the overwriting dispositions.
    action = disposition == FileDisposition::kSupersede ? FileAction::kSuperseded
                                                        : FileAction::kOverwritten;
    // The result may be a different entry, when the old one was deleted and created anew, so the
    // old pointer must not be used after this.
    entry = Replace(entry, attributes);
  }
  // Null comes from a refused creation as well as from a refused replacement.
  if (!entry) return status::kAccessDenied;

  // A failure here does not undo what was done above: a file that was just created or truncated
  // stays that way.
  const X_STATUS result = entry->Open(desired_access, out_file);
  *out_action = status::Failed(result) ? FileAction::kDoesNotExist : action;
  return result;
}

}  // namespace qel::filesystem
