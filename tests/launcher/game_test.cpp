// The whole road with the real tools: each case recompiles and builds the game.

#include <signal.h>

#include <catch2/catch_test_macros.hpp>

#include "launcher_window.h"

namespace orrun::test {
namespace {

using namespace std::chrono_literals;
using qel::test::Process;
using qel::test::WaitUntil;

constexpr char kFirstLine[] = "Bricks: high score";

TEST_CASE("the option --prepare builds a game that runs, and the second time compiles nothing") {
  const qel::test::TempDir dir;
  const fs::path root = dir.path() / "my gäme";
  const fs::path port = root / "source/port";
  const auto prepare = [&] {
    // The first entry of this folder is read below as the log of this run, so older logs have to
    // go first.
    fs::remove_all(root / "logs");
    // Bash takes the dash as $0 and the rest as the command. The launcher writes into a pipe to
    // cat, and pipefail keeps cat's success from hiding the exit code of a launcher that fails.
    Process launcher({"bash", "-c", R"(set -o pipefail; "$@" | cat)", "-", kLauncher, "--prepare",
                      "--dir", root, "--game", kGameDisc});
    const std::optional<int> code = launcher.WaitForExit(10min);
    const std::string log = qel::test::ReadAll(*fs::directory_iterator(root / "logs"));
    INFO(launcher.Output() << log);
    REQUIRE(code == 0);
    CHECK(launcher.Output().ends_with("\nprogress 1 Ready\n"));
    return log;
  };
  const std::string first = prepare();
  CHECK(first.contains("Building CXX"));
  CHECK_FALSE(first.contains("Regenerating with the patched code generator"));
  const std::string second = prepare();
  INFO(second);
  CHECK_FALSE(second.contains("Building CXX"));
  CHECK_FALSE(second.contains("Linking"));

  const fs::path generated = port / "generated/default/orrun_recomp.0.cpp";
  const std::string sound = qel::test::ReadAll(generated);
  // Compiled as it stands, this file would stop the build at the #error. The success that prepare
  // requires therefore shows that it was made anew, and the comparison below that it came out the
  // same as before.
  std::ofstream(generated, std::ios::app) << "// vexptefp v1,v2\n#error hazard\n";
  CHECK(prepare().contains("Regenerating with the patched code generator"));
  // The second pair of parentheses hands Catch a plain bool, so a failure does not print two whole
  // source files.
  CHECK((qel::test::ReadAll(generated) == sound));

  Process game({port / "out/build/linux-amd64-relwithdebinfo/orrun", "--game_data_root",
                port / "assets", "--orrun_target_fps=0"},
               {"QEL_HEADLESS=true"});
  const bool started = game.WaitForOutput(kFirstLine);
  INFO(game.Output());
  CHECK(started);
  CHECK(game.Output().contains("vsync false"));
}

TEST_CASE("the window takes a player from the disc to the running game") {
  const qel::test::VirtualDisplay display({.width = 1400, .height = 900, .window_manager = true});
  const LauncherHome home;
  // An optional, so that the window can be closed below while the display, the home and the game
  // live on.
  std::optional<LauncherWindow> launcher(std::in_place, display, home);
  launcher->ExtractAndBuild();
  launcher->ChangeSetting("fps", "120");
  launcher->ChangeSetting("fullscreen", "false");
  // As the game's own settings overlay saves them. The launcher's choices, such as 720p, win.
  home.Write(home.source / "port/out/build/linux-amd64-relwithdebinfo/orrun.toml",
             "resolution = \"1080p\"\ngpu_plugin = \"another\"\n");

  const RunningGame game = launcher->Play();
  const bool started = game.WaitForLog(kFirstLine);
  INFO(game.Log());
  REQUIRE(started);
  CHECK(game.Log().contains("refresh rate 120"));
  CHECK_FALSE(game.Log().contains("unknown cvar"));
  // The launcher and the window frames have no such colour; the bricks do.
  const auto is_warm = [](u32 pixel) { return (pixel >> 16) > (pixel & 0xFF) + 100; };
  CHECK(display.WaitForScreen(
      [&](const qel::test::Screenshot& screen) {
        // A pixel counts if its red exceeds its blue by more than 100: 0xC86420 does, as 200 > 32
        // + 100, and a grey does not.
        return screen.Count({0, 0, screen.width, screen.height}, is_warm) > 5000;
      },
      "launcher_playing"));
  const std::string window = display.WaitForWindow("orrun");
  CHECK(WaitUntil([&] {
    return display.Xdotool("getwindowgeometry " + window).contains("Geometry: 1280x720");
  }));

  // Ends the window and its WebDriver session, which the game must outlive. SIGTERM then lets the
  // game end by itself, before the destructor of RunningGame would kill it.
  launcher.reset();
  CHECK(game.IsRunning());
  game.Signal(SIGTERM);
  CHECK(game.WaitForExit());
}

}  // namespace
}  // namespace orrun::test
