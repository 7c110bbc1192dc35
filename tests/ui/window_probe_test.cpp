#include <catch2/catch_test_macros.hpp>
#include <csignal>

#include "virtual_display.h"

// The whole path to the screen: qelprobe's test card and the overlays, on an X server.

namespace {

using namespace qel::test;

constexpr u32 kWhite = 0xFFFFFF;
constexpr u32 kLastBar = 0x303030;

// Whether the card's white frame is exactly at `card`, and the rest of `window` is black.
auto ShowsCard(Rectangle window, Rectangle card) {
  return [=](const Screenshot& screen) {
    const int right = card.x + card.width - 1;
    const int bottom = card.y + card.height - 1;
    return screen.Count({card.x, card.y, card.width, 1}, kWhite) == card.width &&
           screen.Count({card.x, bottom, card.width, 1}, kWhite) == card.width &&
           screen.Count({card.x, card.y, 1, card.height}, kWhite) == card.height &&
           screen.Count({right, card.y, 1, card.height}, kWhite) == card.height &&
           screen.Pixel(right - 20, card.y + 20) == kLastBar &&
           screen.Count(window, 0) - screen.Count(card, 0) ==
               window.width * window.height - card.width * card.height;
  };
}

constexpr Rectangle kScreen = {0, 0, 1024, 768};
const auto kShowsOnlyCard = ShowsCard(kScreen, {0, 96, 1024, 576});

auto Shows(Rectangle area, u32 color) {
  return [=](const Screenshot& screen) { return screen.Count(area, color) > 0; };
}

struct Probe {
  void Start(std::vector<std::string> options) {
    options.insert(options.begin(), {QELPROBE, "window", "--window_width=1024",
                                     "--window_height=768", "--no-fullscreen"});
    process = display.Start(options);
    window = display.WaitForWindow("qelprobe");
    REQUIRE(process->WaitForOutput("The capture equals the card"));
  }
  ~Probe() {
    if (process) UNSCOPED_INFO(process->Output());
  }

  // Types a line once the console's field has the keyboard, which its caret shows.
  void OpenConsole() {
    display.Xdotool("key F10");
    REQUIRE(display.WaitForScreen(Shows({8, 742, 10, 20}, kText)));
  }

  static constexpr u32 kText = 0xE3E6E6;
  const TempDir folder;
  VirtualDisplay display;
  std::unique_ptr<Process> process;
  std::string window;
};

TEST_CASE_METHOD(Probe, "the picture stays fitted while the window is resized") {
  SECTION("with a single frame") { Start({}); }
  SECTION("while another thread presents") { Start({"--fps=60"}); }
  CHECK(display.WaitForScreen(kShowsOnlyCard, "card"));
  for (int width = 300; width < 1000; width += 100) {
    display.Xdotool("windowsize " + window + " " + std::to_string(width) + " 360");
  }
  CHECK(display.WaitForScreen(ShowsCard({0, 0, 900, 360}, {130, 0, 640, 360}), "card_resized"));
  process->Signal(SIGTERM);
  CHECK(process->WaitForExit() == 0);
}

TEST_CASE("the picture fills the screen, and closing the window ends the program") {
  const VirtualDisplay display({.width = 1600, .height = 1000, .window_manager = true});
  const auto probe = display.Start({QELPROBE, "window", "--present_dither"});
  display.WaitForWindow("qelprobe");
  CHECK(
      display.WaitForScreen(ShowsCard({0, 0, 1600, 1000}, {0, 50, 1600, 900}), "card_fullscreen"));
  display.Xdotool("key alt+F4");
  CHECK(probe->WaitForExit() == 0);
}

TEST_CASE_METHOD(Probe, "a click on a message box releases the thread that waits for it") {
  Start({"--message=Is anybody there?"});
  REQUIRE(display.WaitForScreen(Shows({200, 300, 600, 100}, kText), "message_box"));
  CHECK_FALSE(process->Output().contains("has released"));
  display.Click(222, 440);
  CHECK(process->WaitForOutput("The message box has released its thread"));
  CHECK(display.WaitForScreen(kShowsOnlyCard));
}

TEST_CASE_METHOD(Probe, "the console completes a variable's name and changes it") {
  Start({});
  OpenConsole();
  display.Xdotool("type present_l");
  display.Xdotool("key Tab");
  display.Xdotool("type false");
  display.Xdotool("key Return");
  CHECK(display.WaitForScreen(Shows({0, 0, 1024, 1}, kWhite), "console"));
  display.Xdotool("key F10");
  CHECK(display.WaitForScreen(ShowsCard(kScreen, kScreen)));
}

}  // namespace
