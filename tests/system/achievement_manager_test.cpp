/*
 * Checks how AchievementManager registers and unlocks achievements, whom it tells, and how its
 * unlocks survive in a file. The tests of the file follow one pattern: set the path, load,
 * register, unlock, then let a second manager load the same file and compare. They cover a file
 * that cannot be written, one that is damaged and one that several managers write at once.
 */
#include <qel/system/achievement_manager.h>

#include <catch2/catch_test_macros.hpp>
#include <thread>
#include <vector>

#include "temp_dir.h"

namespace {

using namespace qel::system;
using enum AchievementNotification;
using enum AchievementUnlockResult;

TEST_CASE("registering an achievement again updates it in place") {
  AchievementManager manager;
  // Id 0 is refused, so two entries remain, in the order of registration. The later {2, "new"}
  // replaces the label at index 0 and adds none.
  const AchievementInfo list[] = {{2, "old"}, {0, "refused"}, {1, "other"}};
  manager.RegisterAchievements(list);
  CHECK(manager.RegisterAchievement({2, "new"}));
  CHECK_FALSE(manager.RegisterAchievement({0}));
  REQUIRE(manager.ListAchievements().size() == 2);
  CHECK(manager.ListAchievements()[0].label == "new");
  CHECK(manager.FindAchievement(1).value().label == "other");
  CHECK_FALSE(manager.FindAchievement(3));
}

TEST_CASE("callbacks hear of new unlocks, and notifications only of those to show") {
  AchievementManager manager;
  manager.ReplaceAchievements({{1, "a"}, {2, "b"}, {3, "c"}});
  std::string heard;
  // A null callback gets 0 and uses up no id. Both kinds of callback draw on one counter, hence 1
  // and 2 below.
  CHECK(manager.RegisterUnlockCallback(nullptr) == 0);
  const u64 notification = manager.RegisterNotificationCallback([&](const AchievementEvent& event) {
    heard += (event.unlock_time ? "show:" : "show-locked:") + event.info.label + " ";
  });
  // It calls back into the manager, which a held lock would make a deadlock.
  const u64 unlock = manager.RegisterUnlockCallback([&](const AchievementEvent& event) {
    heard += "unlock:" + manager.FindAchievement(event.info.id)->label + " ";
  });
  CHECK(std::pair(notification, unlock) == std::pair<u64, u64>(1, 2));

  CHECK(manager.UnlockAchievement(1, Show) == Unlocked);
  CHECK(manager.UnlockAchievement(1, Show) == AlreadyUnlocked);
  CHECK(manager.UnlockAchievement(9, Show) == UnknownAchievement);
  CHECK(manager.UnlockAchievement(2, Silent) == Unlocked);
  CHECK(manager.ShowAchievementNotification(3));
  CHECK_FALSE(manager.ShowAchievementNotification(9));
  manager.UnregisterCallback(notification);
  CHECK(manager.UnlockAchievement(3, Show) == Unlocked);
  // Unlock callbacks come before notifications, even though the notification was registered first.
  // Showing the locked 3 does not unlock it, so it can still be unlocked after the notification is
  // gone.
  CHECK(heard == "unlock:a show:a unlock:b show-locked:c unlock:c ");
}

TEST_CASE("an achievement whose file cannot be written is saved at the end") {
  const qel::test::TempDir dir;
  dir.Write("achievements", "takes the place of the folder");
  const auto file = dir.path() / "achievements" / "unlocks.toml";
  {
    AchievementManager manager;
    manager.SetUnlockSavePath(file);
    manager.RegisterAchievement({1});
    CHECK(manager.UnlockAchievement(1, Silent) == Unlocked);
    // Clears the way for the folder before the manager is destroyed, because its destructor is the
    // last chance to save.
    std::filesystem::remove(dir.path() / "achievements");
  }
  AchievementManager next;
  next.SetUnlockSavePath(file);
  next.LoadUnlockState();
  CHECK(next.IsUnlocked(1));
}

TEST_CASE("a file of achievements that was edited by hand is not lost") {
  const qel::test::TempDir dir;
  // Returns whether achievement 1 was read from the text. Whatever the text, an unlock made after
  // loading it must be saved and found again.
  const auto load = [&](std::string_view text) {
    dir.Write("unlocks.toml", text);
    AchievementManager manager;
    manager.SetUnlockSavePath(dir.path() / "unlocks.toml");
    manager.LoadUnlockState();
    manager.RegisterAchievement({2});
    manager.UnlockAchievement(2, Silent);
    AchievementManager next;
    next.SetUnlockSavePath(dir.path() / "unlocks.toml");
    next.LoadUnlockState();
    CHECK(next.IsUnlocked(2));
    return next.IsUnlocked(1);
  };
  // A negative time still counts as unlocked.
  CHECK(load("[unlocked.1]\nfiletime = -5\n"));
  CHECK_FALSE(load("first ["));
  CHECK_FALSE(load("second ["));
  CHECK(qel::test::ReadAll(dir.path() / "unlocks.toml.damaged") == "first [");
  // The second damaged file gets a name of its own, so that it does not overwrite the first one's
  // copy.
  CHECK(qel::test::ReadAll(dir.path() / "unlocks.toml.damaged2") == "second [");
}

TEST_CASE("copies of a game that run at once keep each other's achievements") {
  constexpr u32 kCopies = 4, kOwn = 10, kShared = 1000;
  const qel::test::TempDir dir;
  const auto start = [&](AchievementManager& game) {
    game.SetUnlockSavePath(dir.path() / "unlocks.toml");
    game.LoadUnlockState();
    for (u32 id = 1; id <= kCopies * kOwn; ++id) game.RegisterAchievement({id});
    game.RegisterAchievement({kShared});
  };
  std::vector<AchievementManager> games(kCopies);
  // Every copy loads before any unlocks, so none of them knows of the others' achievements, and a
  // save that wrote just its own would erase theirs.
  for (AchievementManager& game : games) start(game);
  CHECK(games[0].UnlockAchievement(kShared, Silent) == Unlocked);
  {
    // The threads are joined at the end of this block, before the file is read. Copy 2, for
    // example, unlocks 21 to 30.
    std::vector<std::jthread> threads;
    for (u32 copy = 0; copy < kCopies; ++copy) {
      threads.emplace_back([&games, copy] {
        for (u32 i = 1; i <= kOwn; ++i) games[copy].UnlockAchievement(copy * kOwn + i, Silent);
        games[copy].UnlockAchievement(kShared, Silent);
      });
    }
  }
  AchievementManager next;
  start(next);
  for (u32 id = 1; id <= kCopies * kOwn; ++id) {
    CAPTURE(id);
    CHECK(next.IsUnlocked(id));
  }
  // The first unlock's time stays, though the other copies unlocked the same achievement later.
  CHECK(next.GetUnlockTime(kShared) == games[0].GetUnlockTime(kShared));
}

}  // namespace
