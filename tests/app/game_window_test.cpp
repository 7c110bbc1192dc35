/*
 * Runs the endless game as a process of its own on a virtual display and judges it by its output,
 * its exit status and the files it leaves. Each test waits for a line or a window before its next
 * step, because nothing else tells how far the process has come. Most then end it by a signal, by
 * its window or by taking the display away. The output is attached to the checks, so a failure
 * shows the game's log.
 */
#include <catch2/catch_test_macros.hpp>
#include <csignal>
#include <optional>

#include "system/image_fixture.h"
#include "virtual_display.h"

namespace {

using namespace qel;
using namespace qel::test;

struct Game {
  // The endless game names no image of its own, so the file has the name that is loaded by
  // default.
  Game() {
    const mkxex::Bytes file = WriteXex(mkxex::MakeProgram(ReadLibrary(), {}), {});
    folder.Write("default.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
  }

  std::unique_ptr<Process> Start(std::vector<std::string> options,
                                 const std::vector<std::string>& environment = {}) {
    // Put in front, so the program comes first and a test's own options last. User data shares the
    // game's folder, which is where the save is looked for.
    options.insert(options.begin(), {program.string(), "--game_data_root=" + folder.path().string(),
                                     "--user_data_root=" + folder.path().string(),
                                     "--no-fullscreen", "--resolution=480p"});
    return display->Start(options, environment);
  }

  static constexpr const char* kPlugin = "--gpu_plugin=xenos";
  const TempDir folder;
  std::filesystem::path program = ENDLESS_GAME;
  // Optional so that a test can take the X server away by resetting it.
  std::optional<VirtualDisplay> display{std::in_place,
                                        VirtualDisplay::Options{.window_manager = true}};
};

TEST_CASE_METHOD(Game, "a game has overlays only with a window and a GPU plug-in") {
  // A missing window is worth a warning only if nobody asked for it: --headless gives none, but a
  // display that cannot be opened does. In each case the guest must still run.
  const struct {
    std::vector<std::string> options, environment;
    const char* expected;
    bool warns;
  } cases[] = {
      {{}, {}, "window=true drawer=false", false},
      {{kPlugin, "--headless"}, {}, "window=false drawer=false", false},
      {{kPlugin}, {"DISPLAY"}, "window=false drawer=false", true},
  };
  for (const auto& row : cases) {
    const auto game = Start(row.options, row.environment);
    CHECK(game->WaitForOutput("The guest runs, unlocked=true"));
    game->Signal(SIGTERM);
    const auto status = game->WaitForExit();
    INFO(game->Output());
    CHECK(status == 0);
    CHECK(game->Output().contains(row.expected));
    CHECK(game->Output().contains("No display could be opened") == row.warns);
  }
}

TEST_CASE_METHOD(Game, "no saved setting leaves a game without its window") {
  // Run from the folder that gets endless.toml, so the settings lie beside the program and the
  // build's folder stays as it was.
  program = folder.path() / "endless_game";
  std::filesystem::copy(ENDLESS_GAME, program);
  for (const std::string driver : {"missing", "offscreen"}) {
    // Each file asks for no window in two ways, with a driver that does not exist or one that
    // shows nothing. Neither may count, unlike --headless on the command line.
    folder.Write("endless.toml", "headless = true\nvideo_driver = \"" + driver + "\"\n");
    const auto game = Start({}, {"SDL_VIDEO_DRIVER"});
    CHECK(game->WaitForOutput("window=true"));
    CHECK(game->Output().contains("SDL video driver: x11"));
  }
}

TEST_CASE_METHOD(Game, "a game's own dialogs are shown, and it can be ended while they are") {
  const auto game = Start({kPlugin});
  display->WaitForWindow("endless");
  CHECK(game->WaitForOutput("The game's dialog is drawn"));
  CHECK(game->WaitForOutput("The game's toast announces Started"));
  // Pressed only after the dialog is drawn, so the window is there to take the key.
  display->Xdotool("key F2");
  CHECK(game->WaitForOutput("The game's list is drawn"));
  SECTION("by closing the window") {
    CHECK(display->CloseWindow([&] { return game->HasExited(); }));
  }
  SECTION("by Ctrl+C") { game->Signal(SIGINT); }
  const auto status = game->WaitForExit();
  INFO(game->Output());
  CHECK(status == 0);
}

TEST_CASE_METHOD(Game, "a game may finish its save when the X server goes away") {
  const auto game = Start({kPlugin});
  CHECK(game->WaitForOutput("The guest saves"));
  // Destroys the display while the save is open, which leads the game to HandleLostServer.
  display.reset();
  const auto status = game->WaitForExit();
  INFO(game->Output());
  // The status of HandleLostServer's quick_exit. A normal end would give 0.
  CHECK(status == 1);
  // The guest creates this file only after it learns of the end, so it shows that the process
  // waited.
  CHECK(std::filesystem::exists(folder.path() / "0000000000000000/00000000/00000000/slot/data"));
}

TEST_CASE_METHOD(Game, "a game that cannot be loaded takes its window and overlays down") {
  std::filesystem::remove(folder.path() / "default.xex");
  const auto game = Start({kPlugin});
  const auto status = game->WaitForExit();
  INFO(game->Output());
  CHECK(status == 1);
  // AddressSanitizer also ends a process with status 1 by default, so the status alone could hide
  // a memory error during the teardown.
  CHECK_FALSE(game->Output().contains("Sanitizer"));
}

}  // namespace
