#pragma once

#include <qel/string/string_key.h>
#include <qel/system/xam/content_data.h>
#include <qel/system/xam/content_package.h>
#include <qel/types.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <vector>

namespace qel::system::xam {

class PackageMoves;
class ReplacedPackage;

// Saved games and downloadable content. Each package is a host folder below the content root:
//
//   XUID/TITLE/TYPE/NAME/                  its files, and "__thumbnail.png"
//   XUID/TITLE/TYPE/NAME.kept1             a file that was in the folder's way
//   XUID/TITLE/Headers/TYPE/NAME.header    its descriptor
//   XUID/TITLE/Replaced/TYPE/NAME/         other versions of it, such as the old one while the game
//                                          writes a new one
//   XUID/TITLE/TYPE/Being installed.../    what is being installed
//
// Package names and root names ignore ASCII case. A name that is not a single path component names
// no package. `xuid` is the calling user, who owns a package unless its descriptor names an owner.
// Results are error numbers. Any thread may call it, but not with the global critical region held.
class ContentManager {
 public:
  ContentManager(KernelState* kernel_state, std::filesystem::path root);
  // Closes what the game left open. No guest thread may be left.
  ~ContentManager();

  const std::filesystem::path& root() const { return root_; }
  // The folder of the user's profile settings for the running title.
  std::filesystem::path ResolveGameUserContentPath() const;

  // The packages of exactly this owner. One without a usable header is described by its folder.
  std::vector<XCONTENT_AGGREGATE_DATA> ListContent(u32 device_id, u64 xuid, XContentType type,
                                                   u32 title_id = kRunningTitle) const;
  bool ContentExists(u64 xuid, const XCONTENT_AGGREGATE_DATA& data) const;

  X_RESULT ReadContentHeaderFile(std::string_view file_name, u64 xuid, u32 title_id,
                                 XContentType type, XCONTENT_AGGREGATE_DATA& data) const;
  // Logs a failure, which leaves the old header intact.
  X_RESULT WriteContentHeaderFile(u64 xuid, XCONTENT_AGGREGATE_DATA data);

  // Both mount the package as "ROOT_NAME:". CreateContent writes no header.
  X_RESULT CreateContent(std::string_view root_name, u64 xuid, const XCONTENT_AGGREGATE_DATA& data);
  X_RESULT OpenContent(std::string_view root_name, u64 xuid, const XCONTENT_AGGREGATE_DATA& data);
  // Replaces a package that exists, and also writes the new one's header. The old one comes back
  // unless the new one is complete: the game has closed or flushed it, it holds data, and no write
  // to it has failed. At the end of the program, a new one that is still open is complete if it has
  // every file of the old one, the game has no unflushed file open in it, and had left it alone for
  // two seconds before its threads were ended.
  X_RESULT ReplaceContent(std::string_view root_name, u64 xuid,
                          const XCONTENT_AGGREGATE_DATA& data);
  // Before the game's threads are ended: gives them up to four seconds to finish the packages that
  // they are writing.
  void AwaitNewContent();
  // Whether that has begun. The game has no time for another package then.
  bool is_game_ending() const { return is_game_ending_; }
  // At the start of a game: deals with packages whose replacement was interrupted.
  void RecoverReplacedContent();

  // Waits until the guest's changes are on the disk.
  X_RESULT FlushContent(std::string_view root_name);
  // Both also flush the package, and close the guest's files in it.
  X_RESULT CloseContent(std::string_view root_name);
  X_RESULT UnmountContent(u64 xuid, const XCONTENT_AGGREGATE_DATA& data);
  void CloseOpenedFilesFromContent(std::string_view root_name);
  // Mounts a package without counting it as open. Null if it is missing or cannot be mounted.
  std::unique_ptr<ContentPackage> ResolvePackage(std::string_view root_name, u64 xuid,
                                                 const XCONTENT_AGGREGATE_DATA& data) const;

  bool IsContentOpen(const XCONTENT_AGGREGATE_DATA& data) const;
  // Empty if nothing is open under that name.
  std::filesystem::path GetOpenPackagePath(std::string_view root_name) const;

  // Refuses an open package.
  X_RESULT DeleteContent(u64 xuid, const XCONTENT_AGGREGATE_DATA& data);
  X_RESULT UnmountAndDeleteContent(u64 xuid, const XCONTENT_AGGREGATE_DATA& data);

  X_RESULT GetContentThumbnail(u64 xuid, const XCONTENT_AGGREGATE_DATA& data,
                               std::vector<u8>* bytes) const;
  // Creates the package if it is missing. A failure leaves the old thumbnail intact.
  X_RESULT SetContentThumbnail(u64 xuid, const XCONTENT_AGGREGATE_DATA& data,
                               std::span<const u8> bytes);

  // Extracts one of the console's package files as downloadable content of the running title. A
  // failure, which is logged, leaves what was installed before.
  X_RESULT InstallContent(const std::filesystem::path& package_file);
  // At the start of a game: finishes or removes what killed installations left of its packages.
  // Deleting goes on after this. Other titles' packages may be on disks that take long to wake up.
  void RecoverInstallations();

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr Clock::time_point kNever = Clock::time_point::max();
  using PackageTable = std::unordered_map<string::string_key_case, std::unique_ptr<ContentPackage>>;

  u32 ResolveTitleId(u32 title_id) const;
  std::filesystem::path ResolveTitleFolder(u64 xuid, u32 title_id) const;
  std::filesystem::path ResolvePackageRoot(u64 xuid, XContentType type, u32 title_id) const;
  // These return nothing for an invalid name. The path need not exist.
  std::optional<std::filesystem::path> ResolvePackagePath(
      u64 xuid, const XCONTENT_AGGREGATE_DATA& data) const;
  std::optional<std::filesystem::path> ResolvePackageHeaderPath(std::string_view file_name,
                                                                u64 xuid, u32 title_id,
                                                                XContentType type) const;

  // The display name of a different package that is installed under the same name, or nothing.
  std::u16string FindOtherPackage(const XCONTENT_AGGREGATE_DATA& data) const;

  // These need the lock.
  X_RESULT AttachPackage(std::string_view root_name, u64 xuid, const XCONTENT_AGGREGATE_DATA& data,
                         bool is_new);
  // Mounts a new package at a path where nothing is.
  X_RESULT CreatePackage(const std::filesystem::path& path, std::string_view root_name, u64 xuid,
                         const XCONTENT_AGGREGATE_DATA& data);
  X_RESULT DetachPackage(PackageTable::iterator package);
  // Syncs the package, and deletes the old version if the new one is complete.
  X_RESULT FlushPackage(ContentPackage& package);
  bool SyncPackage(ContentPackage& package);
  bool HasUnflushedFiles(const ContentPackage& package) const;
  bool IsMounted(const std::filesystem::path& path) const;
  // The old version of a package that this process replaces, or null.
  ReplacedPackage* FindReplaced(const std::filesystem::path& path) const;
  // Before the game writes to a package that exists: what it writes to an unfinished version of
  // another process would be lost when the old one comes back. False if that cannot be yet.
  bool RecoverPackage(const std::filesystem::path& path) const;
  // Leaves the decision to whoever deals with the package next.
  void ForgetReplaced(const std::filesystem::path& path);
  PackageTable::iterator FindOpenPackageByData(const XCONTENT_AGGREGATE_DATA& data);
  X_RESULT RemovePackage(u64 xuid, const XCONTENT_AGGREGATE_DATA& data);

  KernelState* const kernel_state_;
  const std::filesystem::path root_;
  const std::unique_ptr<PackageMoves> moves_;
  std::atomic<bool> is_game_ending_ = false;
  // Until when the game's threads could go on with their saves.
  std::atomic<Clock::time_point> game_end_ = kNever;

  // Held for the whole of every change, file I/O included, so that nobody opens a package that is
  // being deleted. Taken before the global critical region.
  mutable std::recursive_mutex mutex_;
  PackageTable open_packages_;  // by root name
  std::vector<std::unique_ptr<ReplacedPackage>> replaced_packages_;

  std::jthread cleaner_;  // deletes what killed installations left
};

}  // namespace qel::system::xam
