#include "system/xam/staged_package.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <qel/system/xam/content_data.h>

#include <system_error>

#include "system/xam/package_files.h"
#include "system/xam/replaced_package.h"

namespace qel::system::xam {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kDeletedName = "Being deleted, by the next start at the latest";
constexpr std::size_t kLongestPackageName = sizeof(XCONTENT_DATA::file_name_raw);
static_assert(kStagingName.size() > kLongestPackageName);
static_assert(kDeletedName.size() > kLongestPackageName);
static_assert(kLockExtension.size() > kLongestPackageName);

constexpr std::string_view kNew = "new";
constexpr std::string_view kReady = "ready";
constexpr std::string_view kPrevious = "previous";
constexpr std::string_view kFiles = "files";
constexpr std::string_view kHeader = "header";

bool WriteFile(const fs::path& path, std::string_view bytes) {
  if (!CreateFolder(path.parent_path())) return false;
  const std::error_code error = filesystem::ReplaceFile(path, bytes);
  if (error) LogFailure("write", path, error);
  return !error;
}

// With everything in it.
bool SyncTree(const fs::path& folder) {
  std::error_code error;
  for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    if (!filesystem::SyncToDisk(entry->path())) return false;
  }
  if (error) LogFailure("read", folder, error);
  return !error && filesystem::SyncToDisk(folder);
}

bool IsDiscarded(const fs::path& folder) {
  return folder.filename().native().starts_with(kDeletedName);
}

// Marks a folder as one to delete, in one step: half a package must never count as one.
void Discard(const fs::path& folder) {
  std::error_code error;
  int number = 0;
  do {
    fs::rename(folder, folder.parent_path() / fmt::format("{} {}", kDeletedName, ++number), error);
  } while (error == std::errc::directory_not_empty || error == std::errc::file_exists);
  if (error && error != std::errc::no_such_file_or_directory) LogFailure("delete", folder, error);
}

}  // namespace

StagedPackage::StagedPackage(const fs::path& package)
    : package_(package),
      place_(package.parent_path() / kStagingName / package.filename()),
      lock_(filesystem::FileLock::TryAcquire(fs::path(place_) += kLockExtension, &lock_error_)) {
  if (!is_in_use()) Recover();
}

StagedPackage::~StagedPackage() {
  if (!is_in_use()) Clear();
}

fs::path StagedPackage::files() const { return place_ / kNew / kFiles; }

void StagedPackage::Recover() const {
  if (Exists(place_ / kReady)) TakePlace();
  if (IsPackageMissing()) Rename(place_ / kPrevious, package_);
  Clear();
}

bool StagedPackage::IsPackageMissing() const {
  return IsThere(place_ / kPrevious) && !IsThere(package_);
}

void StagedPackage::Clear() const {
  // If neither version can be put into its place, the next start tries it again.
  if (!IsPackageMissing()) Discard(place_);
}

bool StagedPackage::Install(std::string_view header) const {
  // Earlier releases ignore the lock, and may have taken the files for those of a killed process.
  return WriteFile(place_ / kNew / kHeader, header) && Exists(files()) && SyncTree(place_ / kNew) &&
         Rename(place_ / kNew, place_ / kReady) && filesystem::SyncToDisk(place_) && TakePlace();
}

bool StagedPackage::TakePlace() const {
  const fs::path files = place_ / kReady / kFiles;
  const fs::path previous = place_ / kPrevious;
  if (Exists(files)) {
    if (!KeepFileInTheWay(package_)) return false;
    if (IsFolder(package_) && !Rename(package_, previous)) return false;
    if (!Rename(files, package_)) return PutBack();
  }
  // The header can be on another disk. It comes last, because a full disk would not take the old
  // one back.
  const bool is_installed = filesystem::SyncToDisk(package_.parent_path()) && WriteHeader();
  return is_installed || PutBack();
}

bool StagedPackage::WriteHeader() const {
  const auto header = filesystem::ReadFileBytes(place_ / kReady / kHeader);
  const fs::path path = FindHeader(package_);
  if (!header) return false;
  if (filesystem::ReadFileBytes(path) == header) return true;
  if (!WriteFile(path, *header)) return false;
  // The installation has succeeded whether or not this does.
  (void)filesystem::SyncToDisk(path.parent_path());
  return true;
}

// Always gives false.
bool StagedPackage::PutBack() const {
  const fs::path files = place_ / kReady / kFiles;
  const fs::path previous = place_ / kPrevious;
  if (!Exists(files)) Rename(package_, files);
  if (IsThere(previous)) Rename(previous, package_);
  return false;
}

std::vector<fs::path> StagedPackage::RecoverAll(const fs::path& title) {
  std::vector<fs::path> folders;
  const fs::path type = title / TypeFolderName(XContentType::kMarketplaceContent);
  // Earlier releases unpacked packages here, and never continue with them.
  const fs::path old_staging = title / "Installing";
  for (const fs::path& staging : {type / kStagingName, old_staging}) {
    for (const fs::path& place : ListFolders(staging)) {
      if (IsDiscarded(place)) continue;
      const fs::path package = type / place.filename();
      // Held by another copy of the game that is still installing.
      const auto lock = ReplacedPackage::Lock(package);
      if (!lock) continue;
      if (staging == old_staging) {
        Discard(place);
      } else {
        const StagedPackage recovered(package);
      }
    }
    // A process may have been killed when it had only its lock there. Releasing a lock deletes it.
    for (const filesystem::FileInfo& entry : filesystem::ListFiles(staging)) {
      std::error_code ignored;
      if (entry.name.extension() == kLockExtension) {
        (void)filesystem::FileLock::TryAcquire(staging / entry.name, &ignored);
      }
    }
    if (Exists(staging)) folders.push_back(staging);
  }
  return folders;
}

void StagedPackage::DeleteDiscarded(const fs::path& staging, const std::stop_token& stop) {
  std::error_code ignored;
  for (const fs::path& folder : ListFolders(staging)) {
    if (!IsDiscarded(folder)) continue;
    std::error_code error;
    // File by file, so that the end of the game need not wait for all.
    for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
      if (stop.stop_requested()) return;
      if (!entry->is_directory(ignored)) fs::remove(entry->path(), ignored);
    }
    fs::remove_all(folder, error);
    // Another copy of the game may be deleting it, too.
    if (error && error != std::errc::no_such_file_or_directory) LogFailure("delete", folder, error);
  }
  fs::remove(staging, ignored);
}

}  // namespace qel::system::xam
