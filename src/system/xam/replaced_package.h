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
//   previous/      the old version, until the new one is complete
//   incomplete/    the version that was given up: the new one, while the old one comes back
//   discarded/     what is being deleted
//   kept/          for the user: the first new version that remained incomplete, unless the disk is
//                  nearly full. Earlier releases put complete ones there, so it is never replaced.
//   kept_latest/   the latest such version, if there were several
//   superseded/    what earlier releases made of previous/ before the new version was complete
//   lock           held by the process that replaces the package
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
  // Records that a write to the new version has failed, so that the old one will come back.
  void set_incomplete() { is_incomplete_ = true; }
  bool is_incomplete() const { return is_incomplete_; }
  // Whether the new version holds no data so far. Its thumbnail is none.
  bool IsEmpty() const;
  // Whether the new version has every file of the old one, and data wherever that has some.
  bool HasEveryFile() const;
  // The new version is complete and on the disk. False if the old one may still come back.
  bool Discard();
  // The new version remains incomplete: the old one is put back, and this one kept for the user
  // while the disk has room to spare.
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
  bool RemoveDiscarded() const;
  bool HasEveryFileOf(std::string_view state) const;
  bool ResolveSuperseded() const;
  bool PutBack() const;
  bool RemoveNewVersion() const;
  // Keeps for the user the version that is not in use, if there is one.
  bool KeepOtherVersion() const;

  const std::filesystem::path path_;
  const std::filesystem::path place_;
  std::unique_ptr<filesystem::FileLock> lock_;
  bool is_incomplete_ = false;
};

}  // namespace qel::system::xam
