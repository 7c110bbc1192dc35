/*
 * Keeps a list of achievements and the time at which each was unlocked, and tells callbacks about
 * unlocks. One mutex guards the list, the unlock times and both callback maps; Find and Register
 * expect the caller to hold it already. An unlock goes from lookup to recording the time, then
 * saving, then the unlock callbacks and finally, on request, the notification callbacks. The free
 * functions at the end forward to the kernel's manager and return false while there is no kernel.
 */
#include <qel/chrono/clock.h>
#include <qel/logging.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/kernel_state.h>

#include <algorithm>

namespace qel::system {

// The result points into achievements_, so it is valid only while the lock is held and the list is
// unchanged. FindAchievement returns a copy for that reason.
const AchievementInfo* AchievementManager::Find(u32 id) const {
  const auto found = std::ranges::find(achievements_, id, &AchievementInfo::id);
  return found == achievements_.end() ? nullptr : &*found;
}

// Keeps IDs unique: a known ID has its entry overwritten in place, so it keeps its position in the
// list.
bool AchievementManager::Register(AchievementInfo achievement) {
  if (achievement.id == 0) {
    QEL_LOG_WARN(log::sys, "Achievement store: refusing achievement with ID 0");
    return false;
  }
  const auto known = std::ranges::find(achievements_, achievement.id, &AchievementInfo::id);
  if (known != achievements_.end()) {
    *known = std::move(achievement);
  } else {
    achievements_.push_back(std::move(achievement));
  }
  return true;
}

bool AchievementManager::RegisterAchievement(AchievementInfo achievement) {
  const std::lock_guard lock(mutex_);
  return Register(std::move(achievement));
}

void AchievementManager::RegisterAchievements(std::span<const AchievementInfo> achievements) {
  // Takes the lock anew for each entry, so other threads can see a partly registered batch.
  // Refused entries are skipped without stopping the rest.
  for (const AchievementInfo& achievement : achievements) RegisterAchievement(achievement);
}

void AchievementManager::ReplaceAchievements(std::vector<AchievementInfo> achievements) {
  const std::lock_guard lock(mutex_);
  achievements_.clear();
  // Going through Register drops entries with ID 0 and lets the last of several duplicates win.
  // Recorded unlock times are left alone, even for IDs that are no longer in the list.
  for (AchievementInfo& achievement : achievements) Register(std::move(achievement));
  QEL_LOG_DEBUG(log::sys, "Achievement store: loaded {} entries", achievements_.size());
}

std::vector<AchievementInfo> AchievementManager::ListAchievements() const {
  const std::lock_guard lock(mutex_);
  return achievements_;
}

std::optional<AchievementInfo> AchievementManager::FindAchievement(u32 id) const {
  const std::lock_guard lock(mutex_);
  const AchievementInfo* achievement = Find(id);
  return achievement ? std::optional(*achievement) : std::nullopt;
}

AchievementUnlockResult AchievementManager::UnlockAchievement(u32 id,
                                                              AchievementNotification mode) {
  std::unique_lock lock(mutex_);
  const AchievementInfo* achievement = Find(id);
  if (!achievement) {
    QEL_LOG_WARN(log::sys, "Achievement store: ignoring unknown achievement {:08X}", id);
    return AchievementUnlockResult::UnknownAchievement;
  }
  const u64 now = chrono::Clock::QueryHostSystemTime();
  // try_emplace keeps the first time when the ID is already there, so of two threads unlocking the
  // same ID only one goes on to save and dispatch.
  if (!unlock_times_.try_emplace(id, now).second) return AchievementUnlockResult::AlreadyUnlocked;
  const AchievementEvent event = {*achievement, now};
  // The event is built before this, while the entry that Find returned can't move. The lock has to
  // go now because DispatchCallbacks takes it itself and runs the callbacks without it.
  lock.unlock();
  QEL_LOG_INFO(log::sys, "Achievement unlocked: {:08X}", id);
  SaveUnlockState();
  DispatchCallbacks(unlock_callbacks_, event);
  if (mode == AchievementNotification::Show) DispatchCallbacks(notification_callbacks_, event);
  return AchievementUnlockResult::Unlocked;
}

bool AchievementManager::ShowAchievementNotification(u32 id) {
  const std::optional<AchievementInfo> achievement = FindAchievement(id);
  // Doesn't unlock anything. An achievement that is still locked is announced with an unlock time
  // of 0.
  if (achievement) DispatchCallbacks(notification_callbacks_, {*achievement, GetUnlockTime(id)});
  return achievement.has_value();
}

u64 AchievementManager::GetUnlockTime(u32 id) const {
  const std::lock_guard lock(mutex_);
  const auto found = unlock_times_.find(id);
  return found == unlock_times_.end() ? 0 : found->second;
}

u64 AchievementManager::RegisterUnlockCallback(Callback callback) {
  return AddCallback(unlock_callbacks_, std::move(callback));
}

u64 AchievementManager::RegisterNotificationCallback(Callback callback) {
  return AddCallback(notification_callbacks_, std::move(callback));
}

u64 AchievementManager::AddCallback(CallbackMap& callbacks, Callback callback) {
  if (!callback) return 0;
  const std::lock_guard lock(mutex_);
  // Both maps draw handles from one counter, so a handle is in at most one of them and
  // UnregisterCallback can erase it from both.
  callbacks.emplace(next_callback_handle_, std::move(callback));
  return next_callback_handle_++;
}

void AchievementManager::UnregisterCallback(u64 handle) {
  const std::lock_guard lock(mutex_);
  unlock_callbacks_.erase(handle);
  notification_callbacks_.erase(handle);
}

void AchievementManager::DispatchCallbacks(const CallbackMap& callbacks,
                                           const AchievementEvent& event) const {
  // Callbacks may use the manager, so they run on a copy and without the lock.
  std::unique_lock lock(mutex_);
  // A callback unregistered after this copy is made can still be called once more for the current
  // event.
  const CallbackMap copy = callbacks;
  lock.unlock();
  for (const auto& [handle, callback] : copy) callback(event);
}

bool RegisterAchievement(AchievementInfo achievement) {
  KernelState* kernel = kernel_state();
  return kernel && kernel->achievements()->RegisterAchievement(std::move(achievement));
}

// True only for the call that performs the unlock; an achievement that was already unlocked gives
// false, as an unknown one does.
bool UnlockAchievement(u32 id, bool show_notification) {
  using enum AchievementNotification;
  KernelState* kernel = kernel_state();
  return kernel && kernel->achievements()->UnlockAchievement(
                       id, show_notification ? Show : Silent) == AchievementUnlockResult::Unlocked;
}

bool IsAchievementUnlocked(u32 id) {
  KernelState* kernel = kernel_state();
  return kernel && kernel->achievements()->IsUnlocked(id);
}

}  // namespace qel::system
