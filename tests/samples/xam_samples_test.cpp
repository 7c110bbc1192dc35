/*
 * Runs the samples for saves, sockets and dialogs, and compares what the guest prints with the
 * lines expected. A Sample holds the folders and builds command lines, a Process runs one of them,
 * and Finish waits for its end and picks out the guest's lines. Processes started from the same
 * Sample share its game and user folders. The dialogs are answered by finding their buttons in
 * screenshots and sending clicks and keys.
 */
#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <csignal>
#include <cstdlib>
#include <sstream>

#include "filesystem/package_fixture.h"
#include "free_port.h"
#include "virtual_display.h"

// The samples of the system library that need more than one run, or a user.

namespace {

using namespace qel::test;
namespace fs = std::filesystem;
using Lines = std::vector<std::string>;

// Copies the guest program into a game folder of its own, so a test can add files there. The user
// folder starts empty and outlasts each run, which lets a second run find what the first one
// saved.
struct Sample {
  explicit Sample(const std::string& name) : program(fs::path(PROGRAM_FOLDER) / name) {
    fs::copy(fs::path(GUEST_FOLDER) / (name + ".xex"), game.path());
  }

  // The program and its folders go in front of the options. Options that are passed replace the
  // default, so a caller that still wants --headless must repeat it.
  std::vector<std::string> Command(std::vector<std::string> options = {"--headless"}) const {
    options.insert(options.begin(), {program, "--game_data_root=" + game.path().string(),
                                     "--user_data_root=" + user.path().string()});
    return options;
  }

  const fs::path program;
  const TempDir game;
  const TempDir user;
};

// Waits for a successful end, and returns what the guest printed.
Lines Finish(Process& process) {
  const auto status = process.WaitForExit();
  INFO(process.Output());
  CHECK(status == 0);
  Lines lines;
  std::istringstream output(process.Output());
  for (std::string line; std::getline(output, line);) {
    // Cuts after the first colon and space, so later ones stay in the text, as in "creating the
    // save: 0".
    if (line.contains("DbgPrint: ")) lines.push_back(line.substr(line.find(": ") + 2));
  }
  return lines;
}

TEST_CASE("a second run finds the save, the setting and the achievement of the first") {
  const Sample sample("saves");
  Process first(sample.Command());
  const Lines first_lines = Finish(first);
  REQUIRE(first_lines.size() == 5);
  // The end of this line is not known beforehand, so only its start is checked. The second run
  // must print the same line again, word for word.
  const std::string unlocked = first_lines.back();
  CHECK(unlocked.starts_with("\"Newcomer\" unlocked at 0"));
  CHECK(first_lines == Lines{"run 1", "creating the save: 0", "writing the thumbnail: 0",
                             "writing the setting: 0", unlocked});
  for (const char* file : {"B13EBABEBABEBABE/51454C11/00000001/slot1/data/story.txt",
                           "B13EBABEBABEBABE/51454C11/00000001/slot1/__thumbnail.png",
                           "B13EBABEBABEBABE/51454C11/Headers/00000001/slot1.header",
                           "51454C11/profile/User/63E83FFF", "achievements/51454C11.toml"}) {
    CAPTURE(file);
    CHECK(fs::is_regular_file(sample.user.path() / file));
  }

  const fs::path package = sample.game.path() / "sequel";
  // The parent is the index of an entry in this list, so story.txt lies in the folder data.
  WriteStfs(package, {{{.name = "data", .folder = true},
                       {.name = "story.txt", .data = "ever after", .parent = 0}}});
  Process second(sample.Command({"--headless", "--install=" + package.string()}));
  const Lines second_lines = Finish(second);
  REQUIRE(!second_lines.empty());
  CHECK(second_lines.back().starts_with("\"Regular\" unlocked"));
  CHECK(second_lines == Lines{"run 2", "slot1 \"First slot\": once upon a time",
                              "its thumbnail: picture 1", "sequel \"sequel\": ever after",
                              "opening the save: 0", "writing the thumbnail: 0",
                              "writing the setting: 0", unlocked, second_lines.back()});
}

TEST_CASE("two games talk over TCP and UDP") {
  const Sample sample("sockets");
  // Both games read the port from the folder they share.
  sample.game.Write("port", std::to_string(FindFreePort()));
  Process server(sample.Command());
  // The client must not start before this, or there would be nothing to connect to.
  REQUIRE(server.WaitForOutput("listening"));
  // Catch2 runs the test case from its top for each section, so each has a new server.
  SECTION("until both are done") {
    Process client(sample.Command());
    CHECK(Finish(client) == Lines{"connect: -1, error 10035", "1 writable, 0 failed",
                                  "early recv: -1, error 10035", "tcp: pong", "udp: polo"});
    CHECK(Finish(server) == Lines{"accepted 7F000001", "tcp: ping", "udp: marco"});
  }
  SECTION("unless the waiting one is ended") {
    // The server must still end with status 0, which Finish checks, and without having printed a
    // line of its own.
    server.Signal(SIGTERM);
    CHECK(Finish(server).empty());
  }
}

// The theme's translucent green, over a popup's grey.
bool IsButton(u32 pixel) {
  // Compares one colour channel and allows a difference of 7: for a level of 43, 50 passes and 51
  // does not.
  const auto near = [&](int shift, int level) {
    return std::abs(static_cast<int>(pixel >> shift & 0xFF) - level) < 8;
  };
  return near(16, 43) && near(8, 106) && near(0, 37);
}

// Starts the dialogs sample in a window of fixed size and finds the buttons on it by their colour.
struct Dialogs : Sample {
  Dialogs() : Sample("dialogs") {}

  std::unique_ptr<Process> Start(std::vector<std::string> options,
                                 const std::vector<std::string>& environment = {}) const {
    // Command gets a list of its own here, so --headless is left out unless the test passes it.
    options.insert(options.end(), {"--no-fullscreen", "--resolution=480p"});
    return display.Start(Command(options), environment);
  }

  // Waits for a dialog with this many buttons, and returns a point on its last one.
  std::pair<int, int> WaitForButtons(int count, const std::string& name) const {
    std::pair<int, int> point;
    // Climbs from the bottom to the lowest row with a button's colour, then counts the buttons on
    // a row just above it. A screen without buttons ends at row 0 with a count of 0.
    const auto has_buttons = [&](const Screenshot& screen) {
      int y = screen.height - 1;
      while (y > 0 && screen.Count({0, y, screen.width, 1}, IsButton) == 0) --y;
      y = std::max(y - 2, 0);  // the selected button has an outline
      int buttons = 0;
      for (int x = 1; x < screen.width; ++x) {
        // Counts a pixel only where its left neighbour has another colour, so an unbroken button
        // counts once. The loop starts at 1 for the sake of that neighbour.
        if (!IsButton(screen.Pixel(x, y)) || IsButton(screen.Pixel(x - 1, y))) continue;
        ++buttons;
        // Each button overwrites the point, which leaves the last one's. A left edge at 100 on row
        // 300 gives 108 and 294, inside the button.
        point = {x + 8, y - 6};
      }
      return buttons == count;
    };
    REQUIRE(display.WaitForScreen(has_buttons, name));
    return point;
  }

  static constexpr const char* kPlugin = "--gpu_plugin=xenos";
  const VirtualDisplay display{{.window_manager = true}};
};

TEST_CASE_METHOD(Dialogs, "the player answers a guest's message box and keyboard dialog") {
  const auto game = Start({kPlugin});
  display.WaitForWindow("dialogs");
  const auto [x, y] = WaitForButtons(3, "xam_message_box");
  display.Click(x, y);
  display.Xdotool("mousemove 0 0");  // a button under the pointer has another colour
  WaitForButtons(2, "xam_keyboard");
  // Selects the text already in the field, so that typing replaces it.
  display.Xdotool("key ctrl+a type 'Ann Lee'");
  display.Xdotool("key Return");
  // The buttons are numbered from 0, so the last of three is button 2.
  CHECK(Finish(*game) == Lines{"button 2, South", "name \"Ann Lee\""});
}

TEST_CASE_METHOD(Dialogs, "a guest's dialogs answer themselves when nothing can draw them") {
  const Lines defaults = {"button 1, East", "name \"Nobody\""};
  // The three runs take away the means to draw in turn: by option, through the environment and by
  // leaving out the plugin.
  CHECK(Finish(*Start({kPlugin, "--headless"})) == defaults);
  CHECK(Finish(*Start({kPlugin}, {"DISPLAY"})) == defaults);
  CHECK(Finish(*Start({})) == defaults);
}

TEST_CASE_METHOD(Dialogs, "a game can be ended while its message box is open") {
  const auto game = Start({kPlugin});
  display.WaitForWindow("dialogs");
  // The dialog must be on the screen before the game is ended, or the test would miss the state it
  // is about.
  WaitForButtons(3, "");
  SECTION("by closing the window") {
    CHECK(display.CloseWindow([&] { return game->HasExited(); }));
  }
  SECTION("by Ctrl+C") { game->Signal(SIGINT); }
  SECTION("by SIGTERM") { game->Signal(SIGTERM); }
  // Whichever way the game was ended, its status must be 0; the lines do not matter here.
  Finish(*game);
}

}  // namespace
