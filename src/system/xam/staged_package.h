#pragma once

#include <qel/filesystem/file_lock.h>

#include <filesystem>
#include <memory>
#include <stop_token>
#include <string_view>
#include <system_error>
#include <vector>

namespace qel::system::xam {

// In the folder of a package type. Too long for a package's name, so a game never asks for it.
inline constexpr std::string_view kStagingName =
    "Being installed. The next start deletes what is left";
// So long that no package is unpacked where another's lock is.
inline constexpr std::string_view kLockExtension = ".lock of the game that installs the package";

// A package that is being installed. It is unpacked on the disk on which it will be, which the
// type's folder may be a link to, so that it appears in one step:
//
//   TYPE/kStagingName/NAME/new/       what is being unpacked: its files and its header
//                          ready/     the same, once it is complete. If the process is killed from
//                                     here on, the next start goes on with the installation
//                          previous/  the installed version, while the new one takes its place
//   TYPE/kStagingName/NAME.lock...    held by the process that installs it
//   TYPE/kStagingName/kDeletedName 1/ what is being deleted
//
// Whoever uses it has locked the package with ReplacedPackage::Lock. That does not keep out other
// titles and folders of saves whose links lead to the same folder, so there is a lock here, too.
class StagedPackage {
 public:
  // Finishes the installation of a process that was killed, or gives it up, even if the lock cannot
  // be created, such as on a full disk.
  explicit StagedPackage(const std::filesystem::path& package);
  // Deletes what remains: the previous version, or a new one that was not installed.
  ~StagedPackage();
  StagedPackage(const StagedPackage&) = delete;

  // Whether another process is installing the package. This object then changes nothing.
  bool is_in_use() const { return lock_error_ == std::errc::operation_would_block; }
  // Why the package is not locked, if it is not.
  std::error_code lock_error() const { return lock_error_; }

  // Where to unpack the files. It need not exist.
  std::filesystem::path files() const;
  // Installs what was unpacked. A failure, which is logged, leaves the installed version.
  bool Install(std::string_view header) const;

  // At the start of a game: deals with what killed processes left of the title's packages. What is
  // only to be deleted can be gigabytes, so that is left to DeleteDiscarded with the folders
  // returned.
  static std::vector<std::filesystem::path> RecoverAll(const std::filesystem::path& title);
  // Goes on at the next start if it is stopped.
  static void DeleteDiscarded(const std::filesystem::path& staging, const std::stop_token& stop);

 private:
  void Recover() const;
  // Whether there is only the previous version, and not in the package's place.
  bool IsPackageMissing() const;
  void Clear() const;
  bool TakePlace() const;
  bool WriteHeader() const;
  bool PutBack() const;

  const std::filesystem::path package_;
  const std::filesystem::path place_;
  std::error_code lock_error_;
  const std::unique_ptr<filesystem::FileLock> lock_;
};

}  // namespace qel::system::xam
