// The real window, with stand-ins for the tools. game_test.cpp builds the real game.

#include <catch2/catch_test_macros.hpp>

#include "fixtures.h"
#include "launcher_window.h"
#include "mkdisc/disc_writer.h"

namespace orrun::test {
namespace {

using qel::test::VirtualDisplay;
using qel::test::WaitUntil;

// A launcher without its resources.
struct Desktop : Workspace {
  Desktop() { fs::copy_file(kLauncher, program); }

  // Has to run before the window opens, so that the launcher starts with the repository already
  // known.
  void RememberRepository() const {
    home.Write(home.settings_file, fmt::format(R"({{"repo_root": "{}"}})", repo.string()));
  }

  const fs::path program = path() / "orrun_launcher";
  const VirtualDisplay display{{.window_manager = true}};
  const LauncherHome home;
};

TEST_CASE_METHOD(Desktop, "the window explains each failure and lets the user try again") {
  // Git is left out on purpose, and is the one tool that the page must list as missing further
  // down.
  AddTools({"python3", "clang++-19"});
  // The driver itself is found through the test's PATH.
  const LauncherWindow launcher(display, home, {"PATH=" + (path() / "bin").string()}, program);

  launcher.WaitForText("#status", "Game folder not found. Set it in Settings.");
  launcher.Photograph("no_repository");
  launcher.Click("#open-settings");
  launcher.Click("#change-folder");
  // This folder has neither tools nor port, so it must be refused and leave the settings screen
  // open for the second choice.
  launcher.Choose("Choose the Orrun: Velkadia folder", path() / "bin");
  launcher.WaitForText("#settings-error",
                       "That folder is not the Orrun: Velkadia repository. It must contain tools "
                       "and port folders.");
  launcher.Photograph("settings_error");
  launcher.Click("#change-folder");
  launcher.Choose("Choose the Orrun: Velkadia folder", repo);
  launcher.WaitForText("#repo-root", repo);
  launcher.Click("#back");

  // A file name full of characters that mean something in HTML and JavaScript. The log is compared
  // as rendered text, so it contains the name only if the page shows it as plain characters and
  // makes no element of it.
  const std::string markup = "<img src=x onerror=\"document.title='run'\">');\\";
  qel::mkdisc::WriteDisc(path() / "other.ISO",
                         qel::mkdisc::LayDisc({{markup, ""}, {"default.xex", "another game"}}));
  launcher.ChooseDisc(path() / "other.ISO");
  launcher.WaitForText("#status", "These game files are not the supported version.");
  CHECK(launcher.Text("#error").starts_with("default.xex is not the supported version."));
  launcher.WaitForText("#toggle-log", "Show log");
  launcher.Photograph("wrong_game");
  launcher.Click("#toggle-log");
  CHECK(WaitUntil([&] { return launcher.Text("#log").contains(markup); }));

  // The supported game this time, given as a folder instead of a disc, which must clear the way to
  // the next obstacle, the missing tool.
  Write("extracted/default.xex", ReadAll(GAME_IMAGE));
  launcher.Click("#alternative");
  launcher.Choose("Choose the extracted game folder", path() / "extracted");
  launcher.WaitForText("#status", "Install the missing tools below, then build.");
  CHECK(launcher.Text("#missing") == "Git");
  CHECK(launcher.Text("#main-button:disabled") == "Build");
  launcher.Photograph("missing_tool");

  // Any change of a setting refreshes the status.
  AddTools({"git"});
  launcher.ChangeSetting("resolution", R"("4k")");
  // Prints more lines than the page keeps. The range in braces is a feature of bash, which
  // AddTools has linked into the PATH.
  Write("repo/tools/build.sh", "for i in {1..4100}; do echo error $i; done; exit 1");
  launcher.Press("Build");
  launcher.WaitForText("#error", "Compile game failed. Open the Log page for details.");
  // The link moves when the progress bar goes away.
  launcher.WaitForText("#main-button", "Build");
  launcher.WaitForText("#toggle-log", "Show log");
  launcher.Click("#toggle-log");
  CHECK(WaitUntil([&] { return launcher.Text("#log").ends_with("error 4100"); }));
  // Of the 4100 lines, the first 100 are gone and the last 4000 remain.
  CHECK(launcher.Text("#log").starts_with("error 101\n"));
  CHECK(launcher.Evaluate("return document.getElementById('log').scrollTop > 0") == "true");
  launcher.Photograph("failed_compile");

  // The script below enters the build folder through a wildcard, so the folder has to exist.
  fs::create_directories(build);
  // The "game" is an empty file without permission to execute. That is enough for the status
  // "Ready.", but makes the start fail after Play is pressed.
  Write("repo/tools/build.sh", "cd port/out/build/* && : >orrun");
  launcher.Press("Build");
  launcher.WaitForText("#status", "Ready.");
  CHECK(launcher.Text("#error").empty());

  // Tries to leave the page for a stylesheet. The button can be pressed next only if the launcher
  // has stayed where it was.
  launcher.Evaluate("location = 'launcher://app/style.css'");
  launcher.Press("Play");
  CHECK(WaitUntil([&] { return launcher.Text("#error").starts_with("Could not start the game"); }));

  // Two clicks or taps start one game, and so does a held key.
  launcher.Evaluate(R"(
    window.repeats = 0;
    performance.now = () => 0;
    invoke = async (command) => { starts += command === "play"; };
    addEventListener("keydown", (event) => { repeats += event.repeat; });
    addEventListener("keyup", () => ++releases);
    document.getElementById("main-button").focus();)");
  // The condition is a JavaScript expression. Polling it lets the test wait for events that reach
  // the page some time after xdotool has sent them.
  const auto page_reaches = [&](const std::string& condition) {
    return WaitUntil([&] { return launcher.Evaluate("return " + condition) == "true"; });
  };
  // Resets the counters and puts the last focus and click infinitely far before the clock, which
  // the replaced performance.now holds at 0. What follows then happens at a single moment, however
  // slow the machine is.
  const char* long_after =
      "window.starts = window.releases = 0; focusTime = lastPlayClick = -Infinity;";
  display.WaitForWindow(LauncherWindow::kTitle);
  // The keys below go to whatever has the keyboard, so the page must have it first.
  REQUIRE(page_reaches("document.hasFocus()"));
  CHECK(launcher.Evaluate(std::string(long_after) + R"(
    for (const _ of [1, 2]) document.getElementById("main-button").click();
    return starts;)") == "1");
  launcher.Evaluate(long_after);
  display.Xdotool("key Return Return");
  // Both releases must have arrived before the starts are counted; otherwise a second start could
  // still be on its way.
  REQUIRE(page_reaches("releases == 2"));
  CHECK(launcher.Evaluate("return starts") == "1");
  launcher.Evaluate(long_after);
  // Switched on just for the held key, so that the other keys arrive as single presses.
  display.SetKeyRepeat(true);
  display.Xdotool("keydown Return");
  CHECK(page_reaches("repeats > 5"));
  display.Xdotool("keyup Return");
  display.SetKeyRepeat(false);
  REQUIRE(page_reaches("releases == 1"));
  CHECK(launcher.Evaluate("return starts") == "1");

  // The key that ended a game starts none when the launcher gets the keyboard back.
  launcher.Evaluate(std::string(long_after) + "dispatchEvent(new Event('focus'));");
  // By the stopped clock, this key comes at the same moment as the focus event just sent, so the
  // page must ignore it.
  display.Xdotool("key Return");
  REQUIRE(page_reaches("releases == 1"));
  CHECK(launcher.Evaluate("return starts") == "0");

  // A double click opens one dialog.
  CHECK(launcher.Evaluate(R"(
    let dialogs = 0;
    invoke = () => new Promise(() => ++dialogs);
    for (const _ of [1, 2]) document.getElementById("change-folder").click();
    return dialogs;)") == "1");
}

TEST_CASE("the window has the page's color before the page is drawn") {
  // An empty screen reads as 0, which the page's colour is not, so the two cannot be confused.
  constexpr u32 kNoWindow = 0, kPageColor = 0x0C0D0F;
  const VirtualDisplay display({.width = 760, .height = 540});
  const LauncherHome home;
  // Started without LauncherWindow, whose constructor returns only when the page has loaded, too
  // late for this test.
  const auto launcher = display.Start({kLauncher}, EnvironmentFor(home, {}));
  u32 first_color = kNoWindow;
  CHECK(display.WaitForScreen([&](const qel::test::Screenshot& screen) {
    // Stops at the first pixel that is not black and keeps its colour, so a brief flash of another
    // colour fails the check below if a capture meets it.
    return (first_color = screen.Pixel(5, 5)) != kNoWindow;
  }));
  CHECK(first_color == kPageColor);
}

TEST_CASE_METHOD(Desktop, "a build waits for consent, and ends when the window is closed") {
  RememberRepository();
  AddGameFiles();
  // The compile stage reports one step of 300, then starts a sleep in the background, writes its
  // process number to port/pid and waits. The build thus stays busy until something ends it.
  AddPack("", "", "echo '[1/300] a.cpp'; sleep 600 & echo $! >pid; wait");
  // The consent is asked for since this pack has to download libraries.
  AddFetcher();
  const LauncherWindow launcher(display, home, {"ORRUN_BUILD_PACK=" + pack.string()}, program);

  launcher.Press("Build");
  display.WaitForWindow("Microsoft license");
  launcher.Photograph("consent");
  display.Xdotool("key Escape");
  REQUIRE(WaitUntil([&] { return !launcher.HasDialog("Microsoft license"); }));
  // Replies come in order, so the page has seen the refusal when this is done.
  launcher.ChangeSetting("fps", "30");
  CHECK(ReadAll(home.settings_file).contains(R"("msvc_license": false)"));
  // Each stage of the pack's CMake appends to this file, so its absence shows that the refusal
  // came before any of them.
  CHECK_FALSE(fs::exists(path() / "calls"));

  launcher.Press("Build");
  display.WaitForWindow("Microsoft license");
  // Right moves to the neighbouring button, and Return presses that one. The setting checked below
  // confirms that this was consent.
  display.Xdotool("key Right Return");
  launcher.WaitForText("#status", "Compiling the game...");
  launcher.WaitForText("#progress-text", "0%  Compiling 1 of 300");
  // One step of 300 is about 0.3 percent: the text says 0%, while the bar already has a width of
  // 1%.
  CHECK(launcher.Evaluate("return document.getElementById('bar-fill').style.width") == R"("1%")");
  CHECK(ReadAll(home.settings_file).contains(R"("msvc_license": true)"));
  launcher.Click("#toggle-log");
  launcher.Photograph("building_with_log");

  // The echo ends with the line end, so once that is there, the number is complete and can be
  // parsed.
  REQUIRE(WaitUntil([&] { return ReadAll(repo / "port/pid").ends_with('\n'); }));
  const fs::path compiler = fmt::format("/proc/{}/exe", std::stoi(ReadAll(repo / "port/pid")));
  // Without this, a process that had ended too early would make the check after closing pass for
  // nothing.
  REQUIRE(fs::exists(compiler));
  display.WaitForWindow(LauncherWindow::kTitle);
  // Closing the window has to end the sleep too, which is a child of the build's shell and not of
  // the launcher itself.
  CHECK(display.CloseWindow([&] { return !fs::exists(compiler); }));
  // What it has finished is kept after the next start of the machine.
  CHECK(WaitUntil([&] { return !fs::exists(build / "launcher-boot.txt"); }));
}

}  // namespace
}  // namespace orrun::test
