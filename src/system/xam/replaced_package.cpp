#include "system/xam/replaced_package.h"

#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <ranges>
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
constexpr std::string_view kKeptLatest = "kept_latest";
constexpr std::string_view kLock = "lock";

// What an incomplete version must leave free on the disk to be kept.
constexpr std::uintmax_t kRoomToSpare = 64 << 20;

fs::path PlaceOf(const fs::path& package) {
  const fs::path type = package.parent_path();
  return type.parent_path() / "Replaced" / type.filename() / package.filename();
}

bool HasRoomToSpare(const fs::path& folder) {
  std::error_code error;
  // An unknown size counts as unlimited.
  return fs::space(folder, error).available >= kRoomToSpare;
}

// With everything in it. True also if there was nothing.
bool Remove(const fs::path& path) {
  std::error_code error;
  fs::remove_all(path, error);
  if (error) LogFailure("delete", path, error);
  return !error;
}

// The sizes of a version's files by their paths, which ignore case, or nothing if the folder cannot
// be listed. The thumbnail is none of them, nor is one that was being written.
std::optional<std::map<std::string, std::uintmax_t>> ListVersion(const fs::path& folder) {
  std::map<std::string, std::uintmax_t> sizes;
  std::error_code error, ignored;
  fs::recursive_directory_iterator entry(folder, error);
  for (; !error && entry != fs::end(entry); entry.increment(error)) {
    const fs::path& path = entry->path();
    const bool is_thumbnail =
        path.parent_path() == folder && path.filename().native().starts_with(kThumbnailName);
    if (entry->is_directory(ignored) || is_thumbnail) continue;
    sizes[FoldCase(path.lexically_relative(folder).string())] = entry->file_size(ignored);
  }
  return error ? std::nullopt : std::optional(std::move(sizes));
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

bool ReplacedPackage::IsEmpty() const {
  if (!Exists(path_)) return true;
  const auto files = ListVersion(path_);
  return files && std::ranges::all_of(*files | std::views::values,
                                      [](std::uintmax_t size) { return size == 0; });
}

bool ReplacedPackage::HasEveryFile() const { return HasEveryFileOf(kPrevious); }

bool ReplacedPackage::HasEveryFileOf(std::string_view state) const {
  const auto old_files = ListVersion(VersionIn(state).folder);
  const auto files = ListVersion(path_);
  return old_files && files && std::ranges::all_of(*old_files, [&](const auto& old_file) {
           const auto file = files->find(old_file.first);
           return file != files->end() && (file->second != 0 || old_file.second == 0);
         });
}

bool ReplacedPackage::Discard() {
  const fs::path previous = place_ / kPrevious;
  std::error_code error;
  // The player may have deleted it.
  if (fs::symlink_status(previous, error).type() == fs::file_type::not_found) return true;
  if (!Rename(previous, place_ / kDiscarded)) return false;
  if (!filesystem::SyncToDisk(place_)) {
    // It may be needed again.
    Rename(place_ / kDiscarded, previous);
    return false;
  }
  Remove(place_ / kDiscarded);
  Remove(place_ / kIncomplete);
  return true;
}

bool ReplacedPackage::Resolve() {
  return RemoveDiscarded() && ResolveSuperseded() && PutBack() && KeepOtherVersion();
}

bool ReplacedPackage::RemoveDiscarded() const {
  const fs::path discarded = place_ / kDiscarded;
  // After a power cut, a version that is half deleted must not come back.
  return !Exists(discarded) || (filesystem::SyncToDisk(place_) && Remove(discarded));
}

// Earlier releases also left this state when the game ended with a whole save open.
bool ReplacedPackage::ResolveSuperseded() const {
  const fs::path superseded = place_ / kSuperseded;
  return !Exists(superseded) ||
         Rename(superseded, place_ / (HasEveryFileOf(kSuperseded) ? kIncomplete : kPrevious));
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
  if (!KeepFileInTheWay(path_)) return false;
  if (!Exists(path_)) return true;
  const bool is_empty = IsEmpty();
  if (is_empty || !HasRoomToSpare(place_)) {
    if (!is_empty) {
      QEL_LOG_WARN(log::sys,
                   "Content: the game did not finish saving {}, so the old version comes back. The "
                   "new one is deleted, because the disk is nearly full",
                   path_to_utf8(path_));
    }
    return Remove(FindHeader(path_)) && Remove(path_);
  }
  return CreateFolder(place_ / kIncomplete) && MoveTo(kIncomplete);
}

bool ReplacedPackage::KeepOtherVersion() const {
  const fs::path incomplete = place_ / kIncomplete;
  // Removes nothing but an empty folder.
  std::error_code error;
  if (fs::remove(incomplete, error) || !Exists(incomplete)) return true;
  const std::string_view name = Exists(place_ / kKept) ? kKeptLatest : kKept;
  if (!Remove(place_ / name) || !Rename(incomplete, place_ / name)) return false;
  QEL_LOG_WARN(
      log::sys,
      "Content: the game did not finish saving {}, so there are two versions of it. The one "
      "that is not in use is now {}",
      path_to_utf8(path_), path_to_utf8(VersionIn(name).folder));
  return true;
}

}  // namespace qel::system::xam
