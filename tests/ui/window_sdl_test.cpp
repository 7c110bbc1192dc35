/*
 * Runs the SDL window and its application context against a real X server on a virtual display.
 * The fixture listens to its own window and records what arrives, while tests push SDL events,
 * call handlers directly or change the window, then let the main loop run and compare the records
 * with SDL's own state. Events pushed on the UI thread can be handled during the push, those from
 * other threads wait for the loop, and several tests depend on that difference.
 */
#include "ui/window_sdl.h"

#include <fmt/format.h>
#include <qel/ui/overlay/debug_overlay.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>

#include "app/game_window.h"
#include "captured_log.h"
#include "ui/fakes.h"
#include "virtual_display.h"

namespace {

using namespace qel;
using namespace qel::ui;

struct Fixture : WindowListener, WindowInputListener {
  // DISPLAY must name the virtual display before the context is initialized, since that is when
  // SDL connects to the X server.
  explicit Fixture(const test::VirtualDisplay::Options& options = {}) : display(options) {
    ::setenv("DISPLAY", display.name().c_str(), true);
    REQUIRE(context.Initialize());
    window = Window::Create(context, "test");
    window->AddListener(this);
    window->AddInputListener(this, 0);
  }

  // Runs the loop until the events queued so far have been handled, and quits.
  void HandleQueuedEvents() {
    context.CallInUIThreadDeferred([this] { context.QuitFromUIThread(); });
    CHECK(context.RunMainMessageLoop() == 0);
  }
  // Leaves only the events that the test causes.
  void OpenQuietly() {
    // Waits for the window to settle before exposure events are switched off, because a stray one
    // could add a paint that the test did not ask for.
    REQUIRE(window->Open());
    SDL_SyncWindow(sdl_window());
    SDL_SetEventEnabled(SDL_EVENT_WINDOW_EXPOSED, false);
  }
  SDL_Window* sdl_window() const {
    return static_cast<SDL_Window*>(window->GetNativeWindowHandle());
  }
  bool Logged(std::string_view text) const {
    return std::ranges::any_of(log.Messages(),
                               [&](auto& message) { return message.contains(text); });
  }

  bool OnCloseRequested(UIEvent&) override {
    ++close_requests;
    return agrees_to_close;
  }
  // Ends the main loop when the window closes, so a test can run it until then.
  void OnClosing(UIEvent&) override { context.QuitFromUIThread(); }
  void OnKeyChar(KeyEvent& event) override {
    // For this event the key field carries a UTF-16 code unit instead of a virtual key.
    characters += static_cast<char16_t>(event.virtual_key());
  }
  void OnMouseDown(MouseEvent& event) override {
    events.push_back(fmt::format("button {}", static_cast<int>(event.button())));
  }
  void OnMouseWheel(MouseEvent& event) override {
    events.push_back(fmt::format("wheel {} {} at {} {}", event.scroll_x(), event.scroll_y(),
                                 event.x(), event.y()));
  }
  void OnFileDrop(FileDropEvent& event) override { events.push_back(event.path().string()); }
  void OnMinimized(UIEvent&) override { events.push_back("minimized"); }
  void OnRestored(UIEvent&) override { events.push_back("restored"); }

  // The order matters for teardown: the window goes first, then the presenter it may point to,
  // then the context it was created from, and the display after them.
  const test::CapturedLog log;
  const test::VirtualDisplay display;
  const test::ScopedFlag driver{"video_driver", "x11"};
  SDLWindowedAppContext context;
  test::FakePresenter presenter;
  std::unique_ptr<Window> window;
  bool agrees_to_close = true;
  int close_requests = 0;
  std::u16string characters;
  std::vector<std::string> events;
};

TEST_CASE("scancodes become virtual keys") {
  // The pairs take both ends of each run, where a range that is off by one would show: 4 and 29
  // are A and Z, 0x41 and 0x5A. Zero is a case of its own, because its scancode follows 9 while
  // its virtual key precedes 1. The last four have no virtual key and must give 0.
  const std::pair<int, int> cases[] = {
      {4, 0x41},   {29, 0x5A},  {30, 0x31}, {38, 0x39}, {39, 0x30}, {58, 0x70}, {69, 0x7B},
      {104, 0x7C}, {115, 0x87}, {89, 0x61}, {97, 0x69}, {98, 0x60}, {88, 0x0D}, {46, 0xBB},
      {228, 0x11}, {231, 0x5C}, {50, 0},    {100, 0},   {116, 0},   {258, 0}};
  for (const auto& [scancode, key] : cases) {
    CHECK(static_cast<int>(TranslateSDLScancode(static_cast<SDL_Scancode>(scancode))) == key);
  }
}

TEST_CASE_METHOD(Fixture, "paint requests are queued once until they are handled") {
  OpenQuietly();
  window->SetPresenter(&presenter);
  // With no buffer, peeking just counts the matching events and leaves them in the queue.
  const auto queued = [&] {
    const u32 type = context.paint_event_type();
    return SDL_PeepEvents(nullptr, 0, SDL_PEEKEVENT, type, type);
  };
  window->RequestPaint();
  // The temporary thread is joined at once, so both requests have been made before the count.
  std::jthread([&] { window->RequestPaint(); });
  CHECK(queued() == 1);
  HandleQueuedEvents();
  CHECK(presenter.paints.size() == 1);
  // Handling the event must also clear the pending state, or this request would be dropped and the
  // window would never paint again.
  window->RequestPaint();
  CHECK(queued() == 1);
}

TEST_CASE_METHOD(Fixture, "ImGui copies to and pastes from the system's clipboard") {
  OpenQuietly();
  // Creates the ImGui context that the clipboard calls below work on.
  ImGuiDrawer drawer(window.get(), 0);
  REQUIRE(SDL_SetClipboardText("from outside"));
  CHECK(ImGui::GetClipboardText() == std::string("from outside"));
  ImGui::SetClipboardText("from a field");
  // SDL hands over ownership of this copy, which must be released with SDL_free.
  const std::unique_ptr<char, void (*)(void*)> text(SDL_GetClipboardText(), SDL_free);
  CHECK(text.get() == std::string("from a field"));
}

TEST_CASE_METHOD(Fixture, "a quit event behind a paint event goes first") {
  OpenQuietly();
  window->SetPresenter(&presenter);
  // From another thread, or the event watch would handle it at once.
  std::jthread([] {
    SDL_Event quit = {.type = SDL_EVENT_QUIT};
    SDL_PushEvent(&quit);
  });
  // The quit closes the window, OnClosing then ends the loop, and the paint request that was
  // queued earlier is never carried out.
  CHECK(context.RunMainMessageLoop() == 0);
  CHECK(presenter.paints.empty());
}

TEST_CASE_METHOD(Fixture, "quit events on the UI thread are handled at once, and only once") {
  OpenQuietly();
  // Refusing keeps the window open, so that the second quit still has something to ask.
  agrees_to_close = false;
  SDL_Event quit = {.type = SDL_EVENT_QUIT};
  SDL_PushEvent(&quit);
  SDL_PushEvent(&quit);
  // Both requests were answered inside SDL_PushEvent, before the loop has run. The count must stay
  // at 2 afterwards, although the loop then gets to see the queue.
  CHECK(close_requests == 2);
  HandleQueuedEvents();
  CHECK(close_requests == 2);
}

TEST_CASE_METHOD(Fixture, "text arrives by character, and never from beyond its end") {
  OpenQuietly();
  // On the heap and of the exact size, for AddressSanitizer.
  const std::string_view text = "a\xC3\xA9\xE3\x81\x82\xF0\x9F\x98\x80\xE3";
  // The array starts out zeroed, so the extra byte is the terminator, and a decoder that trusts
  // the final lead byte would read past the allocation.
  const auto copy = std::make_unique<char[]>(text.size() + 1);
  std::ranges::copy(text, copy.get());
  static_cast<WindowSDL&>(*window).HandleTextInputEvent(
      {.text = {.type = SDL_EVENT_TEXT_INPUT, .text = copy.get()}});
  // The four byte character does not fit into one UTF-16 unit and becomes a single U+FFFD, as does
  // the cut-off one.
  CHECK(characters == u"a\u00E9\u3042\uFFFD\uFFFD");
}

TEST_CASE_METHOD(Fixture, "buttons, the wheel, dropped files and minimizing reach the listeners") {
  OpenQuietly();
  // The events carry the window's id, by which they are matched to the window.
  const SDL_WindowID id = SDL_GetWindowID(sdl_window());
  for (SDL_Event event : std::initializer_list<SDL_Event>{
           {.button = {.type = SDL_EVENT_MOUSE_BUTTON_DOWN,
                       .windowID = id,
                       .button = SDL_BUTTON_RIGHT}},
           {.wheel = {.type = SDL_EVENT_MOUSE_WHEEL,
                      .windowID = id,
                      .x = 0.5f,
                      .y = -2,
                      .mouse_x = 3,
                      .mouse_y = 4}},
           {.drop = {.type = SDL_EVENT_DROP_FILE, .windowID = id, .data = "/a/disc"}},
           {.window = {.type = SDL_EVENT_WINDOW_MINIMIZED, .windowID = id}},
           {.window = {.type = SDL_EVENT_WINDOW_RESTORED, .windowID = id}}}) {
    REQUIRE(SDL_PushEvent(&event));
  }
  HandleQueuedEvents();
  // The wheel counts 120 units per notch: 0.5 becomes 60, and -2 becomes -240. The order of the
  // list is the order of the pushes.
  CHECK(events == std::vector<std::string>{
                      fmt::format("button {}", static_cast<int>(MouseEvent::Button::kRight)),
                      "wheel 60 -240 at 3 4", "/a/disc", "minimized", "restored"});
}

TEST_CASE_METHOD(Fixture, "an open window changes its title, and centers and locks the pointer") {
  OpenQuietly();
  window->SetTitle("renamed");
  CHECK(SDL_GetWindowTitle(sdl_window()) == std::string("renamed"));
  u32 width, height;
  REQUIRE(window->GetDisplayPixelSize(width, height));
  CHECK((width == 1024 && height == 768));

  i32 x, y;
  // x and y receive the point the pointer was moved to, half the physical size, rounded down.
  REQUIRE(window->WarpMouseToCenter(x, y));
  CHECK(u32(x) == window->GetActualPhysicalWidth() / 2);
  CHECK(u32(y) == window->GetActualPhysicalHeight() / 2);
  for (const bool relative : {true, false}) {
    // The result is the mode now in effect, not success, so false is right when switching off.
    CHECK(window->SetRelativeMouseMode(relative) == relative);
    CHECK(SDL_GetWindowRelativeMouseMode(sdl_window()) == relative);
  }
}

TEST_CASE_METHOD(Fixture, "a request for a window that the X server has destroyed is ignored") {
  OpenQuietly();
  const Sint64 id = SDL_GetNumberProperty(SDL_GetWindowProperties(sdl_window()),
                                          SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0);
  // Destroys the window behind SDL's back, so the title request names a window that no longer
  // exists. Xlib's default handler would end the process on such an error, so reaching the end of
  // the test is the check. The error arrives asynchronously, which is why the loop runs once more.
  display.Xdotool(fmt::format("windowclose {}", id));
  window->SetTitle("late");
  HandleQueuedEvents();
}

TEST_CASE_METHOD(Fixture, "a monitor that does not exist is a warning") {
  // Set before opening, because the window picks its display then. A number that is out of range
  // must not make Open fail.
  window->SetMonitor(3);
  CHECK(window->Open());
  CHECK(Logged("monitor cvar is 3 but only 1 display(s) present; using default"));
}

TEST_CASE_METHOD(Fixture, "exclusive fullscreen takes the mode nearest to the resolution setting") {
  // The display has the one mode 1024 x 768.
  const struct {
    const char *exclusive, *resolution;
    bool gets_mode;
  } cases[] = {{"true", "", true},
               {"false", "", false},
               {"true", "480p", true},
               {"true", "4k", false},
               {"true", "junk", true}};
  REQUIRE(window->Open());
  for (const auto& row : cases) {
    // The flags hold until the end of the round, and RefreshFullscreen has to be called for the
    // window to pick them up.
    const test::ScopedFlag flags[] = {{"fullscreen_exclusive", row.exclusive},
                                      {"resolution", row.resolution}};
    window->RefreshFullscreen();
    CAPTURE(row.exclusive, row.resolution);
    CHECK((SDL_GetWindowFullscreenMode(sdl_window()) != nullptr) == row.gets_mode);
  }
  CHECK(Logged("Exclusive fullscreen mode 1024x768 @ "));
  CHECK(Logged("has no mode near 3840x2160: staying borderless"));
}

// On X11 the window manager grants fullscreen and restores sizes, so tests of those transitions
// need one running.
struct ManagedFixture : Fixture {
  ManagedFixture() : Fixture({.window_manager = true}) {}
};

TEST_CASE_METHOD(ManagedFixture,
                 "fullscreen settings apply without a freeze, and a size chosen there afterwards") {
  window->SetFullscreen(true);
  OpenQuietly();
  const auto is_fullscreen = [&] {
    // SDL updates the window's flags as it processes the server's events, so polling without
    // pumping would not see a change.
    SDL_PumpEvents();
    return (SDL_GetWindowFlags(sdl_window()) & SDL_WINDOW_FULLSCREEN) != 0;
  };
  // Requested while fullscreen, so it can only be remembered now. It takes effect after fullscreen
  // ends, as checked at the bottom.
  window->SetDesiredLogicalSize(500, 300);
  // Goes through both directions of the switch between exclusive and borderless, waiting for
  // fullscreen before each change.
  for (const char* const exclusive : {"true", "false", "true"}) {
    REQUIRE(test::WaitUntil(is_fullscreen));
    const test::ScopedFlag flag("fullscreen_exclusive", exclusive);
    const u64 start = SDL_GetTicks();
    window->RefreshFullscreen();
    CHECK(SDL_GetTicks() - start < 3000);  // SDL's time limit for a mode is 5 seconds
  }
  REQUIRE(test::WaitUntil(is_fullscreen));
  const u64 start = SDL_GetTicks();
  window->SetFullscreen(false);
  CHECK(SDL_GetTicks() - start < 3000);
  // The new size arrives as window events, so the loop has to run on each attempt.
  CHECK(test::WaitUntil([&] {
    HandleQueuedEvents();
    return window->GetActualPhysicalWidth() == 500 && window->GetActualPhysicalHeight() == 300;
  }));
}

TEST_CASE_METHOD(Fixture, "an auto-hidden cursor shows while the mouse moves") {
  window->SetCursorVisibility(Window::CursorVisibility::kAutoHidden);
  OpenQuietly();
  SDL_SetEventEnabled(SDL_EVENT_MOUSE_MOTION, false);  // the pointer enters the window
  CHECK_FALSE(SDL_CursorVisible());
  auto& sdl = static_cast<WindowSDL&>(*window);
  const u32 idle_event = context.cursor_idle_event_type();
  // Motion shows the cursor and starts the wait for the idle event.
  sdl.HandleMouseEvent({.type = SDL_EVENT_MOUSE_MOTION});
  CHECK(SDL_CursorVisible());
  REQUIRE(test::WaitUntil([&] { return SDL_HasEvent(idle_event); }));
  // Drops the first idle event, then replays it by hand after a new motion. Such a late event must
  // not hide the cursor, as the mouse has just moved; only the one that follows the second wait
  // does.
  SDL_FlushEvent(idle_event);
  sdl.HandleMouseEvent({.type = SDL_EVENT_MOUSE_MOTION});
  sdl.HandleCursorIdleEvent({});
  CHECK(SDL_CursorVisible());
  REQUIRE(test::WaitUntil([&] { return SDL_HasEvent(idle_event); }));
  HandleQueuedEvents();
  CHECK_FALSE(SDL_CursorVisible());
}

TEST_CASE_METHOD(Fixture, "an idle cursor is on a game's picture only for a dialog that needs it") {
  // Opens a window of its own beside the fixture's, which stays unopened here.
  const auto game = GameWindow::Open(context, "game");
  REQUIRE(game);
  game->window().SetPresenter(&presenter);
  test::FakeImmediateDrawer immediate_drawer;
  immediate_drawer.SetPresenter(&presenter);
  ImGuiDrawer drawer(&game->window(), 0);
  drawer.SetImmediateDrawer(&immediate_drawer);
  drawer.SetPresenter(&presenter);
  // The need for a cursor is evaluated when the window paints, so a dialog's coming or going shows
  // only after the next paint.
  const auto shows_cursor = [&] {
    static_cast<WindowSDL&>(game->window()).HandlePaintEvent();
    return SDL_CursorVisible();
  };
  // An overlay that takes no clicks must leave the cursor hidden, while the message box below
  // needs it for its button.
  const DebugOverlayDialog frame_times(&drawer, {});
  CHECK_FALSE(shows_cursor());
  std::unique_ptr<ImGuiDialog> box(ImGuiDialog::ShowMessageBox(&drawer, "", ""));
  CHECK(shows_cursor());
  // Destroying the box takes it off the drawer, and the next paint hides the cursor again.
  box.reset();
  CHECK_FALSE(shows_cursor());
}

}  // namespace
