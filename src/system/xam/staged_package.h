#pragma once

#include <filesystem>
#include <stop_token>
#include <string_view>
#include <vector>

namespace qel::system::xam {

// In the folder of a package type. Too long for a package's name, so a game never asks for it.
inline constexpr std::string_view kStagingName =
    "Being installed. The next start deletes what is left";

// A package that is being installed. It is unpacked on the disk on which it will be, which the
// type's folder may be a link to, so that it appears in one step:
//
//   TYPE/kStagingName/NAME/new/       what is being unpacked: its files and its header
//                          ready/     the same, once it is complete. If the process is killed from
//                                     here on, the next start goes on with the installation
//                          previous/  the installed version, while the new one takes its place
//   TYPE/kStagingName/kDeletedName 1/ what is being deleted
//
// Whoever uses it has locked the package with ReplacedPackage::Lock.
class StagedPackage {
 public:
  // Finishes the installation of a process that was killed, or gives it up.
  explicit StagedPackage(const std::filesystem::path& package);
  // Deletes what remains: the previous version, or a new one that was not installed.
  ~StagedPackage();
  StagedPackage(const StagedPackage&) = delete;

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
};

}  // namespace qel::system::xam
