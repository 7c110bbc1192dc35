/*
 * Loads achievement icons through a cache, shows unlocks as timed toasts, and lists achievements
 * with their totals. The icon test gives its pictures different widths, so a texture's width tells
 * a file on disk from an embedded asset. The other two tests read the text of the last frame, and
 * the toast test also replaces the clock to move time by hand.
 */
#include <qel/runtime.h>
#include <qel/ui/overlay/achievement_toast.h>
#include <qel/ui/overlay/achievements_overlay.h>

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"
#include "ui/imgui_fixture.h"

namespace {

using namespace qel;
using namespace std::chrono_literals;
using test::ImGuiFixture;

// A one-row PGM file; its width tells the test which file was loaded.
std::string Image(int width) {
  return "P5 " + std::to_string(width) + " 1 255\n" + std::string(width, 'x');
}

TEST_CASE("an icon comes from the first source that has a picture, and is loaded once") {
  const test::TempDir metadata;
  metadata.Write("own.png", Image(1));
  metadata.Write("icons/7.png", Image(2));
  metadata.Write("damaged.png", "no picture");
  metadata.Write("empty.png", "");
  static const std::string embedded = Image(3);
  for (const char* path : {"damaged.png", "empty.png", "icons/8.png"}) {
    RegisterEmbeddedMetadataAsset(path, reinterpret_cast<const u8*>(embedded.data()),
                                  embedded.size());
  }
  Runtime runtime({}, {}, {}, {}, metadata.path());
  test::FakeImmediateDrawer drawer;
  ui::AchievementIconCache cache(&drawer, &runtime);

  // damaged.png has an embedded copy too, yet the search ends at icons/7.png with width 2, since a
  // file with bytes in it hides the copy. The empty file does not hide its copy and gives width 3.
  const struct {
    const char* path;
    u32 image_id;
    u32 width;  // 0: no icon
  } cases[] = {{"own.png", 7, 1},
               {"missing.png", 7, 2},
               {"damaged.png", 7, 2},
               {"damaged.png", 0, 0},
               {"empty.png", 7, 3},
               {"", 8, 3},
               {"", 9, 0},
               {"", 0, 0}};
  for (int pass = 0; pass < 2; ++pass) {
    for (const auto& [path, image_id, width] : cases) {
      const ui::ImmediateTexture* icon = cache.GetIcon({.icon_path = path, .image_id = image_id});
      CAPTURE(path, image_id, pass);
      CHECK((icon ? icon->width : 0) == width);
    }
    // The second pass must still find no icon for id 9, though its file exists by then: a failed
    // search is remembered too.
    metadata.Write("icons/9.png", Image(4));
  }
  CHECK(drawer.textures_created == 5);
}

TEST_CASE_METHOD(ImGuiFixture, "toasts take turns of 4.5 seconds, and cost nothing in between") {
  struct Toast : ui::AchievementToastDialog {
    using AchievementToastDialog::AchievementToastDialog;
    Clock::time_point Now() const override { return Clock::time_point(time); }
    std::chrono::milliseconds time = 0s;
  } toast(&drawer, &immediate_drawer, nullptr);
  Settle();
  CHECK(FrameCount() == 0);

  // The temporary jthread joins at the end of this statement, so the toasts have been queued from
  // another thread before the timeline starts.
  std::jthread([&] {
    for (const char* label : {"One", "Two", "Three"}) toast.Push({{.label = label}});
  });
  // A toast's time starts with its first frame, however late that comes.
  const std::pair<std::chrono::milliseconds, const char*> timeline[] = {
      {10s, "One"}, {14400ms, "One"}, {14500ms, "Two"}, {60s, "Three"}};
  // One begins at 10 s and ends at 14.5 s, when Two begins. Two is long over at 60 s, where Three
  // begins, so 65 s is past the end of Three at 64.5 s.
  for (const auto& [time, label] : timeline) {
    toast.time = time;
    Settle();
    toast.time += 1ms;  // fully transparent windows are skipped
    Settle();
    CHECK(text.contains(std::string(label) + "  (0G)"));
  }
  toast.time = 65s;
  Settle();
  CHECK_FALSE(window.PaintIfRequested());
}

TEST_CASE_METHOD(ImGuiFixture, "the list shows an unlock at once") {
  system::AchievementManager achievements;
  const ui::AchievementsOverlayDialog list(&drawer, &immediate_drawer, nullptr, &achievements);
  Settle();
  CHECK(text.contains("0 / 0 unlocked 0G / 0G"));
  // The label with a percent sign would come out wrong if it were used as a format string.
  achievements.ReplaceAchievements(
      {{1, "100%", "did it", "do it", "", 0, 10}, {2, "Secret", "spoiler", "", "", 0, 5}});
  achievements.UnlockAchievement(1, system::AchievementNotification::Silent);
  Settle();
  CAPTURE(text);
  for (const char* shown :
       {"1 / 2 unlocked 10G / 15G", "[*] 10G 100%", "did it", "[ ] 5G Secret"}) {
    CHECK(text.contains(shown));
  }
  CHECK_FALSE(text.contains("spoiler"));
}

}  // namespace
