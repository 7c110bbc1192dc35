/*
 * Reads achievement descriptions from a TOML file and keeps the times of unlocks in another, which
 * several running copies of the game may share. A save copies the state under `mutex_`, then
 * merges it with what the file holds and writes the result, under a lock against the other copies.
 * A load merges the file into memory, and rewrites it if it is in the older form without times.
 * SetUnlockSavePath has to come before LoadUnlockState, since it clears the times in memory.
 */
#include <qel/chrono/clock.h>
#include <qel/filesystem/file_lock.h>
#include <qel/filesystem/replace_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/system/achievement_manager.h>
#include <qel/thread/thread.h>

#include <charconv>
#include <chrono>
#include <expected>
#include <system_error>

#include "core/toml_file.h"

// The part of the achievement manager that reads achievement descriptions and persists the unlocked
// achievements.

namespace qel::system {

namespace fs = std::filesystem;

namespace {

struct StoredUnlocks {
  std::map<u32, u64> times;
  bool has_times = true;  // once only the ids were written
};

// Accepts two forms: tables such as [unlocked.7] with a `filetime`, and the older array such as
// unlocked = [3, 7], whose ids all get the present time. A file without `unlocked` gives an empty
// result and no error.
std::expected<StoredUnlocks, std::string> ReadUnlocks(const fs::path& path) {
  const auto file = ReadTomlFile(path);
  if (!file) return std::unexpected(file.error());
  StoredUnlocks stored;
  const u64 now = chrono::Clock::QueryHostSystemTime();
  const auto unlocked = (*file)["unlocked"];
  if (const toml::table* entries = unlocked.as_table()) {
    for (const auto& [key, value] : *entries) {
      u32 id;
      const std::string_view text = key.str();
      // Catches text such as "x" and numbers too large for 32 bits, such as 4294967296. The other
      // entries are still read.
      if (std::from_chars(text.begin(), text.end(), id).ec != std::errc()) {
        QEL_LOG_WARN(log::sys, "Unlock save {}: '{}' is no achievement's number",
                     path_to_utf8(path), text);
        continue;
      }
      const toml::table* entry = value.as_table();
      // An entry without a usable time ends up as 0 here and gets the present time below, so the
      // unlock itself is not lost.
      const i64 time = entry ? (*entry)["filetime"].value_or(i64{0}) : 0;
      // A negative time would be written as a number that TOML does not have.
      stored.times.try_emplace(id, time > 0 ? static_cast<u64>(time) : now);
    }
  } else if (const toml::array* ids = unlocked.as_array()) {
    stored.has_times = false;
    for (const toml::node& node : *ids) {
      const u32 id = static_cast<u32>(node.value<i64>().value_or(0));
      // 0 stands for a node that is no number, so it cannot be an id. Of [3, "x", 3], a single
      // unlock with id 3 remains.
      if (id != 0) stored.times.try_emplace(id, now);
    }
  }
  return stored;
}

// Keeps other running copies of the game from changing the file. Null if one of them is stuck, or
// if the folder has no room for a lock; the file is then written without.
std::unique_ptr<filesystem::FileLock> LockUnlocks(const fs::path& path) {
  using namespace std::chrono;
  const auto deadline = steady_clock::now() + seconds(5);
  while (true) {
    std::error_code error;
    // The lock is a file of its own beside the save, because the save itself is replaced while the
    // lock is held.
    auto lock = filesystem::FileLock::TryAcquire(fs::path(path) += ".lock", &error);
    const auto now = steady_clock::now();
    // Trying again helps only while another copy holds the lock; other errors return null at once.
    // After five seconds the wait is given up.
    if (lock || error != std::errc::operation_would_block || now > deadline) return lock;
    thread::SleepUntil(now + milliseconds(1));
  }
}

}  // namespace

AchievementManager::~AchievementManager() {
  // A save that failed leaves `is_saved_` false and gets one more try here.
  if (!is_saved_) SaveUnlockState();
}

bool AchievementManager::LoadMetadataFile(const fs::path& path) {
  const auto file = ReadTomlFile(path);
  if (!file) {
    QEL_LOG_WARN(log::sys, "Failed to parse {}: {}", path_to_utf8(path), file.error());
    return false;
  }
  const toml::array* entries = (*file)["achievements"].as_array();
  if (!entries) {
    QEL_LOG_WARN(log::sys, "Achievement metadata has no [[achievements]] entries: {}",
                 path_to_utf8(path));
    return false;
  }
  u32 count = 0;
  // Taken after the file has been read, so that other threads do not wait for the disk.
  const std::lock_guard lock(mutex_);
  for (const toml::node& node : *entries) {
    const toml::table* entry = node.as_table();
    if (!entry) continue;
    // A key that is absent or of another type gives an empty text or 0, and the entry is
    // registered all the same.
    const auto text = [&](const char* key) { return (*entry)[key].value_or(std::string()); };
    const auto number = [&](const char* key) {
      return static_cast<u32>((*entry)[key].value_or(i64{0}));
    };
    count += Register({
        .id = number("id"),
        .label = text("label"),
        .description = text("description"),
        .unachieved_description = text("unachieved_description"),
        .icon_path = text("icon_path"),
        .image_id = number("image_id"),
        .gamerscore = number("gamerscore"),
        .flags = number("flags"),
    });
  }
  QEL_LOG_DEBUG(log::sys, "Loaded achievements.toml: {} entries from {}", count,
                path_to_utf8(path));
  return true;
}

void AchievementManager::SetUnlockSavePath(fs::path path) {
  const std::lock_guard lock(mutex_);
  unlock_save_path_ = std::move(path);
  // The times belong to the former file; if they stayed, the next save would merge them into the
  // new one.
  unlock_times_.clear();
}

void AchievementManager::SaveUnlockState() const {
  // Lets one save run at a time in this process. `mutex_` is held just for the copies below, so
  // that an unlock in another thread need not wait for the file.
  const std::lock_guard save_lock(save_mutex_);
  std::unique_lock lock(mutex_);
  const fs::path path = unlock_save_path_;
  std::map<u32, u64> own_times = unlock_times_;
  lock.unlock();
  if (path.empty()) return;

  // Set before the first step that can fail, so that each early return below leaves the save
  // marked as outstanding.
  is_saved_ = false;
  std::error_code error;
  fs::create_directories(path.parent_path(), error);
  if (error) {
    QEL_LOG_WARN(log::sys, "Achievement save: cannot create {}: {}",
                 path_to_utf8(path.parent_path()), error.message());
    return;
  }
  // Held until the function returns. If it covered the writing alone, two copies could read the
  // same file and the later one would drop the other's unlocks.
  const auto file_lock = LockUnlocks(path);
  // Other copies of the game may have added to the file. The time of the first unlock stays.
  StoredUnlocks stored = ReadUnlocks(path).value_or(StoredUnlocks());
  // merge leaves ids that are already there alone. If the file has 7 at time 100 and memory has 7
  // at 200 and 9 at 300, then 7 at 100 and 9 at 300 are written.
  stored.times.merge(own_times);
  std::string text = "# Achievement unlock state - managed by Qelvane runtime\n\n";
  for (const auto& [id, time] : stored.times) {
    text += fmt::format("[unlocked.{}]\nfiletime = {}\n\n", id, time);
  }
  error = filesystem::ReplaceFile(path, text);
  is_saved_ = !error;
  if (error) {
    QEL_LOG_WARN(log::sys, "Achievement save: cannot write {}: {}", path_to_utf8(path),
                 error.message());
  }
}

void AchievementManager::LoadUnlockState() {
  std::unique_lock lock(mutex_);
  const fs::path path = unlock_save_path_;
  lock.unlock();
  std::error_code error;
  // Without a file there is nothing to load. If the check itself fails, reading goes ahead, so
  // that the problem is reported below.
  if (path.empty() || (!fs::exists(path, error) && !error)) return;
  auto stored = ReadUnlocks(path);
  if (!stored) {
    QEL_LOG_WARN(log::sys, "Failed to parse unlock save {}: {}", path_to_utf8(path),
                 stored.error());
    // The next unlock writes a new file. The damaged ones are kept, because they may be repairable
    // by hand.
    fs::path kept = fs::path(path) += ".damaged";
    // Finds the first free name, trying ".damaged", ".damaged2", ".damaged3" and so on, so that
    // files kept earlier are not overwritten.
    for (u32 i = 2; fs::exists(kept, error); ++i) {
      kept = fs::path(path) += fmt::format(".damaged{}", i);
    }
    fs::rename(path, kept, error);
    return;
  }
  lock.lock();
  // Here the times in memory win: an achievement unlocked before the load keeps its time, and the
  // file adds the ids that are absent.
  unlock_times_.merge(stored->times);
  const std::size_t count = unlock_times_.size();
  // Must be released before SaveUnlockState below, which locks the mutex itself.
  lock.unlock();
  if (count != 0) {
    QEL_LOG_DEBUG(log::sys, "Loaded {} persisted unlocks from {}", count, path_to_utf8(path));
  }
  if (!stored->has_times) {
    QEL_LOG_DEBUG(log::sys, "Migrating legacy achievement save format: {}", path_to_utf8(path));
    // Writes the ids back as tables with times. Once this has succeeded, the next load finds the
    // new form and does not come here again.
    SaveUnlockState();
  }
}

}  // namespace qel::system
