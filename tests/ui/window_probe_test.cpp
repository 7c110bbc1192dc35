/*
 * Starts the probe program on a virtual X display, sends it keys and clicks, and judges the result
 * by screenshots and by what it prints. To find widgets, the same overlays also run inside the
 * test on a fake window, so input that opens an overlay or changes its layout has to go to both.
 * Since input is handled asynchronously, a step first waits for a visible sign that the previous
 * one has taken effect.
 */
#include <fmt/format.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <csignal>

#include "app/overlays.h"
#include "ui/imgui_fixture.h"
#include "virtual_display.h"

// The whole path to the screen: qelprobe's test card and the overlays, on an X server.

namespace {

using namespace qel;
using namespace qel::test;

constexpr u32 kWhite = 0xFFFFFF;
constexpr u32 kLastBar = 0x303030;

// Whether the card's white frame is exactly at `card`, and the rest of `window` is black.
auto ShowsCard(Rectangle window, Rectangle card) {
  return [=](const Screenshot& screen) {
    const int right = card.x + card.width - 1;
    const int bottom = card.y + card.height - 1;
    // The last term counts black pixels outside the card; those within it are subtracted because
    // the card may contain black too. For a 1024 x 576 card on a 1024 x 768 screen, 786432 -
    // 589824 = 196608 must be black, which is two bands of 96 rows.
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
// At full width a 16:9 picture is 1024 * 9 / 16 = 576 high, which leaves (768 - 576) / 2 = 96 rows
// above and below.
const auto kShowsOnlyCard = ShowsCard(kScreen, {0, 96, 1024, 576});

auto Shows(Rectangle area, u32 color) {
  return [=](const Screenshot& screen) { return screen.Count(area, color) > 0; };
}

// The probe's overlays on a fake window of the same size, which know where their widgets are.
struct Model : ImGuiFixture {
  // Widget positions are used as screen coordinates, so both windows must have the same size.
  Model() { window.Resize(kScreen.width, kScreen.height); }

  // Declared before the overlays, which are given a pointer to it.
  system::AchievementManager achievements;
  const ui::Overlays overlays{drawer, {.config_file = "probe.toml", .achievements = &achievements}};
};

struct Probe {
  // The fixed options go before the caller's and give the window the model's size. The awaited
  // output shows that the picture is up before a test sends input.
  void Start(std::vector<std::string> options) {
    options.insert(options.begin(), {QELPROBE, "window", "--window_width=1024",
                                     "--window_height=768", "--no-fullscreen"});
    process = display.Start(options);
    window = display.WaitForWindow("qelprobe");
    REQUIRE(process->WaitForOutput("The capture equals the card"));
  }

  void Click(ImGuiFixture::Path widget) {
    const ImVec2 center = model.Find(widget).GetCenter();
    display.Click(static_cast<int>(center.x), static_cast<int>(center.y));
  }
  // The first pixels of a field's text, or its caret.
  Rectangle TextOf(ImGuiFixture::Path field) {
    // Starts two pixels before the text, where the caret of an empty field is, and takes one row
    // at mid-height.
    const ImRect area = model.Find(field);
    const float left = area.Min.x + ImGui::GetStyle().FramePadding.x;
    return {static_cast<int>(left) - 2, static_cast<int>(area.GetCenter().y), 5, 1};
  }
  // Text is delivered only once a field has the keyboard, which its caret shows.
  void WaitForCaret(ImGuiFixture::Path field) {
    const Rectangle text = TextOf(field);
    // A bright pixel at the start is text or the caret. The second condition rules out a plain
    // white area, which would pass the first one as well.
    REQUIRE(display.WaitForScreen([&](const Screenshot& screen) {
      return screen.Count(text, [](u32 pixel) { return (pixel & 0xFF) > 0x88; }) > 0 &&
             screen.Pixel(text.x + 22, text.y) != kWhite;
    }));
  }
  // Both the program and the model get the key, F1 + 9 being F10, so that the model's console has
  // a position to look up.
  void OpenConsole() {
    display.Xdotool("key F10");
    model.Press(ui::VirtualKey::kF1 + 9);
    WaitForCaret({"Console##qel", "##cmd"});
  }

  static constexpr u32 kActiveTitle = 0x29A600;
  static constexpr u32 kText = 0xE3E6E6;
  // Members are destroyed from the bottom up, so the process goes before its display, and the
  // folder goes last.
  const TempDir folder;
  Model model;
  VirtualDisplay display;
  std::unique_ptr<Process> process;
  std::string window;
};

TEST_CASE_METHOD(Probe, "the picture stays fitted while the window is resized") {
  SECTION("with a single frame") { Start({}); }
  SECTION("while another thread presents") { Start({"--fps=60"}); }
  CHECK(display.WaitForScreen(kShowsOnlyCard, "card"));
  // Only the final size, 900 x 360, is checked: the picture is 360 * 16 / 9 = 640 wide, with (900
  // - 640) / 2 = 130 columns on each side.
  for (int width = 300; width < 1000; width += 100) {
    display.Xdotool("windowsize " + window + " " + std::to_string(width) + " 360");
  }
  CHECK(display.WaitForScreen(ShowsCard({0, 0, 900, 360}, {130, 0, 640, 360}), "card_resized"));
  // An exit code of 0 means that the signal led to an orderly shutdown and did not kill the
  // process.
  process->Signal(SIGTERM);
  CHECK(process->WaitForExit() == 0);
}

TEST_CASE("the picture fills the screen, and closing the window ends the program") {
  const VirtualDisplay display({.width = 1600, .height = 1000, .window_manager = true});
  const auto probe = display.Start({QELPROBE, "window", "--present_dither"});
  display.WaitForWindow("qelprobe");
  CHECK(
      display.WaitForScreen(ShowsCard({0, 0, 1600, 1000}, {0, 50, 1600, 900}), "card_fullscreen"));
  CHECK(display.CloseWindow([&] { return probe->HasExited(); }));
  // A crash would also count as having exited, so the code is checked too.
  CHECK(probe->WaitForExit() == 0);
}

TEST_CASE_METHOD(Probe, "a click on a message box releases the thread that waits for it") {
  Start({"--message=Is anybody there?"});
  REQUIRE(display.WaitForScreen(
      [](const Screenshot& screen) {
        // The card is dimmed, but its blue bar is still blue.
        return Shows({200, 300, 600, 100}, kText)(screen) && (screen.Pixel(850, 200) & 0xFF) > 0x80;
      },
      "message_box"));
  // Without this, the output awaited after the click could have come from a thread that never
  // waited.
  CHECK_FALSE(process->Output().contains("has released"));
  // The model opens a box with the same title, just to learn where its bottom left corner is.
  const std::unique_ptr<ui::ImGuiDialog> box(
      ui::ImGuiDialog::ShowMessageBox(&model.drawer, "qelprobe", ""));
  model.Settle();
  // The button is the window's last line. Its id has the dialog's address.
  const ImVec2 corner = ImGui::FindWindowByName("qelprobe")->Rect().GetBL();
  display.Click(static_cast<int>(corner.x) + 18, static_cast<int>(corner.y) - 18);
  CHECK(process->WaitForOutput("The message box has released its thread"));
  CHECK(display.WaitForScreen(kShowsOnlyCard));
}

TEST_CASE_METHOD(Probe,
                 "the console completes a variable's name, and changes take effect at once") {
  Start({});
  OpenConsole();
  display.Xdotool("type present_l");
  // Tab has to leave the field ready for the value, as "false" is typed straight after it.
  display.Xdotool("key Tab");
  display.Xdotool("type false");
  display.Xdotool("key Return");
  // Row 0 is black while the picture is letterboxed, and turns white once it is stretched to the
  // top.
  CHECK(display.WaitForScreen(Shows({0, 0, 1024, 1}, kWhite), "console"));
  display.Xdotool("type 'window_height 400\r'");
  // This point lies below the new height of 400, so black there shows that the resize is done
  // before the console is closed.
  REQUIRE(display.WaitForScreen(Shows({500, 500, 1, 1}, 0)));
  display.Xdotool("key F10");
  CHECK(display.WaitForScreen(ShowsCard(kScreen, {0, 0, 1024, 400})));
}

TEST_CASE_METHOD(Probe, "what the settings overlay saves is there at the next start") {
  const std::string config = "--config=" + (folder.path() / "probe.toml").string();
  const auto wait_for = [&](Rectangle area, u32 color, const char* name = "") {
    REQUIRE(display.WaitForScreen(Shows(area, color), name));
  };
  // Hides the member of the same name, which identifies the X window.
  const char* const window = "Settings##qel";
  const ImGuiFixture::Path search = {window, "##search"};
  // Types into both, so that the model filters its list alike and its rows are where the program's
  // are. The model replaces its old text; in the program, the field must be empty or selected
  // beforehand.
  const auto type_name = [&](const std::string& name) {
    display.Xdotool("type " + name);
    model.Click(search);
    model.SelectAll();
    model.Type(name);
  };
  Start({config});
  display.Xdotool("key F1");
  model.Press(ui::VirtualKey::kF1);
  wait_for({300, 66, 1, 1}, kActiveTitle);
  Click(search);
  WaitForCaret(search);
  // ImGui handles these in order, over as many frames as it takes.
  type_name("present_letterbox");
  Click({window, "##cvars", "present_letterbox", "##v"});
  wait_for({0, 0, 1024, 1}, kWhite);
  Click(search);
  const Rectangle text = TextOf(search);
  // Looks for the selection's green, which must exceed red by more than 0x28. White and the grey
  // of text do not pass: 0xE6 is less than 0xE3 + 0x28.
  const auto shows_selection = [&] {
    return display.Capture().Count(
               text, [](u32 pixel) { return (pixel >> 8 & 0xFF) > (pixel >> 16) + 0x28; }) > 0;
  };
  // The field takes shortcuts only some frames after the click, so an early one is lost.
  REQUIRE(WaitUntil([&] {
    display.Xdotool("key ctrl+a");
    return WaitUntil(shows_selection, std::chrono::seconds(3));
  }));
  type_name("bind_debug");
  Click({window, "##cvars", "bind_debug_overlay", "Rebind##v"});
  display.Xdotool("key Control_R");
  Click({window, "Save to config"});
  REQUIRE(process->WaitForOutput("Saved config"));

  // The old process has to be gone first, or the next start could find its window instead of the
  // new one.
  process.reset();
  Start({config, "--fps=50"});
  // The card covers the whole screen from the start, because letterboxing was saved as off.
  REQUIRE(display.WaitForScreen(ShowsCard(kScreen, kScreen)));
  // Bound with the right Ctrl key but pressed with the left: the binding does not tell them apart.
  display.Xdotool("key Control_L");
  wait_for({20, 12, 200, 10}, kText, "debug");
}

TEST_CASE_METHOD(Probe, "achievements are listed with their icons, and their toasts come in turn") {
  // Each icon is a single colour that the card does not have.
  constexpr u32 kIcons[] = {0x616263, 0x646566, 0x676869};
  std::string list;
  for (int i = 0; i < 3; ++i) {
    // A one-pixel binary PPM despite the file's name. The second icon takes "def", which is the
    // colour 0x646566.
    folder.Write(fmt::format("icons/{}.png", i + 1),
                 "P6 1 1 255\n" + std::string("abcdefghi", 9).substr(i * 3, 3));
    list +=
        fmt::format("[[achievements]]\nid = {0}\nimage_id = {0}\nlabel = 'Number {0}'\n", i + 1);
  }
  folder.Write("achievements.toml", list);
  Start({"--metadata=" + folder.path().string()});
  OpenConsole();
  // The three unlocks arrive in one go, so the toasts have to queue for the same spot, where the
  // loop below awaits their colours in order.
  display.Xdotool("type 'unlock 1\runlock 2\runlock 3\r'");
  for (const u32 icon : kIcons)
    CHECK(display.WaitForScreen(Shows({700, 700, 1, 1}, icon), "toast"));
  // Closes the console and opens the list.
  display.Xdotool("key F10 F2");
  CHECK(display.WaitForScreen(
      [&](const Screenshot& screen) {
        // One column through the icons must hold 44 pixels of each colour in the same screenshot,
        // so all three are drawn at full height at once.
        return std::ranges::all_of(
            kIcons, [&](u32 icon) { return screen.Count({220, 100, 1, 300}, icon) == 44; });
      },
      "achievements"));
}

}  // namespace
