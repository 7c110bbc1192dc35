/*
 * Installs a package file from the host as marketplace content of the running title, for all
 * users. InstallContent opens the file as a device, fills in the record that names the package,
 * settles its folder and refuses what it can before copying begins. InstallFiles then gathers the
 * new version in a staging folder, adds what only the installed one has, and only after that has
 * it moved into place. Reasons for failure travel up as text in Outcome, and InstallContent logs
 * them. RecoverInstallations deals with what earlier runs left behind.
 */
#include <qel/filesystem/devices/content_package_device.h>
#include <qel/filesystem/file.h>
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/status.h>
#include <qel/string/utf8.h>
#include <qel/system/kernel_state.h>
#include <qel/system/util/xdbf.h>
#include <qel/system/xam/content_device.h>
#include <qel/system/xam/content_manager.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <cerrno>
#include <expected>
#include <fstream>
#include <queue>
#include <utility>

#include "system/xam/package_files.h"
#include "system/xam/replaced_package.h"
#include "system/xam/staged_package.h"

// Installing one of the console's package files.

namespace qel::system::xam {
namespace {

namespace fs = std::filesystem;

using Outcome = std::expected<void, std::string>;

// Files are copied in pieces of at most 4 MiB, so that the memory needed does not grow with the
// file.
constexpr u64 kChunkSize = 4 << 20;

std::unexpected<std::string> Failure(std::string_view what, const fs::path& path,
                                     std::error_code error) {
  return std::unexpected(fmt::format("{} {}: {}", what, path_to_utf8(path), error.message()));
}

Outcome CopyToHost(filesystem::Entry& entry, const fs::path& destination) {
  filesystem::File* opened = nullptr;
  if (status::Failed(entry.Open(filesystem::kAccessReadData, &opened))) {
    return std::unexpected("cannot open " + entry.path());
  }
  const filesystem::FilePtr source(opened);
  // A stream does not say why it failed, so the message below takes errno. Without the reset it
  // could name an older, unrelated error.
  errno = 0;
  std::ofstream output(destination, std::ios::binary);
  // A 10 MiB entry is read in steps of 4, 4 and 2 MiB, and a smaller one gets a buffer of just its
  // size. An empty entry skips the loop and leaves an empty file. A read of zero bytes counts as a
  // failure, since the offset would never advance.
  std::vector<u8> chunk(std::min(entry.size(), kChunkSize));
  for (u64 offset = 0, count = 0; output && offset < entry.size(); offset += count) {
    if (status::Failed(source->ReadSync(chunk, offset, &count)) || count == 0) {
      return std::unexpected("cannot read " + entry.path());
    }
    output.write(reinterpret_cast<const char*>(chunk.data()), static_cast<std::streamsize>(count));
  }
  // Closing writes out what is still buffered, so a full disk may show only here. A failed open or
  // write also ends the loop and is reported below.
  output.close();
  if (!output) return Failure("cannot write", destination, {errno, std::generic_category()});
  return {};
}

// The device has no entry whose name is more than one path component, so all stay in the folder.
Outcome ExtractTree(filesystem::Entry& root, const fs::path& folder) {
  std::queue<std::pair<filesystem::Entry*, fs::path>> pending;
  // The queue hands out a folder before its children, so each destination's parent exists by then.
  // The pop comes after the body, even on continue, because entry and destination refer into the
  // front element.
  for (pending.emplace(&root, folder); !pending.empty(); pending.pop()) {
    const auto& [entry, destination] = pending.front();
    if (!entry->is_directory()) {
      if (Outcome outcome = CopyToHost(*entry, destination); !outcome) return outcome;
      continue;
    }
    std::error_code error;
    // A folder that exists already is no error, which matters for the root: InstallFiles has
    // created it.
    fs::create_directory(destination, error);
    if (error) return Failure("cannot create", destination, error);
    for (filesystem::Entry* child : entry->children()) {
      pending.emplace(child, destination / to_path(child->name()));
    }
  }
  return {};
}

// Also if the two are the same.
bool IsWithin(const fs::path& file, const fs::path& folder) {
  std::error_code ignored;
  // Climbs from the file towards the root. For /a/b/c.pkg and the folder /a/b, the second step
  // matches and "a/b" is left, so the result is true. Without a match the climb ends at "/", which
  // has no relative part. A file that cannot be resolved gives an empty path and so false.
  fs::path path = fs::canonical(file, ignored);
  while (path.has_relative_path() && !fs::equivalent(path, folder, ignored)) {
    path = path.parent_path();
  }
  return path.has_relative_path();
}

// Copies what only the installed version has, such as its thumbnail. The game ignores the case of
// names, so a file of the new version stands for one that is spelled differently.
Outcome KeepOtherFiles(const fs::path& installed, const fs::path& folder,
                       const fs::path& package_file) {
  if (!IsFolder(installed)) return {};
  std::error_code error;
  fs::directory_iterator entry(installed, error);
  for (; !error && entry != fs::end(entry); entry.increment(error)) {
    const fs::path& source = entry->path();
    const fs::path destination = FindIgnoringCase(folder, source.filename().string());
    // Kept apart from the error of the iteration, which would end the loop and be reported as a
    // failure to read the folder.
    std::error_code failure;
    // A link that leads nowhere.
    if (entry->status(failure).type() == fs::file_type::not_found) continue;
    if (!Exists(destination)) {
      fs::copy(source, destination, fs::copy_options::recursive, failure);
      if (failure) return Failure("cannot copy", source, failure);
    } else if (IsFolder(source) && IsFolder(destination)) {
      // Folders are merged level by level. If Data/a.bin and Data/b.bin are installed and the new
      // version has DATA/A.BIN, only b.bin is copied, into DATA.
      const Outcome outcome = KeepOtherFiles(source, destination, package_file);
      if (!outcome) return outcome;
    } else if (IsWithin(package_file, source)) {
      return std::unexpected(
          "one of its own files would replace it. Move it to another folder first");
    }
  }
  if (error) return Failure("cannot read", installed, error);
  return {};
}

// All of the package or nothing.
Outcome InstallFiles(filesystem::Entry& root, const fs::path& package,
                     const XCONTENT_AGGREGATE_DATA& data, const fs::path& package_file) {
  // What was left takes room. On a full disk, there is none even for the lock.
  const fs::path staging = package.parent_path() / kStagingName;
  StagedPackage::DeleteDiscarded(staging, {});
  const StagedPackage staged(package);
  if (staged.is_in_use()) return std::unexpected("another running game is installing it");
  if (staged.lock_error()) return Failure("cannot lock", package, staged.lock_error());
  // An installation of this package may have been killed since the start.
  StagedPackage::DeleteDiscarded(staging, {});
  if (!CreateFolder(staged.files())) return std::unexpected("there is no folder for its files");
  // The new files must come first, because KeepOtherFiles decides by what is already in the
  // staging folder.
  if (Outcome outcome = ExtractTree(root, staged.files()); !outcome) return outcome;
  Outcome outcome = KeepOtherFiles(package, staged.files(), package_file);
  const std::string_view header(reinterpret_cast<const char*>(&data), sizeof(data));
  if (outcome && !staged.Install(header)) {
    return std::unexpected("it cannot be moved to " + path_to_utf8(package));
  }
  return outcome;
}

}  // namespace

X_RESULT ContentManager::InstallContent(const fs::path& package_file) {
  const auto refuse = [&](std::string_view reason, X_RESULT result = error::kAccessDenied) {
    QEL_LOG_ERROR(log::sys, "Content: cannot install {}: {}", path_to_utf8(package_file), reason);
    return result;
  };
  std::error_code ignored;
  if (!fs::exists(package_file, ignored))
    return refuse("there is no such file", error::kFileNotFound);

  filesystem::StfsContainerDevice device("", package_file);
  // Null if the device cannot be initialized or has no root. A folder is told apart first, as it
  // would otherwise be reported as damaged.
  filesystem::Entry* const root = device.Initialize() ? device.ResolvePath("") : nullptr;
  if (!root && IsFolder(package_file)) {
    return refuse("the folder holds no package file. Perhaps the package is installed already");
  }
  if (!root || device.is_damaged()) return refuse("the package is damaged");

  XCONTENT_AGGREGATE_DATA data = {};
  data.device_id = kHardDiskDeviceId;
  data.content_type = XContentType::kMarketplaceContent;
  data.title_id = kernel_state_->title_id();
  data.set_file_name(path_to_utf8(package_file.filename()));
  const std::u16string display_name =
      device.header().metadata.display_name(std::to_underlying(XLanguage::kEnglish));
  data.set_display_name(display_name.empty() ? path_to_utf16(package_file.filename())
                                             : display_name);

  const auto folder = ResolvePackagePath(kAllUsers, data);
  if (!folder) return refuse("its file name cannot be the name of a package");
  if (const std::u16string other = FindOtherPackage(data); !other.empty()) {
    return refuse(
        fmt::format("\"{}\" is installed under the same name, of which only {} bytes count. "
                    "Give this file another name",
                    string::to_utf8(other), sizeof(data.file_name_raw)));
  }

  const fs::path type = folder->parent_path();
  // Has to be asked before InstallFiles, whose staging folder lies inside this one and brings it
  // into being.
  const bool is_first = !Exists(type);
  // Exists follows links, so a broken one looks like a missing folder. Going on would let the
  // cleanup after a failure remove the link itself.
  if (is_first && fs::is_symlink(type, ignored)) {
    return refuse(path_to_utf8(type) + " is a link that leads nowhere. Is its disk mounted?");
  }

  const auto replaced = ReplacedPackage::Lock(*folder);
  if (!replaced) return error::kAccessDenied;
  const Outcome outcome = InstallFiles(*root, *folder, data, device.host_path());
  StagedPackage::DeleteDiscarded(type / kStagingName, {});
  if (outcome) return error::kSuccess;
  // Takes back the folder that this attempt created. One that still holds something is not
  // removed, so the staging folder is cleared first.
  if (is_first) fs::remove(type, ignored);
  return refuse(outcome.error());
}

void ContentManager::RecoverInstallations() {
  const std::vector<fs::path> folders =
      StagedPackage::RecoverAll(ResolveTitleFolder(kAllUsers, kRunningTitle));
  if (folders.empty()) return;
  // Only the deletion runs in the background; the recovery is finished when this method returns.
  // The list is copied because the thread outlives the call.
  cleaner_ = std::jthread([folders](const std::stop_token& stop) {
    thread::set_current_thread_name("Content Cleaner");
    for (const fs::path& folder : folders) StagedPackage::DeleteDiscarded(folder, stop);
  });
}

// Long names are cut, so that those of two packages can become the same.
std::u16string ContentManager::FindOtherPackage(const XCONTENT_AGGREGATE_DATA& data) const {
  XCONTENT_AGGREGATE_DATA installed = {};
  // Only a name that fills the field may have been cut. If the field had 8 bytes, "expansion1" and
  // "expansion2" would both become "expansio". With equal display names it counts as the same
  // package, which may be installed again.
  const bool is_full = data.file_name().size() == sizeof(data.file_name_raw);
  if (!is_full || !ContentExists(kAllUsers, data) ||
      error::Failed(ReadContentHeaderFile(data.file_name(), kAllUsers, data.title_id,
                                          data.content_type, installed)) ||
      installed.display_name() == data.display_name()) {
    return {};
  }
  return installed.display_name();
}

}  // namespace qel::system::xam
