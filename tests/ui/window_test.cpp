/*
 * Drives a fake window through opening, closing, key events, mouse capture and size settings, and
 * compares the results with exact expectations. The listeners of a fixture append to one shared
 * log, so a single string shows which events came and in what order across listeners. An action
 * stored in a listener runs inside its callback, which lets a test change or delete the window in
 * the middle of a walk. Catch2 builds a new fixture for each section it runs, so sections do not
 * affect each other.
 */
#include <catch2/catch_test_macros.hpp>
#include <functional>
#include <map>

#include "ui/fakes.h"

namespace {

using namespace qel;
using namespace qel::ui;

// Writes its name and each event to a shared log, and runs the action set for that event.
struct Listener : WindowListener, WindowInputListener {
  Listener(std::string name, std::string& log) : name(std::move(name)), log(log) {}

  void Note(const std::string& event) {
    log += name + event + " ";
    // Extracting takes the action out of the map before it runs, so it runs once, even if it
    // causes the same event again.
    if (const auto action = on.extract(event)) action.mapped()();
  }
  void OnOpened(UISetupEvent&) override { Note("Opened"); }
  void OnDpiChanged(UISetupEvent&) override { Note("Dpi"); }
  void OnResize(UISetupEvent&) override { Note("Resize"); }
  void OnGotFocus(UISetupEvent&) override { Note("Focus"); }
  void OnLostFocus(UISetupEvent&) override { Note("Blur"); }
  void OnClosing(UIEvent&) override { Note("Closing"); }
  bool OnCloseRequested(UIEvent&) override {
    Note("Asked");
    return agrees;
  }
  void OnKeyDown(KeyEvent& event) override {
    // Set before the note, so an action run for this event finds the flag already in place.
    event.set_handled(handles_keys);
    Note("");
  }

  const std::string name;
  std::string& log;
  std::map<std::string, std::function<void()>> on;
  bool agrees = true;
  bool handles_keys = false;
};

struct Fixture {
  std::string PressKey() {
    log.clear();
    window->Key(VirtualKey::kA, true);
    return log;
  }

  std::string log;
  Listener a{"a", log}, b{"b", log}, c{"c", log}, d{"d", log};
  ConsoleAppContext context;
  test::FakePresenter presenter;
  // Declared last and so destroyed first, while the listeners, presenter and context still exist.
  std::unique_ptr<test::FakeWindow> window = std::make_unique<test::FakeWindow>(context);
};

TEST_CASE_METHOD(Fixture, "a window tells its listeners of its life, and may be vetoed") {
  window->AddListener(&a);
  // Adding a listener twice registers it once: each event below is logged a single time.
  window->AddListener(&a);
  window->SetPresenter(&presenter);
  REQUIRE(window->Open());
  CHECK(presenter.connects == 1);
  a.agrees = false;
  window->UserCloses();
  CHECK(window->phase() == Window::Phase::kOpen);
  a.agrees = true;
  window->UserCloses();
  CHECK(log == "aOpened aDpi aResize aFocus aAsked aAsked aBlur aClosing ");
  CHECK(presenter.disconnects == 1);
  CHECK(window->GetActualPhysicalWidth() == 0);
}

TEST_CASE_METHOD(Fixture, "listeners that come and go during a walk disturb no other") {
  for (Listener* listener : {&a, &b, &c}) window->AddListener(listener);
  a.on["Opened"] = [&] { window->RemoveListener(&a); };
  // Runs before c's turn, so c hears nothing, while d, added during the walk, still gets this
  // event.
  b.on["Opened"] = [&] {
    window->RemoveListener(&c);
    window->AddListener(&d);
  };
  window->Open();
  CHECK(log.starts_with("aOpened bOpened dOpened bDpi dDpi "));

  log.clear();
  b.on["Asked"] = [&] { window->RemoveListener(&d); };
  window->UserCloses();
  CHECK(log == "bAsked bBlur bClosing ");
}

TEST_CASE_METHOD(Fixture, "a listener may delete the window") {
  window->AddListener(&a);
  window->AddListener(&b);
  window->SetPresenter(&presenter);
  SECTION("while it opens") {
    // The walk stops at once: b gets no resize, the presenter is never connected, and Open still
    // returns true.
    a.on["Resize"] = [&] { window.reset(); };
    CHECK(window->Open());
    CHECK(log.ends_with("bDpi aResize "));
    CHECK(presenter.connects == 0);
  }
  SECTION("while it closes") {
    a.on["Blur"] = [&] { window.reset(); };
    window->Open();
    window->UserCloses();
    CHECK(log.ends_with("bAsked aBlur "));
    CHECK(presenter.disconnects == 1);
  }
}

TEST_CASE_METHOD(Fixture, "closing inside a key event ends the walk, and reopening waits for it") {
  window->AddInputListener(&a, 1);
  window->AddInputListener(&b, 0);
  window->Open();
  a.on[""] = [&] {
    window->RequestClose();
    // Open returns true here, but the phase stays kClosedIterating until the key walk has ended.
    CHECK(window->Open());
    CHECK(window->phase() == Window::Phase::kClosedIterating);
  };
  CHECK(PressKey() == "a ");
  CHECK(window->phase() == Window::Phase::kClosed);
}

TEST_CASE_METHOD(Fixture, "input goes down the z-orders until it is handled") {
  window->Open();
  window->AddInputListener(&a, 5);
  window->AddInputListener(&b, 5);
  window->AddInputListener(&c, 1);
  // The latest listener at a z-order goes first, so b precedes a. Adding a again does not move it
  // ahead of b.
  window->AddInputListener(&a, 5);
  CHECK(PressKey() == "b a c ");

  SECTION("handled") {
    a.handles_keys = true;
    CHECK(PressKey() == "b a ");
  }
  SECTION("a listener added below gets the current event") {
    b.on[""] = [&] { window->AddInputListener(&d, 4); };
    CHECK(PressKey() == "b a d c ");
  }
  SECTION("one added at the same z-order does not") {
    // The new listener lands in front of b, where the walk has already been, so only the next
    // press reaches it.
    b.on[""] = [&] { window->AddInputListener(&d, 5); };
    CHECK(PressKey() == "b a c ");
    CHECK(PressKey() == "d b a c ");
  }
  SECTION("removal") {
    b.on[""] = [&] {
      window->RemoveInputListener(&b);
      window->RemoveInputListener(&c);
    };
    CHECK(PressKey() == "b a ");
  }
}

TEST_CASE_METHOD(Fixture, "mouse captures nest") {
  window->Open();
  window->ReleaseMouse();
  for (int i = 0; i < 3; ++i) window->CaptureMouse();
  // The first release had no capture to undo and is not owed later. Of the three captures, the
  // third release ends the last, and a fourth changes nothing.
  for (const int releases : {0, 0, 1, 1}) {
    window->ReleaseMouse();
    CHECK(window->releases == releases);
  }
}

TEST_CASE("a new window's size comes from its own settings, the preset, or the video mode") {
  // A zero in either dimension discards both: 0 by 900 yields to the preset. A size that is too
  // large is cut to 8192.
  const struct {
    const char *width, *height, *resolution;
    u32 expected_width, expected_height;
  } cases[] = {
      {"0", "0", "", 1280, 720},         {"800", "600", "4K", 800, 600},
      {"0", "900", "1080p", 1920, 1080}, {"0", "0", "-1920 X 1200", 1920, 1200},
      {"0", "0", "FullHD", 1280, 720},   {"0", "0", "0x1080", 1280, 720},
      {"0", "0", "99999x10", 8192, 10},
  };
  for (const auto& row : cases) {
    const test::ScopedFlag flags[] = {
        {"window_width", row.width}, {"window_height", row.height}, {"resolution", row.resolution}};
    u32 width, height;
    Window::ResolveConfiguredLogicalSize(width, height);
    CAPTURE(row.resolution);
    CHECK(std::pair(width, height) == std::pair(row.expected_width, row.expected_height));
  }
}

}  // namespace
