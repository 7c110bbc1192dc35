/*
 * Presses keys in an ImGui fixture and checks what the overlays do: which of them take the input
 * from the game, and how they open and close. The fixture records each change of the game's input
 * and counts the lists that its factory makes.
 */
#include "app/overlays.h"

#include <catch2/catch_test_macros.hpp>

#include "ui/imgui_fixture.h"

namespace {

using namespace qel;
using enum ui::VirtualKey;

constexpr ui::VirtualKey kSettings = kF1;
constexpr ui::VirtualKey kAchievements = kF1 + 1;
// F9, as the function keys follow one another: F1 + 8.
constexpr ui::VirtualKey kDebug = kF1 + 8;
constexpr ui::VirtualKey kConsole = kF1 + 9;

struct Fixture : test::ImGuiFixture {
  // A game's own list, which closes itself after one frame.
  struct BriefDialog : ui::ImGuiDialog {
    explicit BriefDialog(ui::ImGuiDrawer* drawer) : ImGuiDialog(drawer) {}
    void OnDraw(ImGuiIO&) override { Close(); }
  };

  std::vector<bool> game_input;
  int lists_created = 0;
  system::AchievementManager achievements;
  // Declared last and so destroyed first, because its callbacks use the members above.
  const ui::Overlays overlays{
      drawer,
      {.config_file = "game.toml",
       .achievements = &achievements,
       .create_achievements_overlay =
           [this] { return ++lists_created, std::make_unique<BriefDialog>(&drawer); },
       .on_game_input_active = [this](bool active) { game_input.push_back(active); }}};
};

TEST_CASE_METHOD(Fixture, "the game gets no input while the console or the settings are open") {
  // The debug overlay changes nothing, and the settings take the input. The console opens before
  // the settings close, so the game must not get it back in between.
  for (const auto key : {kDebug, kSettings, kConsole, kSettings}) Press(key);
  CHECK(game_input == std::vector{false});
  Press(kConsole);
  CHECK(game_input == std::vector{false, true});
}

TEST_CASE_METHOD(Fixture, "a held key toggles its overlay once") {
  window.Key(kDebug, true);
  // A repeat of the same press. If it counted, the overlay would close again and its text would be
  // missing.
  window.Key(kDebug, true, true);
  Settle();
  CHECK(text.contains("build: qelvane-v"));
}

TEST_CASE_METHOD(Fixture, "an overlay that has closed itself opens again") {
  Press(kAchievements);
  Press(kAchievements);
  // Had the first list still counted as open, the second press would only have closed it.
  CHECK(lists_created == 2);
}

}  // namespace
