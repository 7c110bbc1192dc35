/*
 * A program that saves without end, so that a test can kill it at an arbitrary moment. After
 * setting up a runtime on the given folder, it rewrites its files round by round, and announces
 * the end of the first round on standard output. The save is replaced as a whole through
 * ReplaceSave, with its files written in pieces by WriteFile. A failed open or write aborts, which
 * the waiting test can tell from its own kill.
 */
#include <qel/filesystem/vfs.h>
#include <qel/runtime.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xam/user_profile.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

// endless_saver FOLDER: rewrites a header, a thumbnail, a setting, an unlock file and a save until
// it is killed. All but the unlock file hold one letter throughout, which changes from round to
// round.

namespace {

using namespace qel;
using namespace qel::system;

void WriteFile(KernelState& kernel, std::string_view path, u8 letter) {
  filesystem::File* opened = nullptr;
  filesystem::FileAction action;
  if (kernel.file_system()->OpenFile(nullptr, path, filesystem::FileDisposition::kCreate,
                                     filesystem::kAccessWriteData, false, true, &opened,
                                     &action) != 0) {
    std::abort();
  }
  const filesystem::FilePtr file(opened);
  // Five steps of 10,000 bytes give a file of 50,000, with moments between them at which a kill
  // finds it partly written.
  const std::vector<u8> step(10'000, letter);
  u64 written;
  for (u64 i = 0; i < 5; ++i) {
    if (file->WriteSync(step, i * step.size(), &written) != 0) std::abort();
  }
}

// As a game does: a new package, with files that are written in several steps.
void ReplaceSave(KernelState& kernel, u8 letter) {
  xam::ContentManager& content = *kernel.content_manager();
  xam::XCONTENT_AGGREGATE_DATA data = {};
  data.set_file_name("save");
  // The save may exist from an earlier run too, so this asks the disk and does not rely on the
  // round.
  if (content.ContentExists(0, data)) {
    content.ReplaceContent("save", 0, data);
  } else {
    content.CreateContent("save", 0, data);
    content.WriteContentHeaderFile(0, data);
  }

  WriteFile(kernel, "save:\\data", letter);
  WriteFile(kernel, "save:\\more", letter);
  // Closing comes after both files, so that they count as one new version together.
  content.CloseContent("save");
}

}  // namespace

int main(int, char** arguments) {
  Runtime runtime(arguments[1], {}, {}, {}, {});
  if (runtime.Setup({.tool_mode = true}) != 0) return 1;
  KernelState& kernel = *runtime.kernel_state();
  AchievementManager& achievements = *kernel.achievements();
  achievements.SetUnlockSavePath(runtime.user_data_root() / "unlocks.toml");
  // Loading comes first so that an unlock from a killed run is known before it is made and saved
  // again.
  achievements.LoadUnlockState();
  achievements.RegisterAchievement({.id = 1});
  achievements.UnlockAchievement(1, AchievementNotification::Silent);

  xam::XCONTENT_AGGREGATE_DATA data = {};
  data.set_file_name("slot");
  for (u32 round = 0;; ++round) {
    // Round 0 gives 'a', round 25 gives 'z' and round 26 starts again at 'a'.
    const u8 letter = static_cast<u8>('a' + round % 26);
    data.set_display_name(std::u16string(127, letter));
    kernel.content_manager()->WriteContentHeaderFile(0, data);
    kernel.content_manager()->SetContentThumbnail(0, data, std::vector<u8>(20'000, letter));
    kernel.user_profile()->AddSetting(std::make_unique<xam::UserProfile::BinarySetting>(
        0x63E83FFF, std::vector<u8>(1000, letter)));
    achievements.SaveUnlockState();
    ReplaceSave(kernel, letter);
    if (round == 0) {
      std::puts("saving");
      // Output to a pipe is buffered, so without the flush the waiting test would not see the
      // word.
      std::fflush(stdout);
    }
  }
}
