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
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <ranges>
#include <utility>

#include "system/xam/package_files.h"
#include "system/xam/package_moves.h"
#include "system/xam/replaced_package.h"

// Replacing a package, and getting what the game writes safely onto the disk.

namespace qel::system::xam {
namespace {

namespace fs = std::filesystem;

// A game that has left a package alone for so long is not in the middle of writing it.
constexpr std::chrono::seconds kLongestPause(2);

std::vector<object_ref<XFile>> GetOpenFiles(KernelState& kernel_state,
                                            std::string_view device_path) {
  // The game can close no other file while that has a reference here.
  const auto lock = thread::global_critical_region::Acquire();
  auto files = kernel_state.object_table()->GetObjectsByType<XFile>();
  std::erase_if(files, [&](const object_ref<XFile>& file) {
    return file->entry()->device()->mount_path() != device_path;
  });
  return files;
}

// Such a thread may be in the middle of a save. The one that ends the game may have its lock.
bool IsAnyThreadBlocked(KernelState& kernel_state) {
  return std::ranges::any_of(kernel_state.object_table()->GetObjectsByType<XThread>(),
                             [](const object_ref<XThread>& thread) {
                               return thread->is_running() && thread->is_awaiting_lock();
                             });
}

}  // namespace

// The program ends in order, and no guest thread is left that could close what it has open.
ContentManager::~ContentManager() {
  for (const auto& package : open_packages_ | std::views::values) {
    ReplacedPackage* const replaced = FindReplaced(package->package_path());
    const bool was_cut_off = game_end_.load() - package->device().last_change() < kLongestPause;
    if (replaced && (was_cut_off || !replaced->HasEveryFile() || HasUnflushedFiles(*package))) {
      replaced->set_incomplete();
    }
  }
  while (!open_packages_.empty()) DetachPackage(open_packages_.begin());
  for (const auto& replaced : replaced_packages_) replaced->Resolve();
}

X_RESULT ContentManager::ReplaceContent(std::string_view root_name, u64 xuid,
                                        const XCONTENT_AGGREGATE_DATA& data) {
  const std::lock_guard lock(mutex_);
  const auto path = ResolvePackagePath(xuid, data);
  if (!path || IsMounted(*path) || IsContentOpen(data)) return error::kAccessDenied;
  if (!IsFolder(*path)) return error::kFileNotFound;
  const PackageMoves::Move move(*moves_, *path);
  // A new version that was closed without any data gives way to the old one first.
  ForgetReplaced(*path);
  std::unique_ptr<ReplacedPackage> replaced = ReplacedPackage::Lock(*path);
  if (!replaced || !replaced->MoveAside()) return error::kAccessDenied;
  const X_RESULT result = CreatePackage(*path, root_name, xuid, data);
  if (error::Failed(result)) {
    replaced->Resolve();
  } else {
    WriteContentHeaderFile(xuid, data);
    replaced_packages_.push_back(std::move(replaced));
  }
  return result;
}

void ContentManager::AwaitNewContent() {
  is_game_ending_ = true;
  const Clock::time_point begin = Clock::now();
  Clock::time_point running_since = begin;
  const auto is_writing = [&](const std::unique_ptr<ContentPackage>& package) {
    Clock::time_point last_change = package->device().last_change();
    // The process may have been stopped while it saved, and the clock went on. Only what the game
    // does from then on shows whether a new package is unfinished.
    if (package->is_new()) last_change = std::max(last_change, running_since);
    return Clock::now() - last_change < kLongestPause;
  };
  const auto is_saving = [&] {
    // Whoever has the lock may be closing a package.
    const std::unique_lock lock(mutex_, std::try_to_lock);
    return !lock || std::ranges::any_of(open_packages_ | std::views::values, is_writing);
  };
  // Several threads may end the game. Once one of them begins to, the others need not wait.
  const auto has_ended = [&] { return game_end_.load() != kNever; };
  Clock::time_point now = begin;
  while (!has_ended() && is_saving() && now < running_since + 2 * kLongestPause) {
    thread::Sleep(std::chrono::milliseconds(1));
    const Clock::time_point before = std::exchange(now, Clock::now());
    const bool was_stopped = now - before > kLongestPause / 2;
    // Only once, so that the wait ends however slow the machine is.
    if (was_stopped && running_since == begin) running_since = now;
  }
  if (has_ended()) return;
  game_end_ = IsAnyThreadBlocked(*kernel_state_) ? begin : Clock::now();
}

void ContentManager::RecoverReplacedContent() {
  const std::lock_guard lock(mutex_);
  ReplacedPackage::RecoverAll(root_);
}

bool ContentManager::RecoverPackage(const fs::path& path) const {
  return IsMounted(path) || FindReplaced(path) || ReplacedPackage::Recover(path);
}

void ContentManager::CloseOpenedFilesFromContent(std::string_view root_name) {
  std::string device_path;
  const std::string link = string::utf8_from_bytes(root_name) + ':';
  if (!kernel_state_->file_system()->FindSymbolicLink(link, device_path)) return;
  for (const auto& file : GetOpenFiles(*kernel_state_, device_path)) {
    kernel_state_->object_table()->Revoke(file.get());
  }
}

X_RESULT ContentManager::FlushPackage(ContentPackage& package) {
  ReplacedPackage* const replaced = FindReplaced(package.package_path());
  if (!replaced) return SyncPackage(package) ? error::kSuccess : error::kAccessDenied;
  // The game may have written through another mount of the same package.
  const auto is_mount = [&](const auto& open) { return open->package_path() == replaced->path(); };
  auto mounts = open_packages_ | std::views::values | std::views::filter(is_mount);
  const bool has_failed = std::ranges::any_of(
      mounts, [](const auto& mount) { return mount->device().has_failed_writes(); });
  // The game may open the package again and write then.
  if (!has_failed && !replaced->is_incomplete() && replaced->IsEmpty()) return error::kSuccess;
  for (const auto& mount : mounts) {
    if (!SyncPackage(*mount)) replaced->set_incomplete();
  }
  if (replaced->is_incomplete() || !replaced->Discard()) {
    replaced->set_incomplete();
    return error::kAccessDenied;
  }
  ForgetReplaced(package.package_path());
  return error::kSuccess;
}

bool ContentManager::SyncPackage(ContentPackage& package) {
  if (!package.device().Sync()) return false;
  if (!package.is_new()) return true;
  // What failed to be written is missing from a package that the game creates.
  if (package.device().has_failed_writes()) return false;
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
  return FlushPackage(*package->second);
}

bool ContentManager::HasUnflushedFiles(const ContentPackage& package) const {
  return std::ranges::any_of(GetOpenFiles(*kernel_state_, package.device().mount_path()),
                             [](const auto& file) { return file->file()->has_unflushed_data(); });
}

ReplacedPackage* ContentManager::FindReplaced(const fs::path& path) const {
  const auto found = std::ranges::find(replaced_packages_, path, &ReplacedPackage::path);
  return found == replaced_packages_.end() ? nullptr : found->get();
}

void ContentManager::ForgetReplaced(const fs::path& path) {
  std::erase_if(replaced_packages_, [&](const auto& replaced) { return replaced->path() == path; });
}

}  // namespace qel::system::xam
