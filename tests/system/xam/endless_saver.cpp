#include <qel/runtime.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xam/user_profile.h>

#include <cstdio>

// endless_saver FOLDER: rewrites a header, a thumbnail, a setting and an unlock file until it is
// killed. The first three hold one letter throughout, which changes from round to round.

int main(int, char** arguments) {
  using namespace qel::system;
  qel::Runtime runtime(arguments[1], {}, {}, {}, {});
  if (runtime.Setup({.tool_mode = true}) != 0) return 1;
  KernelState& kernel = *runtime.kernel_state();
  AchievementManager& achievements = *kernel.achievements();
  achievements.SetUnlockSavePath(runtime.user_data_root() / "unlocks.toml");
  achievements.LoadUnlockState();
  achievements.RegisterAchievement({.id = 1});
  achievements.UnlockAchievement(1, AchievementNotification::Silent);

  xam::XCONTENT_AGGREGATE_DATA data = {};
  data.set_file_name("slot");
  for (u32 round = 0;; ++round) {
    const u8 letter = static_cast<u8>('a' + round % 26);
    data.set_display_name(std::u16string(127, letter));
    kernel.content_manager()->WriteContentHeaderFile(0, data);
    kernel.content_manager()->SetContentThumbnail(0, data, std::vector<u8>(20'000, letter));
    kernel.user_profile()->AddSetting(std::make_unique<xam::UserProfile::BinarySetting>(
        0x63E83FFF, std::vector<u8>(1000, letter)));
    achievements.SaveUnlockState();
    if (round == 0) {
      std::puts("saving");
      std::fflush(stdout);
    }
  }
}
