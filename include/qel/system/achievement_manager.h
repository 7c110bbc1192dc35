#pragma once

#include <qel/types.h>

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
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
  u64 unlock_time;
};

enum class AchievementUnlockResult { Unlocked, AlreadyUnlocked, UnknownAchievement };

// The running title's achievements, and which of them are unlocked since when. Times count 100 ns
// since 1601. Any thread may call it; callbacks run on the thread that unlocks, without a lock.
class AchievementManager {
 public:
  using Callback = std::function<void(const AchievementEvent&)>;

  // Of two with the same id, the later one counts; id 0 is refused. What was unlocked stays so.
  void ReplaceAchievements(std::vector<AchievementInfo> achievements);
  // Adds what a file describes, and changes what is known already. False when it describes nothing.
  bool LoadMetadataFile(const std::filesystem::path& path);
  std::vector<AchievementInfo> ListAchievements() const;

  AchievementUnlockResult UnlockAchievement(u32 id);
  bool IsUnlocked(u32 id) const { return GetUnlockTime(id) != 0; }
  // 0 when it is locked.
  u64 GetUnlockTime(u32 id) const;

  // Where unlocks are kept from now on; nothing is unlocked until they are loaded. Every later
  // unlock is written at once. An empty path keeps them for this run only.
  void SetUnlockSavePath(std::filesystem::path path);
  void LoadUnlockState();

  // Gives a number for the callback, or 0 when there is none.
  u64 RegisterUnlockCallback(Callback callback);

 private:
  // These want the lock.
  AchievementInfo* Find(u32 id);
  bool Register(AchievementInfo achievement);

  void SaveUnlockState() const;

  // Held while the file is written, and taken before the other one.
  mutable std::mutex save_mutex_;

  mutable std::mutex mutex_;  // guards all that follows
  std::vector<AchievementInfo> achievements_;
  std::map<u32, u64> unlock_times_;
  std::filesystem::path unlock_save_path_;
  std::vector<Callback> unlock_callbacks_;
};

}  // namespace qel::system
