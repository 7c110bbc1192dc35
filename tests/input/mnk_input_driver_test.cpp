/*
 * Tests the driver that turns keyboard and mouse into a pad, or in pass-through mode into a
 * keyboard. A test sends events to a fake window, which the driver listens to, and reads back
 * states, keystrokes or the window's counts of pointer captures and releases. Time is a counter
 * that the tests advance by hand. A state query may queue work for the UI thread, such as
 * capturing the pointer, which runs only when the context executes its pending functions.
 */
#include "input/mnk/mnk_input_driver.h"

#include <qel/input/input_system.h>
#include <qel/input/mnk/mouse_look.h>
#include <qel/status.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "ui/fakes.h"

namespace {

using namespace qel;
using namespace qel::input;
using mnk::MnkInputDriver;
using test::ScopedFlag;
using ui::VirtualKey;
using enum VirtualKey;
using Keystrokes = std::vector<std::array<int, 4>>;  // key, flags, character, HID usage

constexpr DeviceId kId = MnkInputDriver::kDeviceId;
constexpr VirtualKey kW{'W'}, kS{'S'}, kD{'D'};

auto ToBytes(const X_INPUT_GAMEPAD& pad) { return std::bit_cast<std::array<u8, sizeof(pad)>>(pad); }

struct MouseWindow : test::FakeWindow {
  using FakeWindow::FakeWindow;
  // x and y are a position, dx and dy a relative motion. With pointer lock the tests pass the
  // second pair, when recentering the first.
  void Move(i32 x, i32 y, float dx = 0, float dy = 0) {
    Send(&MouseWindow::OnMouseMove, ui::MouseEvent(this, {}, x, y, 0, 0, dx, dy));
  }
  void SetFocus(bool focus) {
    Receiver receiver(this);
    OnFocusUpdate(focus, receiver);
  }
  // False without pointer lock, which makes the driver fall back to warping the pointer to the
  // centre.
  bool SetRelativeMouseMode(bool enabled) override { return enabled && has_pointer_lock; }
  bool WarpMouseToCenter(i32& x, i32& y) override {
    x = 400;
    y = 300;
    return true;
  }
  bool has_pointer_lock = true;
};

struct Fixture {
  Fixture() {
    window.Open();
    driver->set_is_active_callback([this] { return active; });
    driver->OnWindowAvailable(&window);
  }
  // Mouse look is a global switch and would carry over into the next test.
  ~Fixture() { mnk::SetMouseLookActive(false); }

  X_INPUT_STATE Query() {
    X_INPUT_STATE state;
    REQUIRE(driver->GetDeviceState(kId, &state) == 0);
    context.ExecutePendingFunctionsFromUIThread();
    return state;
  }
  // As a game does once a frame.
  X_INPUT_GAMEPAD Poll() {
    now += 16;
    return Query().gamepad;
  }
  X_INPUT_GAMEPAD PollHolding(const std::vector<VirtualKey>& keys) {
    for (const VirtualKey key : keys) window.Key(key, true);
    const X_INPUT_GAMEPAD pad = Poll();
    for (const VirtualKey key : keys) window.Key(key, false);
    return pad;
  }
  Keystrokes Drain() {
    Keystrokes all;
    for (X_INPUT_KEYSTROKE k; driver->GetDeviceKeystroke(kId, 0, &k) == 0;) {
      all.push_back({k.virtual_key, k.flags, k.unicode, k.hid_code});
    }
    return all;
  }

  // Members are built in this order and destroyed in reverse: the flag is on before the driver
  // exists, and the driver goes before its window.
  const ScopedFlag enabled{"mnk_mode", "true"};
  // Static, so that the driver's clock needs no capture and does not run backwards from one test
  // to the next.
  static inline u64 now = 0;
  bool active = true;
  ui::ConsoleAppContext context;
  MouseWindow window{context};
  std::unique_ptr<MnkInputDriver> driver =
      std::make_unique<MnkInputDriver>(nullptr, 0, [] { return now; });
};

TEST_CASE_METHOD(Fixture, "the default key bindings make a pad") {
  // W and S cancel out, so only A moves the stick. Modifiers must match exactly: Shift+Up is the
  // D-pad and not the right stick, while Shift+W and Ctrl+Shift+Up are nothing.
  const std::pair<std::vector<VirtualKey>, X_INPUT_GAMEPAD> cases[] = {
      {{kW, kSpace}, {.buttons = button::kA, .thumb_ly = 32767}},
      {{kW, kS, kA}, {.thumb_lx = -32767}},
      {{kShift, kW}, {}},
      {{kUp, kRight, VirtualKey{'O'}},
       {.right_trigger = 255, .thumb_rx = 32767, .thumb_ry = 32767}},
      {{kDown, kLeft}, {.thumb_rx = -32767, .thumb_ry = -32767}},
      {{kShift, kUp}, {.buttons = button::kDpadUp}},
      {{kControl, kShift, kUp}, {}},
  };
  for (const auto& [keys, expected] : cases) {
    CAPTURE(keys);
    CHECK(ToBytes(PollHolding(keys)) == ToBytes(expected));
  }
}

TEST_CASE_METHOD(Fixture,
                 "a modifier can be a control's key, and is then no other key's modifier") {
  // Once Shift alone is bound to B, it no longer stops W from steering, but Shift+Up is still the
  // D-pad. Control remains a modifier and blocks both. A binding of Ctrl+Shift does not free
  // Shift, which still blocks W.
  const struct {
    const char* binding;
    std::vector<VirtualKey> keys;
    X_INPUT_GAMEPAD pad;
  } cases[] = {
      {"Shift", {kShift}, {.buttons = button::kB}},
      {"Control", {kControl}, {.buttons = button::kB}},
      {"Alt", {kAlt}, {.buttons = button::kB}},
      {"Shift", {kShift, kW}, {.buttons = button::kB, .thumb_ly = 32767}},
      {"Shift", {kShift, kUp}, {.buttons = button::kB | button::kDpadUp}},
      {"Shift", {kControl, kShift, kW}, {}},
      {"Ctrl+Shift", {kControl, kShift}, {.buttons = button::kB}},
      {"Ctrl+Shift", {kShift, kW}, {}},
  };
  for (const auto& [binding, keys, expected] : cases) {
    CAPTURE(binding, keys);
    const ScopedFlag bind("keybind_b", binding);
    CHECK(ToBytes(PollHolding(keys)) == ToBytes(expected));
  }
}

TEST_CASE_METHOD(Fixture, "a changed binding applies at once, and a malformed one is never down") {
  // Spaces around an entry, empty entries, the order of modifiers and the case of the key's name
  // do not matter; the case of a modifier and spaces around a plus do. An entry that cannot be
  // read is logged once, while an empty binding is valid and silent.
  const struct {
    const char* binding;
    bool is_down;
    const char* unknown_key = nullptr;
  } cases[] = {
      {"Ctrl+Alt+Home", true},
      {" F1,, Alt+Control+home ", true},
      {"Ctrl+Home", false},
      {"", false},
      {"Home,Ctrl + Alt+Home", false, "'Ctrl + Alt+Home'"},
      {"ctrl+Alt+Home", false, "'ctrl+Alt+Home'"},
      {"Ctrl+Alt+", false, "'Ctrl+Alt+'"},
      {"Ctrl+Alt+\xFF", false, "'Ctrl+Alt+"},
  };
  for (const auto& [binding, is_down, unknown_key] : cases) {
    CAPTURE(binding);
    const test::CapturedLog log;
    const ScopedFlag bind("keybind_guide", binding);
    CHECK(PollHolding({kControl, kAlt, kHome}).buttons == (is_down ? button::kGuide : 0));
    const std::vector<std::string> messages = log.Messages();
    REQUIRE(messages.size() == (unknown_key ? 1 : 0));
    if (unknown_key) CHECK(messages[0].contains(unknown_key));
  }
  const ScopedFlag bind("keybind_x", "RMB");
  window.Mouse(ui::MouseEvent::Button::kRight, true, 0, 0);
  CHECK(Poll().buttons == button::kX);
}

TEST_CASE_METHOD(Fixture, "bound keys are keystrokes, and losing the focus releases them") {
  window.Key(kSpace, true);
  // Semicolon adds no keystroke while Space is down. The releases come from the lost focus, as no
  // key-up event is sent.
  window.Key(kSemicolon, true);
  window.Key(kD, true);
  window.SetFocus(false);
  window.SetFocus(true);
  CHECK(Drain() == Keystrokes{{0x5800, 1}, {0x5822, 1}, {0x5800, 2}, {0x5822, 2}});
  CHECK(Poll().thumb_lx == 0);

  active = false;
  CHECK(PollHolding({kSpace}).buttons == 0);
  CHECK(Drain().empty());

  active = true;
  // These are 256 keystrokes, and W makes 257. The queue keeps the newest 256, so the first press
  // is gone and a release is at the front.
  for (int i = 0; i < 256; ++i) window.Key(kSpace, i % 2 == 0);
  window.Key(kW, true);
  const Keystrokes newest = Drain();
  CHECK((newest.size() == 256 && newest.front()[1] == 2 && newest.back()[0] == 0x5820));
}

TEST_CASE_METHOD(Fixture, "a menu does not get the keystrokes of the play before it") {
  window.Key(kW, true);
  window.Key(kS, true);
  CHECK(Drain() == Keystrokes{{0x5820, 1}, {0x5821, 1}});
  now += 3000;
  for (int i = 0; i < 200; ++i) PollHolding({kSpace});
  window.Key(kW, false);
  window.Key(kS, false);
  window.Key(kD, true);
  // D went down more than 1000 ms before the menu reads, so its press is dropped, as is the Space
  // tap, which is already over. W and S were reported down earlier and still get their releases,
  // before S is reported down anew.
  now += 1001;
  PollHolding({kSpace});
  window.Key(kReturn, true);
  window.Key(kS, true);
  // What the last menu saw pressed is released, and the keys that open this one are down.
  CHECK(Drain() == Keystrokes{{0x5814, 1}, {0x5820, 2}, {0x5821, 2}, {0x5821, 1}});
  window.Key(kD, false);
  window.Key(kReturn, false);
  window.Key(kD, true);
  // Exactly 1000 ms is not too long: D's press is still delivered.
  now += 1000;  // a slow frame
  window.Key(kD, false);
  CHECK(Drain() == Keystrokes{{0x5814, 2}, {0x5822, 1}, {0x5822, 2}});
}

TEST_CASE_METHOD(Fixture, "in pass-through mode the device is a keyboard") {
  const ScopedFlag passthrough("mnk_passthrough", "true");
  window.Key(kA, true);
  CHECK(window.IsTextInputActive());
  // The character joins the press before it, as 0x1001 with 'a', instead of making a keystroke of
  // its own; the repeat carries none.
  window.Character('a');
  window.Key(kA, true, true);
  window.Key(kA, false);
  window.Key(k0, true);
  window.Key(kF24, true);
  now += 5000;  // text does not expire
  CHECK(
      Drain() ==
      Keystrokes{
          {65, 0x1001, 'a', 4}, {65, 5, 0, 4}, {65, 2, 0, 4}, {48, 1, 0, 0x27}, {135, 1, 0, 0x73}});
  X_INPUT_CAPABILITIES caps;
  CHECK((driver->GetDeviceCapabilities(kId, 0, &caps) == 0 && caps.type == device_type::kKeyboard));
  CHECK(driver->GetDeviceState(kId, nullptr) == error::kDeviceNotConnected);
}

TEST_CASE_METHOD(Fixture, "the packet number changes with the state, also when an overlay opens") {
  const u32 neutral = Query().packet_number;
  window.Key(kW, true);
  const u32 walking = Query().packet_number;
  CHECK(walking != neutral);
  CHECK(Query().packet_number == walking);
  active = false;
  const X_INPUT_STATE behind_overlay = Query();
  CHECK((behind_overlay.gamepad.thumb_ly == 0 && behind_overlay.packet_number != walking));
}

TEST_CASE_METHOD(Fixture, "while a game loads, the mouse's first motion frees it for an overlay") {
  const ScopedFlag mouse("mnk_mouse", "true");
  mnk::SetMouseLookActive(true);
  Poll();
  window.Move(0, 0, 50, 0);
  CHECK(window.releases == 0);
  // The last query may have come just before the overlay.
  driver->GetDeviceState(kId, nullptr);
  active = false;
  window.Move(0, 0, 5, 0);
  // This also runs what the last query queued, which must not capture the pointer again now that
  // the overlay has it.
  context.ExecutePendingFunctionsFromUIThread();
  CHECK((window.captures == 1 && window.releases == 1));
  active = true;
  CHECK(Poll().thumb_rx == 0);
}

TEST_CASE_METHOD(Fixture, "a dialog gets the mouse, and moving it there does not steer") {
  const ScopedFlag mouse("mnk_mouse", "true");
  mnk::SetMouseLookActive(true);
  Poll();
  window.SetPointerNeeded(true);
  CHECK(PollHolding({kW}).thumb_ly > 0);
  CHECK(window.releases == 1);
  window.Move(0, 0, 50, 0);
  CHECK(Poll().thumb_rx == 0);
  window.SetPointerNeeded(false);
  Poll();
  CHECK(window.captures == 2);
}

TEST_CASE_METHOD(Fixture, "mouse look captures the pointer and steers the right stick") {
  const ScopedFlag mouse("mnk_mouse", "true"), sensitivity("mnk_sensitivity", "0.5");
  mnk::SetMouseLookActive(true);
  SECTION("with pointer lock") {
    Poll();
    // At sensitivity 0.5 a unit of motion is worth 100: -300 becomes 30000, with the sign flipped
    // because window coordinates grow downwards, and 1e9 is clamped to 32767.
    window.Move(0, 0, 1e9f, -300);
    const X_INPUT_GAMEPAD pad = Poll();
    CHECK((pad.thumb_rx == 32767 && pad.thumb_ry == 30000));
    CHECK(Query().gamepad == pad);  // in the same frame
  }
  SECTION("by recentering, whose jump is no motion") {
    window.has_pointer_lock = false;
    window.Move(400, 300);
    Poll();
    // 250 to the right of the centre gives 250 * 100 = 25000. The move back to 400 stands for the
    // warp's own event and must not count as -250.
    window.Move(650, 300);
    window.Move(400, 300);
    CHECK(Poll().thumb_rx == 25000);
  }
  CHECK(Poll().thumb_rx == 0);
  CHECK((window.captures == 1 && window.releases == 0));
  active = false;
  Poll();
  CHECK(window.releases == 1);
  CHECK(window.GetCursorVisibility() == ui::Window::CursorVisibility::kVisible);

  // The driver goes while a capture is queued and the window is open.
  active = true;
  driver->GetDeviceState(kId, nullptr);
  driver.reset();
  // Neither the queued capture nor the key event may reach the destroyed driver.
  context.ExecutePendingFunctionsFromUIThread();
  window.Key(kW, true);
  CHECK(window.captures == 1);
}

}  // namespace
