/*
 * Checks that stored files stay whole when a write fails or the process dies. The first test saves
 * a thumbnail, a setting, a header and an unlock file, repeats the writes under FullDisk and
 * compares the files with their earlier contents. The second starts a separate saver program again
 * and again on one folder, kills it at varying moments and reads what is left after recovery.
 */
#include <qel/system/achievement_manager.h>
#include <qel/system/xam/user_profile.h>

#include <algorithm>
#include <csignal>
#include <random>
#include <thread>

#include "captured_log.h"
#include "kernel/xam/xam_fixture.h"
#include "system/xam/full_disk.h"
#include "virtual_display.h"

namespace {

using namespace qel;
using namespace qel::test;
namespace fs = std::filesystem;

TEST_CASE_METHOD(XamFixture, "a full disk is reported and leaves the stored files whole") {
  kernel->SetLoadedAchievements({{.id = 1}, {.id = 2}});
  auto data = Package("slot");
  const auto set_thumbnail = [&](std::string_view name, std::string_view bytes) {
    return Call("XamContentSetThumbnail", 0, New(Package(name)), NewText(bytes), bytes.size(), 0);
  };
  const auto write_setting = [&](std::string_view bytes) {
    const auto record = New<system::xam::X_USER_PROFILE_SETTING>(
        {.setting_id = 0x63E83FFF,
         .data = {.type = 6, .value = u32(bytes.size()), .address = u32{NewText(bytes)}}});
    return Call("XamUserWriteProfileSettings", 0, 0, 1, record, 0);
  };
  // One file for each kind of store, so the checks below can treat them alike.
  const fs::path files[] = {saves / "slot/__thumbnail.png", settings / "63E83FFF",
                            headers / "slot.header", game.path() / "achievements/51454CAB.toml"};

  OnThread([&] {
    CHECK(set_thumbnail("slot", "old") == 0);
    CHECK(write_setting("old") == 0);
    CHECK(content.WriteContentHeaderFile(kXuid, data) == 0);
    kernel->UnlockAchievement(1);
    std::vector<std::string> before;
    for (const fs::path& file : files) before.push_back(ReadAll(file));

    const CapturedLog log;
    std::vector<u64> results;
    {
      // The limit holds for the whole process, so it is lifted again before the checks.
      const FullDisk full;
      data.set_display_name(u"New");
      results = {set_thumbnail("slot", "new"), set_thumbnail("other", "new"), write_setting("new"),
                 content.WriteContentHeaderFile(kXuid, data)};
      kernel->UnlockAchievement(2);
    }
    // In order: both thumbnails, the setting and the header. The unlock gives no result here and
    // shows only in its file and the log.
    CHECK(results == std::vector<u64>{5, 5, 1627, 2});
    for (std::size_t i = 0; i < std::size(files); ++i) {
      CAPTURE(files[i]);
      // The test for emptiness keeps a file that was never written from passing as unchanged.
      CHECK((!before[i].empty() && ReadAll(files[i]) == before[i]));
      CHECK(std::ranges::any_of(log.Messages(), [&](const std::string& message) {
        return message.contains("cannot write " + files[i].string());
      }));
    }
    // A thumbnail that cannot be written must not leave a folder that looks like a package.
    CHECK_FALSE(fs::exists(saves / "other"));
    // Only the disk keeps the old setting. The running game goes on with the new value.
    CHECK(kernel->user_profile()->GetSetting(0x63E83FFF)->Serialize() ==
          std::vector<u8>{'n', 'e', 'w'});
  });
}

TEST_CASE("a process that is killed while saving leaves no file half written") {
  const TempDir root;
  const fs::path title = root.path() / "0000000000000000/00000000";
  // Short, overlong and mixed contents all fail: with size 3, "aaa" passes but "aab" and "aa" do
  // not. The check for emptiness has to come before bytes[0] is used.
  const auto is_uniform = [](const std::string& bytes, std::size_t size) {
    return !bytes.empty() && bytes == std::string(size, bytes[0]);
  };
  // The default seed gives the same series of delays in each run.
  std::minstd_rand random;
  std::string unlocks;
  // The folder is shared by all rounds, so each saver starts from what the last kill left.
  for (int i = 0; i < 200; ++i) {
    Process saver({ENDLESS_SAVER, root.path()});
    // The word comes after a full first round, so every file must exist from here on.
    REQUIRE(saver.WaitForOutput("saving"));
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 5000));
    saver.Signal(SIGKILL);
    REQUIRE(saver.WaitForExit() == 128 + SIGKILL);

    CAPTURE(i);
    system::xam::ContentManager(nullptr, root.path()).RecoverReplacedContent();
    REQUIRE(is_uniform(ReadAll(title / "00000000/save/data"), 50'000));
    // Both files must also be from the same round, which their own uniformity does not show.
    REQUIRE(ReadAll(title / "00000000/save/more") == ReadAll(title / "00000000/save/data"));
    REQUIRE(fs::is_regular_file(title / "Headers/00000000/save.header"));
    REQUIRE(is_uniform(ReadAll(title / "00000000/slot/__thumbnail.png"), 20'000));
    REQUIRE(is_uniform(ReadAll(root.path() / "00000000/profile/User/63E83FFF"), 1000));
    REQUIRE(ReadAll(title / "Headers/00000000/slot.header").size() == 328);
    if (i == 0) unlocks = ReadAll(root.path() / "unlocks.toml");
    REQUIRE(unlocks.contains("[unlocked.1]"));
    // Each saver loads this file and writes the same unlock again, so its text must never change.
    REQUIRE(ReadAll(root.path() / "unlocks.toml") == unlocks);
  }
}

}  // namespace
