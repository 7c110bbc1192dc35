/*
 * Answers queries about the running title from its executable module and connects it to
 * achievements and notifications. Achievement data comes from a section of the module, is turned
 * into a list by ReadTitleAchievements and goes to achievements_, to which the remaining
 * achievement calls forward. The lists of listeners and termination routines are changed under the
 * global critical region, while a broadcast delivers from a copy, outside the lock.
 */
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/flags.h>
#include <qel/system/kernel_state.h>
#include <qel/system/notifications.h>
#include <qel/system/user_module.h>
#include <qel/system/util/xdbf.h>
#include <qel/system/xmemory.h>
#include <qel/system/xnotifylistener.h>
#include <qel/thread/mutex.h>

#include <algorithm>

#include "system/kernel_state/title_achievements.h"

// The part of the kernel state that concerns the running title: its resources, achievements and
// notifications.

QEL_DEFINE_FLAG(uint32_t, user_language, 1, "Kernel", "User's language ID");

namespace qel::system {

using thread::global_critical_region;
using util::XdbfGameData;

u32 KernelState::title_id() const {
  return executable_module_ ? executable_module_->title_id() : 0;
}

XdbfGameData KernelState::title_xdbf() const { return module_xdbf(executable_module_); }

XdbfGameData KernelState::module_xdbf(object_ref<UserModule> module) const {
  u32 address = 0;
  u32 size = 0;
  // The section is named after the title ID in eight uppercase hexadecimal digits, so ID 0x1234ABC
  // looks for "01234ABC". Without a module or such a section, the result is default-constructed.
  if (!module || status::Failed(module->GetSection(fmt::format("{:08X}", module->title_id()),
                                                   &address, &size))) {
    return {};
  }
  return {memory_->TranslateVirtual(address), size};
}

std::vector<AchievementInfo> ReadTitleAchievements(const XdbfGameData& data) {
  std::vector<AchievementInfo> achievements;
  if (!data.is_valid()) return achievements;
  // The language is chosen once for the whole table, as the entries hold only string IDs that are
  // looked up in it.
  const XLanguage language =
      data.GetExistingLanguage(static_cast<XLanguage>(FLAGS_user_language_storage_()));
  for (const util::XdbfAchievementTableEntry& entry : data.GetAchievements()) {
    achievements.push_back({
        .id = entry.id,
        .label = data.GetStringTableEntry(language, entry.label_id),
        .description = data.GetStringTableEntry(language, entry.description_id),
        .unachieved_description = data.GetStringTableEntry(language, entry.unachieved_id),
        .image_id = entry.image_id,
        .gamerscore = entry.gamerscore,
        .flags = entry.flags,
    });
  }
  return achievements;
}

void KernelState::LoadAchievementsData() {
  // Replaces the list even if the title has no achievements, so those of an earlier title don't
  // remain.
  achievements_->ReplaceAchievements(ReadTitleAchievements(title_xdbf()));
  if (const auto metadata = emulator_->FindMetadataPath("achievements.toml")) {
    achievements_->LoadMetadataFile(*metadata);
  }
  if (const std::filesystem::path& root = emulator_->user_data_root(); !root.empty()) {
    // The path has to be set before LoadUnlockState, which is given none. Without a user data
    // root, no saved unlocks are loaded.
    achievements_->SetUnlockSavePath(root / "achievements" /
                                     fmt::format("{:08X}.toml", title_id()));
    achievements_->LoadUnlockState();
  }
}

void KernelState::SetLoadedAchievements(std::vector<AchievementInfo> achievements) {
  achievements_->ReplaceAchievements(std::move(achievements));
}

std::vector<AchievementInfo> KernelState::loaded_achievements() const {
  return achievements_->ListAchievements();
}

u64 KernelState::RegisterAchievementUnlockCallback(
    std::function<void(const AchievementInfo&)> callback) {
  // The manager reports whole events, so the wrapper owns the callback and passes on just the
  // achievement's info.
  return achievements_->RegisterUnlockCallback(
      [callback = std::move(callback)](const AchievementEvent& event) { callback(event.info); });
}

void KernelState::UnlockAchievement(u32 id) {
  achievements_->UnlockAchievement(id, AchievementNotification::Show);
}

bool KernelState::IsAchievementUnlocked(u32 id) const { return achievements_->IsUnlocked(id); }

u64 KernelState::GetAchievementUnlockTime(u32 id) const { return achievements_->GetUnlockTime(id); }

void KernelState::RegisterNotifyListener(XNotifyListener* listener) {
  using namespace notification;
  // Makes a new title query who is signed in and what is connected.
  static constexpr struct {
    u32 id;
    u32 data;
  } kStartupNotifications[] = {
      {kSystemUI, 1},
      {kSystemUI, 0},
      {kSignInChanged, 1},
      {kSignInChanged, 1},
      {kInputDevicesChanged, 0},
      {kInputDevicesChanged, 0},
      {kInputDeviceConfigChanged, 0},
      {kInputDeviceConfigChanged, 0},
  };
  // Covers the test of startup_notified_ as well, so that two listeners registering at once can't
  // both get the startup notifications.
  const auto lock = global_critical_region::Acquire();
  notify_listeners_.push_back(retain_object(listener));
  // A listener whose mask lacks the lowest bit leaves the flag alone, so the first later one that
  // has it still gets them.
  if (startup_notified_ || !(listener->mask() & 1)) return;
  startup_notified_ = true;
  // Sent in table order, so kSystemUI arrives with 1 first and ends at 0.
  for (const auto& [id, data] : kStartupNotifications) listener->EnqueueNotification(id, data);
}

void KernelState::UnregisterNotifyListener(XNotifyListener* listener) {
  const auto lock = global_critical_region::Acquire();
  const auto found =
      std::ranges::find(notify_listeners_, listener, &object_ref<XNotifyListener>::get);
  if (found != notify_listeners_.end()) notify_listeners_.erase(found);
}

void KernelState::BroadcastNotification(u32 id, u32 data) {
  auto lock = global_critical_region::Acquire();
  // The copy holds references, so a listener that is unregistered meanwhile stays alive, though it
  // may still get this notification.
  const std::vector<object_ref<XNotifyListener>> listeners = notify_listeners_;
  lock.unlock();
  QEL_LOG_DEBUG(log::sys, "BroadcastNotification(id={:#x}, data={}) to {} listeners", id, data,
                listeners.size());
  for (const auto& listener : listeners) listener->EnqueueNotification(id, data);
}

void KernelState::RegisterTitleTerminateNotification(u32 routine, u32 priority) {
  const auto lock = global_critical_region::Acquire();
  // Kept in the order of registration, with the priority only stored. Duplicates aren't filtered
  // out: a routine registered twice has two entries.
  terminate_notifications_.push_back({routine, priority});
}

void KernelState::RemoveTitleTerminateNotification(u32 routine) {
  const auto lock = global_critical_region::Acquire();
  // Removes just the earliest entry of the routine, and an unknown routine is ignored.
  const auto found =
      std::ranges::find(terminate_notifications_, routine, &TerminateNotification::guest_routine);
  if (found != terminate_notifications_.end()) terminate_notifications_.erase(found);
}

}  // namespace qel::system
