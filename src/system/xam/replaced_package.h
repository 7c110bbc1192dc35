#pragma once

#include <qel/filesystem/file_lock.h>

#include <filesystem>
#include <memory>
#include <string_view>

namespace qel::system::xam {

// The old version of a package that the game overwrites, kept until the new version is complete.
//
// It is moved, with its header, to TITLE/Replaced/TYPE/NAME/. The name of the folder that holds it
// there records what will become of it. Every decision is therefore one rename, and a process that
// is killed leaves something that the next one can finish:
//
//   previous/     the old version, while it can come back: until the new one has a finished file
//   superseded/   the old version, until the new one is complete
//   incomplete/   the new version, while the old one comes back
//   discarded/    what is being deleted
//   kept/         for the user: the latest version that gave way without the other being complete
//   lock          held by the process that replaces the package
class ReplacedPackage {
 public:
  // Locks the package's place and finishes what a killed process left there. Null, with a log line,
  // if that fails or another process is replacing the package.
  static std::unique_ptr<ReplacedPackage> Lock(const std::filesystem::path& package);
  // Does the same only where something was left. False if another process is replacing the package,
  // or if the old version could not be dealt with.
  static bool Recover(const std::filesystem::path& package);
  // The same for all packages below the content root.
  static void RecoverAll(const std::filesystem::path& root);

  // Leaves everything as it is for the next start, and unlocks the place.
  ~ReplacedPackage();

  // The package's folder, which is now the new version's.
  const std::filesystem::path& path() const { return path_; }

  // Makes way for the new version. A failure changes nothing.
  bool MoveAside();
  // Records that the new version has a finished file, which must be on the disk.
  bool Supersede();
  bool is_superseded() const { return is_superseded_; }
  // Records that a write to the new version has failed, so that the old one is still needed.
  void set_incomplete() { is_incomplete_ = true; }
  bool is_incomplete() const { return is_incomplete_; }
  // The new version is complete and on the disk. False if the old one may still come back.
  bool Discard();
  // The new version remains incomplete: the old one is put back, or else kept for the user.
  bool Resolve();

 private:
  struct Version {
    std::filesystem::path folder;
    std::filesystem::path header;  // need not exist
  };

  ReplacedPackage(const std::filesystem::path& package, std::unique_ptr<filesystem::FileLock> lock);

  // In a folder of the place.
  Version VersionIn(std::string_view state) const;
  bool MoveTo(std::string_view state) const;
  bool PutBack() const;
  bool RemoveNewVersion() const;
  // Keeps for the user what is in a folder of the place, if anything.
  bool Keep(std::string_view state, std::string_view problem) const;

  const std::filesystem::path path_;
  const std::filesystem::path place_;
  std::unique_ptr<filesystem::FileLock> lock_;
  bool is_superseded_ = false;
  bool is_incomplete_ = false;
};

}  // namespace qel::system::xam
