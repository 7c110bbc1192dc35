/*
 * Runs the pad sample on a virtual display and follows its printed lines. One case presses keys
 * from outside; in the other the sample is started with virtual pads and runs to its end unaided.
 */
#include <catch2/catch_test_macros.hpp>

#include "virtual_display.h"

namespace {

using namespace qel::test;

struct Fixture {
  std::unique_ptr<Process> Start(const std::string& option) {
    // The hint hides the machine's real gamepads.
    return display.Start({PAD_SAMPLE, "--game_data_root=" GUEST_FOLDER, "--no-fullscreen", option},
                         {"SDL_GAMECONTROLLER_IGNORE_DEVICES_EXCEPT=0x0000/0x0000"});
  }
  VirtualDisplay display;
};

TEST_CASE_METHOD(Fixture, "a guest reads the keyboard as a pad") {
  const auto game = Start("--mnk_mode");
  display.WaitForWindow("pad");
  REQUIRE(game->WaitForOutput("user 0 joined"));
  display.Xdotool("keydown w keydown space");
  CHECK(game->WaitForOutput("user 0: buttons 1000, left X 0, left Y 32767"));
  // The z makes the guest end, so the wait below would fail without it.
  display.Xdotool("keyup w keyup space keydown z");
  CHECK(game->WaitForExit() == 0);
}

TEST_CASE_METHOD(Fixture, "a gamepad joins during play, steers the guest, rumbles and leaves") {
  const auto game = Start("--virtual_pads");
  CHECK(game->WaitForExit() == 0);
  const std::string output = game->Output();
  size_t position = 0;
  for (const char* line : {"user 0 joined", "announcements: 1", "announcements: 1", "user 1 joined",
                           "rumble 65535 65535", "user 1: buttons 0000, left X -20000",
                           "rumble 20000 ", "user 1 left", "announcements: 1"}) {
    CAPTURE(line, output);
    // When a line is absent, npos + 1 wraps to 0 and the check fails. Otherwise the next search
    // starts one character past this match, so the lines must come in this order and a repeated
    // line must be there twice.
    REQUIRE((position = output.find(line, position) + 1) != 0);
  }
}

}  // namespace
