#include "system/xam/replaced_package.h"

#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "system/xam/package_files.h"

namespace qel::system::xam {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kPrevious = "previous";
constexpr std::string_view kSuperseded = "superseded";
constexpr std::string_view kIncomplete = "incomplete";
constexpr std::string_view kDiscarded = "discarded";
constexpr std::string_view kKept = "kept";
constexpr std::string_view kLock = "lock";

fs::path PlaceOf(const fs::path& package) {
  const fs::path type = package.parent_path();
  return type.parent_path() / "Replaced" / type.filename() / package.filename();
}

// True also for a link that leads nowhere: a relative one does, once it was moved aside.
bool IsThere(const fs::path& path) {
  std::error_code error;
  return fs::exists(fs::symlink_status(path, error));
}

bool Rename(const fs::path& from, const fs::path& to) {
  std::error_code error;
  fs::rename(from, to, error);
  if (error) {
    QEL_LOG_ERROR(log::sys, "Content: cannot move {} to {}: {}", path_to_utf8(from),
                  path_to_utf8(to), error.message());
  }
  return !error;
}

// With everything in it. True also if there was nothing.
bool Remove(const fs::path& path) {
  std::error_code error;
  fs::remove_all(path, error);
  if (error) LogFailure("delete", path, error);
  return !error;
}

// True also if that cannot be told.
bool MayHaveData(const fs::path& folder) {
  std::error_code error;
  const std::vector<filesystem::FileInfo> entries = filesystem::ListFiles(folder, &error);
  return error || std::ranges::any_of(entries, [&](const filesystem::FileInfo& entry) {
           return entry.type == filesystem::FileInfo::Type::kDirectory
                      ? MayHaveData(folder / entry.name)
                      : entry.total_size != 0;
         });
}

std::vector<fs::path> ListFolders(const fs::path& folder) {
  std::vector<fs::path> folders;
  for (const filesystem::FileInfo& entry : filesystem::ListFiles(folder)) {
    if (entry.type == filesystem::FileInfo::Type::kDirectory) {
      folders.push_back(folder / entry.name);
    }
  }
  return folders;
}

}  // namespace

ReplacedPackage::ReplacedPackage(const fs::path& package,
                                 std::unique_ptr<filesystem::FileLock> lock)
    : path_(package), place_(PlaceOf(package)), lock_(std::move(lock)) {}

ReplacedPackage::~ReplacedPackage() {
  lock_.reset();
  // Up to "Replaced", as long as they are empty.
  std::error_code error;
  fs::path folder = place_;
  for (int i = 0; i < 3 && fs::remove(folder, error); ++i) folder = folder.parent_path();
}

std::unique_ptr<ReplacedPackage> ReplacedPackage::Lock(const fs::path& package) {
  std::error_code error;
  auto lock = filesystem::FileLock::TryAcquire(PlaceOf(package) / kLock, &error);
  if (!lock) {
    const bool is_held = error == std::errc::operation_would_block;
    QEL_LOG_WARN(log::sys, "Content: cannot lock {}: {}", path_to_utf8(package),
                 is_held ? "another running copy of the game is replacing it" : error.message());
    return nullptr;
  }
  std::unique_ptr<ReplacedPackage> replaced(new ReplacedPackage(package, std::move(lock)));
  return replaced->Resolve() ? std::move(replaced) : nullptr;
}

bool ReplacedPackage::Recover(const fs::path& package) {
  const fs::path place = PlaceOf(package);
  const bool is_clean =
      std::ranges::none_of(std::array{kPrevious, kSuperseded, kIncomplete, kDiscarded, kLock},
                           [&](std::string_view name) { return Exists(place / name); });
  return is_clean || Lock(package);
}

void ReplacedPackage::RecoverAll(const fs::path& root) {
  constexpr std::size_t kXuidDigits = 16;
  for (const fs::path& owner : ListFolders(root)) {
    // The root may be the game's own folder.
    if (owner.filename().native().size() != kXuidDigits) continue;
    for (const fs::path& title : ListFolders(owner)) {
      for (const fs::path& type : ListFolders(title / "Replaced")) {
        for (const fs::path& place : ListFolders(type)) {
          Recover(title / type.filename() / place.filename());
        }
      }
    }
  }
}

ReplacedPackage::Version ReplacedPackage::VersionIn(std::string_view state) const {
  const fs::path folder = place_ / state / path_.filename();
  return {folder, fs::path(folder) += ".header"};
}

bool ReplacedPackage::MoveAside() {
  // The second folder is for putting the old version back, which must also work on a full disk.
  const bool moved =
      CreateFolder(place_ / kPrevious) && CreateFolder(place_ / kIncomplete) && MoveTo(kPrevious);
  if (!moved) Resolve();
  return moved;
}

// The folder comes last: as long as it is in its usual place it is the old version.
bool ReplacedPackage::MoveTo(std::string_view state) const {
  const Version destination = VersionIn(state);
  const fs::path header = FindHeader(path_);
  return (!Exists(header) || Rename(header, destination.header)) &&
         Rename(path_, destination.folder);
}

bool ReplacedPackage::Supersede() {
  if (is_superseded_) return true;
  is_superseded_ = Rename(place_ / kPrevious, place_ / kSuperseded);
  return is_superseded_ && filesystem::SyncToDisk(place_);
}

bool ReplacedPackage::Discard() {
  // After a power cut the old version must not come back.
  if (!Supersede()) return false;
  if (Rename(place_ / kSuperseded, place_ / kDiscarded)) {
    Remove(place_ / kDiscarded);
    Remove(place_ / kIncomplete);
  }
  return true;
}

bool ReplacedPackage::Resolve() {
  return Remove(place_ / kDiscarded) && PutBack() &&
         Keep(kIncomplete, "has its previous version again, because the new one is incomplete") &&
         Keep(kSuperseded, "may be incomplete");
}

bool ReplacedPackage::PutBack() const {
  const Version previous = VersionIn(kPrevious);
  // Without the folder, what is in the usual place is the old version, and only lacks its header.
  if (IsThere(previous.folder) && (!RemoveNewVersion() || !Rename(previous.folder, path_))) {
    return false;
  }
  if (Exists(previous.header) && !Rename(previous.header, FindHeader(path_))) return false;
  std::error_code error;
  fs::remove(place_ / kPrevious, error);
  return !error;
}

bool ReplacedPackage::RemoveNewVersion() const {
  if (!Exists(path_)) return true;
  return MayHaveData(path_) ? MoveTo(kIncomplete) : Remove(FindHeader(path_)) && Remove(path_);
}

bool ReplacedPackage::Keep(std::string_view state, std::string_view problem) const {
  // Removes nothing but an empty folder.
  std::error_code error;
  if (fs::remove(place_ / state, error) || !Exists(place_ / state)) return true;
  if (!Remove(place_ / kKept) || !Rename(place_ / state, place_ / kKept)) return false;
  QEL_LOG_WARN(log::sys, "Content: {} {}. The other version is now {}", path_to_utf8(path_),
               problem, path_to_utf8(VersionIn(kKept).folder));
  return true;
}

}  // namespace qel::system::xam
