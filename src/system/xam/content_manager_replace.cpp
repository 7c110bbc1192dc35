#include <qel/filesystem/device.h>
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/entry.h>
#include <qel/filesystem/file.h>
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/vfs.h>
#include <qel/status.h>
#include <qel/string/utf8.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xfile.h>

#include <algorithm>
#include <ranges>
#include <utility>

#include "system/xam/package_files.h"
#include "system/xam/replaced_package.h"

// Replacing a package, and getting what the game writes safely onto the disk.

namespace qel::system::xam {
namespace {

namespace fs = std::filesystem;

std::vector<object_ref<XFile>> GetOpenFiles(KernelState& kernel_state,
                                            std::string_view device_path) {
  auto files = kernel_state.object_table()->GetObjectsByType<XFile>();
  std::erase_if(files, [&](const object_ref<XFile>& file) {
    return file->entry()->device()->mount_path() != device_path;
  });
  return files;
}

}  // namespace

X_RESULT ContentManager::ReplaceContent(std::string_view root_name, u64 xuid,
                                        const XCONTENT_AGGREGATE_DATA& data) {
  const std::lock_guard lock(mutex_);
  const auto path = ResolvePackagePath(xuid, data);
  if (!path || IsMounted(*path) || IsContentOpen(data)) return error::kAccessDenied;
  std::unique_ptr<ReplacedPackage> replaced = ReplacedPackage::Lock(*path);
  if (!replaced || !replaced->MoveAside()) return error::kAccessDenied;
  const X_RESULT result = CreatePackage(*path, root_name, xuid, data);
  if (error::Failed(result)) {
    replaced->Resolve();
  } else {
    replaced_packages_.push_back(std::move(replaced));
  }
  return result;
}

void ContentManager::RecoverReplacedContent() {
  const std::lock_guard lock(mutex_);
  ReplacedPackage::RecoverAll(root_);
}

void ContentManager::CloseOpenedFilesFromContent(std::string_view root_name) {
  std::string device_path;
  const std::string link = string::utf8_from_bytes(root_name) + ':';
  if (!kernel_state_->file_system()->FindSymbolicLink(link, device_path)) return;
  for (const auto& file : GetOpenFiles(*kernel_state_, device_path)) file->ReleaseHandle();
}

X_RESULT ContentManager::FlushPackage(ContentPackage& package) {
  const X_RESULT result = SyncPackage(package) ? error::kSuccess : error::kAccessDenied;
  ReplacedPackage* const replaced = FindReplaced(package.package_path());
  if (!replaced) return result;
  for (const auto& open : open_packages_ | std::views::values) {
    if (open->package_path() != replaced->path()) continue;
    // The game may have written through another mount of the same package.
    if (!SyncPackage(*open) || open->device().has_failed_writes()) replaced->set_incomplete();
  }
  if (replaced->is_incomplete()) return result;
  if (!replaced->Discard()) return error::kAccessDenied;
  ForgetReplaced(replaced);
  return result;
}

bool ContentManager::SyncPackage(ContentPackage& package) {
  if (!package.device().Sync()) return false;
  if (!package.is_new()) return true;
  const fs::path headers = FindHeader(package.package_path()).parent_path();
  if (!filesystem::SyncToDisk(package.package_path().parent_path()) ||
      (Exists(headers) && !filesystem::SyncToDisk(headers))) {
    package.device().OnWriteFailed();
    return false;
  }
  package.set_new(false);
  return true;
}

X_RESULT ContentManager::FlushContent(std::string_view root_name) {
  const std::lock_guard lock(mutex_);
  const auto package = open_packages_.find(string::string_key_case(root_name));
  if (package == open_packages_.end()) return error::kSuccess;
  const X_RESULT result = FlushPackage(*package->second);
  // Files that are still open count as finished, if the old version is needed any longer.
  const std::string& device_path = package->second->device().mount_path();
  for (const auto& file : GetOpenFiles(*kernel_state_, device_path)) OnFileFinished(*file->file());
  return result;
}

void ContentManager::OnFileFinished(const filesystem::File& file) {
  if (!file.was_written() || file.entry()->delete_on_close()) return;
  const std::lock_guard lock(mutex_);
  for (const auto& package : open_packages_ | std::views::values) {
    if (&package->device() != file.entry()->device()) continue;
    ReplacedPackage* const replaced = FindReplaced(package->package_path());
    if (replaced && !replaced->is_superseded() && SyncPackage(*package)) replaced->Supersede();
  }
}

ReplacedPackage* ContentManager::FindReplaced(const fs::path& path) const {
  const auto found = std::ranges::find(replaced_packages_, path, &ReplacedPackage::path);
  return found == replaced_packages_.end() ? nullptr : found->get();
}

void ContentManager::ForgetReplaced(const ReplacedPackage* replaced) {
  std::erase_if(replaced_packages_, [&](const auto& entry) { return entry.get() == replaced; });
}

}  // namespace qel::system::xam
