/*
 * Keeps content packages as folders on the host and mounts them for the guest under root names. A
 * package's folder follows from its owner, title, type and file name, and a header file in a
 * parallel folder holds its descriptor. A package may replace an older one, which is recovered,
 * resolved or discarded when the package is created, opened, closed or deleted. The table of open
 * packages is guarded by mutex_, which the public operations on it take before they call the
 * private helpers. Queries use a PackageMoves::Look to see packages that are being moved.
 */
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/entry.h>
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xam/user_profile.h>

#include <algorithm>
#include <ranges>
#include <utility>

#include "system/xam/package_files.h"
#include "system/xam/package_moves.h"
#include "system/xam/replaced_package.h"
#include "system/xam/staged_package.h"

namespace qel::system::xam {
namespace {

namespace fs = std::filesystem;

// Two descriptors folded this way compare equal when their file names differ only in case.
XCONTENT_AGGREGATE_DATA FoldCase(XCONTENT_AGGREGATE_DATA data) {
  data.set_file_name(xam::FoldCase(data.file_name()));
  return data;
}

// A descriptor with no user, or with the calling user, means the xuid passed beside it. Any other
// xuid in it wins.
u64 NamedOwner(u64 xuid, const XCONTENT_AGGREGATE_DATA& data) {
  return data.xuid == 0 || data.xuid == kCallingUser ? xuid : data.xuid.get();
}

// Marketplace content is stored once for all users, whoever asks for it.
u64 StorageOwner(u64 xuid, XContentType type) {
  return type == XContentType::kMarketplaceContent ? kAllUsers : xuid;
}

// The packages in a folder, with those that are being moved.
std::vector<filesystem::FileInfo> ListPackages(const fs::path& folder,
                                               const PackageMoves::Look& look) {
  using filesystem::FileInfo;
  std::vector<FileInfo> packages = filesystem::ListFiles(folder);
  std::erase_if(packages, [](const FileInfo& entry) {
    return entry.type != FileInfo::Type::kDirectory || entry.name == kStagingName;
  });
  for (const PackageMoves::Package& moved : look.packages()) {
    const FileInfo entry = {.type = FileInfo::Type::kDirectory, .name = moved.path.filename()};
    // A package that is being moved may still be in its folder, or be back there already, and must
    // not be listed twice.
    const bool is_found =
        std::ranges::find(packages, entry.name, &FileInfo::name) != packages.end();
    if (moved.path.parent_path() == folder && !is_found) {
      // Inserts at the sorted position, so that the order of the list does not depend on whether a
      // move is under way.
      packages.insert(std::ranges::upper_bound(packages, entry, filesystem::NameLess), entry);
    }
  }
  return packages;
}

// Undoes a failed creation, which would otherwise be listed as a package.
void RemoveEmptyFolder(const fs::path& folder) {
  std::error_code ignored;
  // Removes an empty folder only. If something has been written to it, the call fails and the
  // contents stay.
  fs::remove(folder, ignored);
}

}  // namespace

ContentManager::ContentManager(KernelState* kernel_state, fs::path root)
    : kernel_state_(kernel_state),
      root_(std::move(root)),
      moves_(std::make_unique<PackageMoves>()) {}

u32 ContentManager::ResolveTitleId(u32 title_id) const {
  return title_id == kRunningTitle ? kernel_state_->title_id() : title_id;
}

fs::path ContentManager::ResolveTitleFolder(u64 xuid, u32 title_id) const {
  // User 1 and title 0x12345678 give 0000000000000001/12345678 below the root.
  return root_ / fmt::format("{:016X}", xuid) / fmt::format("{:08X}", ResolveTitleId(title_id));
}

fs::path ContentManager::ResolvePackageRoot(u64 xuid, XContentType type, u32 title_id) const {
  return ResolveTitleFolder(xuid, title_id) / TypeFolderName(type);
}

std::optional<fs::path> ContentManager::ResolvePackagePath(
    u64 xuid, const XCONTENT_AGGREGATE_DATA& data) const {
  const std::string name = data.file_name();
  // The name comes from the guest and becomes one component of a host path, so anything that is
  // not a plain entry name gets no path.
  if (!filesystem::is_entry_name(name)) return std::nullopt;
  const u64 owner = StorageOwner(NamedOwner(xuid, data), data.content_type);
  // The guest's spelling may differ in case from the folder on the host, which may tell the two
  // apart.
  return FindIgnoringCase(ResolvePackageRoot(owner, data.content_type, data.title_id), name);
}

// The xuid must already be the real owner, because there is no descriptor here to take it from.
// Callers that have one go through NamedOwner first.
std::optional<fs::path> ContentManager::ResolvePackageHeaderPath(std::string_view file_name,
                                                                 u64 xuid, u32 title_id,
                                                                 XContentType type) const {
  if (!filesystem::is_entry_name(file_name)) return std::nullopt;
  const fs::path folder =
      ResolveTitleFolder(StorageOwner(xuid, type), title_id) / "Headers" / TypeFolderName(type);
  return FindIgnoringCase(folder, std::string(file_name) + ".header");
}

fs::path ContentManager::ResolveGameUserContentPath() const {
  return root_ / fmt::format("{:08X}", kernel_state_->title_id()) / "profile" /
         to_path(kernel_state_->user_profile()->name());
}

std::vector<XCONTENT_AGGREGATE_DATA> ContentManager::ListContent(u32 device_id, u64 xuid,
                                                                 XContentType type,
                                                                 u32 title_id) const {
  std::vector<XCONTENT_AGGREGATE_DATA> packages;
  const fs::path folder = ResolvePackageRoot(xuid, type, title_id);
  // Made before the folder is read and kept to the end, so that a package on the move is not
  // missed between the listing and the search for its header.
  const PackageMoves::Look look(*moves_);
  for (const filesystem::FileInfo& entry : ListPackages(folder, look)) {
    // Cut to fit a descriptor, the name could be that of another package.
    if (entry.name.native().size() > sizeof(XCONTENT_DATA::file_name_raw)) {
      QEL_LOG_WARN(log::sys, "Content: {} is not listed, because its name has more than {} bytes",
                   path_to_utf8(folder / entry.name), sizeof(XCONTENT_DATA::file_name_raw));
      continue;
    }
    auto header = ResolvePackageHeaderPath(entry.name.string(), xuid, title_id, type)
                      .and_then([&](const fs::path& path) {
                        return ReadOwnHeader(path, folder / entry.name);
                      });
    const auto moved = look.packages();
    const auto found = std::ranges::find(moved, folder / entry.name, &PackageMoves::Package::path);
    // For a package on the move, the header kept with the move replaces the one read from disk,
    // even if it is empty.
    if (found != moved.end()) header = found->header;
    // A folder without a usable header is still a package. It gets a descriptor made from the
    // request, with the folder's name as both display name and file name.
    if (!header) {
      header.emplace();
      header->device_id = device_id;
      header->content_type = type;
      header->set_display_name(path_to_utf16(entry.name));
      header->set_file_name(entry.name.string());
      header->xuid = xuid;
      header->title_id = ResolveTitleId(title_id);
    }
    packages.push_back(*header);
  }
  return packages;
}

// A package that is being moved exists, even while its folder is away. There may then be no folder
// to take the right spelling from, which is why the paths are compared without case.
bool ContentManager::ContentExists(u64 xuid, const XCONTENT_AGGREGATE_DATA& data) const {
  const PackageMoves::Look look(*moves_);
  const auto path = ResolvePackagePath(xuid, data);
  if (!path) return false;
  return IsFolder(*path) ||
         std::ranges::any_of(look.packages(), [&](const PackageMoves::Package& moved) {
           return FoldCase(moved.path.string()) == FoldCase(path->string());
         });
}

X_RESULT ContentManager::ReadContentHeaderFile(std::string_view file_name, u64 xuid, u32 title_id,
                                               XContentType type,
                                               XCONTENT_AGGREGATE_DATA& data) const {
  const auto header =
      ResolvePackageHeaderPath(file_name, xuid, title_id, type).and_then(ReadHeader);
  if (!header) return error::kFileNotFound;
  // The caller's data is written only on success.
  data = *header;
  return error::kSuccess;
}

// Takes a copy, because the placeholders for the running title and the calling user are replaced
// before it is stored. Read back under another title or user, they would mean something else.
X_RESULT ContentManager::WriteContentHeaderFile(u64 xuid, XCONTENT_AGGREGATE_DATA data) {
  data.title_id = ResolveTitleId(data.title_id);
  if (data.xuid == kCallingUser) data.xuid = xuid;
  const std::lock_guard lock(mutex_);
  const auto path = ResolvePackageHeaderPath(data.file_name(), NamedOwner(xuid, data),
                                             data.title_id, data.content_type);
  if (!path || !CreateFolder(path->parent_path())) return error::kAccessDenied;
  // The file is the descriptor's memory as it stands, so a change to the layout of the structure
  // changes the file format.
  const std::string_view bytes(reinterpret_cast<const char*>(&data), sizeof(data));
  if (const std::error_code failure = filesystem::ReplaceFile(*path, bytes)) {
    LogFailure("write", *path, failure);
    return error::kFileNotFound;
  }
  return error::kSuccess;
}

// Null stands for every failure: a name without a path, nothing at that path, or a package that
// could not be mounted.
std::unique_ptr<ContentPackage> ContentManager::ResolvePackage(
    std::string_view root_name, u64 xuid, const XCONTENT_AGGREGATE_DATA& data) const {
  const auto path = ResolvePackagePath(xuid, data);
  if (!path || !Exists(*path)) return nullptr;
  auto package = std::make_unique<ContentPackage>(kernel_state_, root_name, data, *path);
  if (!package->is_mounted()) return nullptr;
  return package;
}

// The caller holds mutex_ and has checked that root_name is free. If it were taken, emplace would
// drop the new package and this would still report success.
X_RESULT ContentManager::AttachPackage(std::string_view root_name, u64 xuid,
                                       const XCONTENT_AGGREGATE_DATA& data, bool is_new) {
  std::unique_ptr<ContentPackage> package = ResolvePackage(root_name, xuid, data);
  if (!package) return error::kAccessDenied;
  package->set_new(is_new);
  // What the game is about to write counts as begun.
  if (is_new) package->device().OnChange();
  open_packages_.emplace(string::string_key_case::create(root_name), std::move(package));
  return error::kSuccess;
}

X_RESULT ContentManager::CreateContent(std::string_view root_name, u64 xuid,
                                       const XCONTENT_AGGREGATE_DATA& data) {
  const std::lock_guard lock(mutex_);
  if (open_packages_.contains(string::string_key_case(root_name))) return error::kAlreadyExists;
  const auto path = ResolvePackagePath(xuid, data);
  if (!path) return error::kAccessDenied;
  if (IsFolder(*path)) return error::kAlreadyExists;
  ForgetReplaced(*path);
  // Recovery can put an older package back at this path. The test for a folder is repeated after
  // it, so that such a package is reported as existing and not written into.
  if (!ReplacedPackage::Recover(*path)) return error::kAccessDenied;
  if (IsFolder(*path)) return error::kAlreadyExists;
  return CreatePackage(*path, root_name, xuid, data);
}

X_RESULT ContentManager::CreatePackage(const fs::path& path, std::string_view root_name, u64 xuid,
                                       const XCONTENT_AGGREGATE_DATA& data) {
  if (!KeepFileInTheWay(path) || !CreateFolder(path)) return error::kAccessDenied;
  const X_RESULT result = AttachPackage(root_name, xuid, data, /*is_new=*/true);
  // The folder was made just above, so a failed mount must take it away again.
  if (error::Failed(result)) RemoveEmptyFolder(path);
  return result;
}

X_RESULT ContentManager::OpenContent(std::string_view root_name, u64 xuid,
                                     const XCONTENT_AGGREGATE_DATA& data) {
  const std::lock_guard lock(mutex_);
  if (open_packages_.contains(string::string_key_case(root_name))) return error::kAlreadyExists;
  const auto path = ResolvePackagePath(xuid, data);
  if (!path || !IsFolder(*path)) return error::kFileNotFound;
  // Recovery comes before the mount, since it may change what is in the folder.
  if (!RecoverPackage(*path)) return error::kAccessDenied;
  // A package that still has a replaced version on record is opened as new, so that AttachPackage
  // reports a change to its device at once.
  return AttachPackage(root_name, xuid, data, /*is_new=*/FindReplaced(*path) != nullptr);
}

// Accepts the end iterator, so callers can pass the result of a search directly. The package is
// closed even if the flush fails, and that failure is what the caller gets.
X_RESULT ContentManager::DetachPackage(PackageTable::iterator package) {
  if (package == open_packages_.end()) return error::kFileNotFound;
  // First, because this deletes files that the game has marked for deletion.
  CloseOpenedFilesFromContent(package->first.view());
  const X_RESULT result = FlushPackage(*package->second);
  // Copied, because erasing the entry destroys the package, and the path is needed after that.
  const fs::path path = package->second->package_path();
  open_packages_.erase(package);
  ReplacedPackage* const replaced = FindReplaced(path);
  // One folder can be open under several root names. The replaced version is settled only when the
  // last of them is gone, as it may change the folder.
  if (replaced && replaced->is_incomplete() && !IsMounted(path)) {
    // Announces the path for as long as Resolve works on it, so that ListContent and ContentExists
    // still find the package.
    const PackageMoves::Move move(*moves_, path);
    if (replaced->Resolve()) ForgetReplaced(path);
  }
  return result;
}

// Reads the table without locking, so the caller must hold mutex_.
bool ContentManager::IsMounted(const fs::path& path) const {
  return std::ranges::any_of(open_packages_ | std::views::values,
                             [&](const auto& package) { return package->package_path() == path; });
}

X_RESULT ContentManager::CloseContent(std::string_view root_name) {
  const std::lock_guard lock(mutex_);
  return DetachPackage(open_packages_.find(string::string_key_case(root_name)));
}

// Compares type, title and file name, but neither device nor user. Title ids are resolved on both
// sides, so a descriptor for the running title matches one that gives its id. With several matches
// the first in the table is returned.
ContentManager::PackageTable::iterator ContentManager::FindOpenPackageByData(
    const XCONTENT_AGGREGATE_DATA& data) {
  return std::ranges::find_if(open_packages_, [&](const auto& entry) {
    const XCONTENT_AGGREGATE_DATA& open = entry.second->GetPackageContentData();
    return open.content_type.get() == data.content_type.get() &&
           ResolveTitleId(open.title_id) == ResolveTitleId(data.title_id) &&
           FoldCase(open.file_name()) == FoldCase(data.file_name());
  });
}

X_RESULT ContentManager::UnmountContent(u64 /*xuid*/, const XCONTENT_AGGREGATE_DATA& data) {
  const std::lock_guard lock(mutex_);
  return DetachPackage(FindOpenPackageByData(data));
}

// Stricter than FindOpenPackageByData: the device must match too, and title ids are compared as
// they are written.
bool ContentManager::IsContentOpen(const XCONTENT_AGGREGATE_DATA& data) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(open_packages_ | std::views::values, [&](const auto& package) {
    return FoldCase(package->GetPackageContentData()) == FoldCase(data);
  });
}

// Returns a copy, which stays valid when the package is closed after the lock is released. An
// empty path means that nothing is open under that name.
fs::path ContentManager::GetOpenPackagePath(std::string_view root_name) const {
  const std::lock_guard lock(mutex_);
  const auto found = open_packages_.find(string::string_key_case(root_name));
  return found == open_packages_.end() ? fs::path() : found->second->package_path();
}

// Deletes the folder and then the header, without asking whether the package is open, which is
// left to the callers. The folder goes first, so that if it cannot be deleted, the package keeps
// its descriptor.
X_RESULT ContentManager::RemovePackage(u64 xuid, const XCONTENT_AGGREGATE_DATA& data) {
  const auto folder = ResolvePackagePath(xuid, data);
  const auto header = ResolvePackageHeaderPath(data.file_name(), NamedOwner(xuid, data),
                                               data.title_id, data.content_type);
  if (!folder || !header) return error::kFileNotFound;
  // An old version must not come back after this.
  if (ReplacedPackage* const replaced = FindReplaced(*folder)) {
    if (!replaced->Discard()) return error::kAccessDenied;
    ForgetReplaced(*folder);
  } else if (!ReplacedPackage::Recover(*folder)) {
    return error::kAccessDenied;
  }
  // A file there is no package, and may be the user's only copy.
  const bool is_file = Exists(*folder) && !IsFolder(*folder);
  std::error_code failure;
  // The count of removed entries is 0 when there was no folder, which is not a failure.
  const bool had_folder = !is_file && fs::remove_all(*folder, failure) != 0;
  if (failure) {
    LogFailure("delete", *folder, failure);
    return error::kAccessDenied;
  }
  const bool had_header = fs::remove(*header, failure);
  // Only logged, because the package itself is gone by now.
  if (failure) LogFailure("delete", *header, failure);
  // One of the two is enough: a header left over without its folder can still be deleted
  // successfully.
  return had_folder || had_header ? error::kSuccess : error::kFileNotFound;
}

X_RESULT ContentManager::DeleteContent(u64 xuid, const XCONTENT_AGGREGATE_DATA& data) {
  const std::lock_guard lock(mutex_);
  // Descriptors that differ in the device, or in how they name the title, share one folder.
  const auto folder = ResolvePackagePath(xuid, data);
  // IsContentOpen locks mutex_ again on this thread, so the mutex must remain a recursive one.
  const bool is_open = (folder && IsMounted(*folder)) || IsContentOpen(data);
  return is_open ? error::kAccessDenied : RemovePackage(xuid, data);
}

X_RESULT ContentManager::UnmountAndDeleteContent(u64 xuid, const XCONTENT_AGGREGATE_DATA& data) {
  const std::lock_guard lock(mutex_);
  // The result is ignored, because a package that is not open can be deleted as well.
  DetachPackage(FindOpenPackageByData(data));
  return RemovePackage(xuid, data);
}

// The output vector is left as it was when there is no thumbnail.
X_RESULT ContentManager::GetContentThumbnail(u64 xuid, const XCONTENT_AGGREGATE_DATA& data,
                                             std::vector<u8>* bytes) const {
  const auto folder = ResolvePackagePath(xuid, data);
  const auto file = folder ? filesystem::ReadFileBytes(*folder / kThumbnailName) : std::nullopt;
  if (!file) return error::kFileNotFound;
  bytes->assign(file->begin(), file->end());
  return error::kSuccess;
}

X_RESULT ContentManager::SetContentThumbnail(u64 xuid, const XCONTENT_AGGREGATE_DATA& data,
                                             std::span<const u8> bytes) {
  const std::lock_guard lock(mutex_);
  const auto folder = ResolvePackagePath(xuid, data);
  if (!folder) return error::kFileNotFound;
  // A recovery after the write could replace the folder, and the new thumbnail with it, so it is
  // done first.
  if (!RecoverPackage(*folder)) return error::kAccessDenied;
  // Remembered so that a failed write removes the folder only if this call created it.
  const bool existed = IsFolder(*folder);
  if (!KeepFileInTheWay(*folder) || !CreateFolder(*folder)) return error::kFileNotFound;
  const fs::path path = *folder / kThumbnailName;
  const std::error_code failure =
      filesystem::ReplaceFile(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  if (!failure) return error::kSuccess;
  LogFailure("write", path, failure);
  if (!existed) RemoveEmptyFolder(*folder);
  // A full disk has a code of its own, so that the guest can tell it from a refusal.
  return failure == std::errc::no_space_on_device ? error::kDiskFull : error::kAccessDenied;
}

}  // namespace qel::system::xam
