#pragma once

#include <qel/types.h>

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace qel::system {

struct AchievementInfo {
  u32 id = 0;
  std::string label;
  std::string description;
  std::string unachieved_description;
  std::string icon_path;
  u32 image_id = 0;
  u32 gamerscore = 0;
  u32 flags = 0;
};

struct AchievementEvent {
  AchievementInfo info;
  u64 unlock_time;  // 0 if it is locked
};

enum class AchievementUnlockResult { Unlocked, AlreadyUnlocked, UnknownAchievement };

// Whether an unlock also runs the notification callbacks, which notify the player.
enum class AchievementNotification { Show, Silent };

// The running title's achievements and their unlock times, in units of 100 ns since 1601. Any
// thread may call it; callbacks run on the thread that unlocks, without a lock.
class AchievementManager {
 public:
  using Callback = std::function<void(const AchievementEvent&)>;

  AchievementManager() = default;
  // Tries once more to write unlocks that could not be written, for example to a full disk.
  ~AchievementManager();

  // Adds an achievement, or updates the one with its id in place. Returns false for id 0.
  bool RegisterAchievement(AchievementInfo achievement);
  void RegisterAchievements(std::span<const AchievementInfo> achievements);
  // Registers these in an emptied list. What was unlocked stays so.
  void ReplaceAchievements(std::vector<AchievementInfo> achievements);
  // Adds or updates the achievements described in a file. Returns false when it describes none.
  bool LoadMetadataFile(const std::filesystem::path& path);
  std::vector<AchievementInfo> ListAchievements() const;
  std::optional<AchievementInfo> FindAchievement(u32 id) const;

  AchievementUnlockResult UnlockAchievement(u32 id, AchievementNotification mode);
  // Runs the notification callbacks without unlocking anything. Returns false for an unknown id.
  bool ShowAchievementNotification(u32 id);
  bool IsUnlocked(u32 id) const { return GetUnlockTime(id) != 0; }
  // 0 when it is locked.
  u64 GetUnlockTime(u32 id) const;

  // Sets the file that stores unlocks. No achievement counts as unlocked until LoadUnlockState has
  // read it. Every later unlock is written at once. An empty path keeps unlocks for this run only.
  void SetUnlockSavePath(std::filesystem::path path);
  void LoadUnlockState();
  void SaveUnlockState() const;

  // Both return the callback's handle, or 0 for an empty callback.
  u64 RegisterUnlockCallback(Callback callback);
  u64 RegisterNotificationCallback(Callback callback);
  // A dispatch that is already running may still call it once.
  void UnregisterCallback(u64 handle);

 private:
  using CallbackMap = std::map<u64, Callback>;

  // These need the lock.
  const AchievementInfo* Find(u32 id) const;
  bool Register(AchievementInfo achievement);

  u64 AddCallback(CallbackMap& callbacks, Callback callback);
  void DispatchCallbacks(const CallbackMap& callbacks, const AchievementEvent& event) const;

  // Held while the file is written, and taken before the other one.
  mutable std::mutex save_mutex_;
  mutable bool is_saved_ = true;  // guarded by save_mutex_

  mutable std::mutex mutex_;  // guards all that follows
  std::vector<AchievementInfo> achievements_;
  std::map<u32, u64> unlock_times_;
  std::filesystem::path unlock_save_path_;
  CallbackMap unlock_callbacks_;
  CallbackMap notification_callbacks_;
  u64 next_callback_handle_ = 1;
};

// For a game's own code: these use the running kernel's manager, and return false without one.
bool RegisterAchievement(AchievementInfo achievement);
// Returns true only if this call unlocked it.
bool UnlockAchievement(u32 id, bool show_notification);
bool IsAchievementUnlocked(u32 id);

}  // namespace qel::system
