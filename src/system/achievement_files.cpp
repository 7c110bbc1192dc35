#include <qel/chrono/clock.h>
#include <qel/filesystem/replace_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/system/achievement_manager.h>

#include <charconv>
#include <system_error>

#include "core/toml_file.h"

// The part of the achievement manager that reads achievement descriptions and persists the unlocked
// achievements.

namespace qel::system {

namespace fs = std::filesystem;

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
  const std::lock_guard lock(mutex_);
  for (const toml::node& node : *entries) {
    const toml::table* entry = node.as_table();
    if (!entry) continue;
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
  unlock_times_.clear();
}

void AchievementManager::SaveUnlockState() const {
  const std::lock_guard save_lock(save_mutex_);
  std::unique_lock lock(mutex_);
  const fs::path path = unlock_save_path_;
  const std::map<u32, u64> unlock_times = unlock_times_;
  lock.unlock();
  if (path.empty()) return;

  std::error_code error;
  fs::create_directories(path.parent_path(), error);
  if (error) {
    QEL_LOG_WARN(log::sys, "Achievement save: cannot create {}: {}",
                 path_to_utf8(path.parent_path()), error.message());
    return;
  }
  std::string text = "# Achievement unlock state - managed by Qelvane runtime\n\n";
  for (const auto& [id, time] : unlock_times) {
    text += fmt::format("[unlocked.{}]\nfiletime = {}\n\n", id, time);
  }
  error = filesystem::ReplaceFile(path, text);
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
  if (path.empty() || (!fs::exists(path, error) && !error)) return;
  const auto file = ReadTomlFile(path);
  if (!file) {
    QEL_LOG_WARN(log::sys, "Failed to parse unlock save {}: {}", path_to_utf8(path), file.error());
    // The next unlock writes a new file. The damaged one is kept, because it may be repairable by
    // hand.
    fs::rename(path, fs::path(path) += ".damaged", error);
    return;
  }

  const u64 now = chrono::Clock::QueryHostSystemTime();
  const auto unlocked = (*file)["unlocked"];
  const toml::array* ids_only = unlocked.as_array();  // how they were written once
  lock.lock();
  if (const toml::table* entries = unlocked.as_table()) {
    for (const auto& [key, value] : *entries) {
      u32 id;
      const std::string_view text = key.str();
      if (std::from_chars(text.begin(), text.end(), id).ec != std::errc()) {
        QEL_LOG_WARN(log::sys, "Unlock save {}: '{}' is no achievement's number",
                     path_to_utf8(path), text);
        continue;
      }
      const toml::table* entry = value.as_table();
      const i64 time = entry ? (*entry)["filetime"].value_or(i64{0}) : 0;
      unlock_times_.try_emplace(id, time ? static_cast<u64>(time) : now);
    }
  } else if (ids_only) {
    for (const toml::node& node : *ids_only) {
      const u32 id = static_cast<u32>(node.value<i64>().value_or(0));
      if (id != 0) unlock_times_.try_emplace(id, now);
    }
  }
  const std::size_t count = unlock_times_.size();
  lock.unlock();
  if (count != 0) {
    QEL_LOG_DEBUG(log::sys, "Loaded {} persisted unlocks from {}", count, path_to_utf8(path));
  }
  if (ids_only) {
    QEL_LOG_DEBUG(log::sys, "Migrating legacy achievement save format: {}", path_to_utf8(path));
    SaveUnlockState();
  }
}

}  // namespace qel::system
