#include <qel/chrono/clock.h>
#include <qel/logging.h>
#include <qel/system/achievement_manager.h>

#include <algorithm>

namespace qel::system {

AchievementInfo* AchievementManager::Find(u32 id) {
  const auto found = std::ranges::find(achievements_, id, &AchievementInfo::id);
  return found == achievements_.end() ? nullptr : &*found;
}

bool AchievementManager::Register(AchievementInfo achievement) {
  if (achievement.id == 0) {
    QEL_LOG_WARN(log::sys, "Achievement store: refusing achievement with ID 0");
    return false;
  }
  if (AchievementInfo* known = Find(achievement.id)) {
    *known = std::move(achievement);
  } else {
    achievements_.push_back(std::move(achievement));
  }
  return true;
}

void AchievementManager::ReplaceAchievements(std::vector<AchievementInfo> achievements) {
  const std::lock_guard lock(mutex_);
  achievements_.clear();
  for (AchievementInfo& achievement : achievements) Register(std::move(achievement));
  QEL_LOG_DEBUG(log::sys, "Achievement store: loaded {} entries", achievements_.size());
}

std::vector<AchievementInfo> AchievementManager::ListAchievements() const {
  const std::lock_guard lock(mutex_);
  return achievements_;
}

AchievementUnlockResult AchievementManager::UnlockAchievement(u32 id) {
  std::unique_lock lock(mutex_);
  const AchievementInfo* achievement = Find(id);
  if (!achievement) {
    QEL_LOG_WARN(log::sys, "Achievement store: ignoring unknown achievement {:08X}", id);
    return AchievementUnlockResult::UnknownAchievement;
  }
  const u64 now = chrono::Clock::QueryHostSystemTime();
  if (!unlock_times_.try_emplace(id, now).second) return AchievementUnlockResult::AlreadyUnlocked;
  const AchievementEvent event = {*achievement, now};
  const std::vector<Callback> callbacks = unlock_callbacks_;
  lock.unlock();
  QEL_LOG_INFO(log::sys, "Achievement unlocked: {:08X}", id);
  SaveUnlockState();
  for (const Callback& callback : callbacks) callback(event);
  return AchievementUnlockResult::Unlocked;
}

u64 AchievementManager::GetUnlockTime(u32 id) const {
  const std::lock_guard lock(mutex_);
  const auto found = unlock_times_.find(id);
  return found == unlock_times_.end() ? 0 : found->second;
}

u64 AchievementManager::RegisterUnlockCallback(Callback callback) {
  if (!callback) return 0;
  const std::lock_guard lock(mutex_);
  unlock_callbacks_.push_back(std::move(callback));
  return unlock_callbacks_.size();
}

}  // namespace qel::system
