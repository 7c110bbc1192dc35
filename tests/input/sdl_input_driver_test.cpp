/*
 * Tests the SDL gamepad driver with SDL's virtual joysticks, and the helpers that derive
 * keystrokes and subtypes from gamepad data. SDL notices attached pads and changed buttons while
 * its events are pumped, so the tests with pads pump before they look, directly or by running the
 * pump that a driver query queues for the UI thread. The driver starts SDL when it gets a window
 * and stops it when the window closes or the driver is destroyed.
 */
#include "input/sdl/sdl_input_driver.h"

#include <qel/input/input_system.h>
#include <qel/status.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "input/sdl/gamepad_traits.h"
#include "temp_dir.h"
#include "ui/fakes.h"
#include "virtual_pad.h"

namespace {

using namespace qel;
using namespace qel::input;
using namespace qel::input::sdl;

constexpr DeviceId kFirst{1};

struct Fixture {
  Fixture() {
    // Hides the machine's real gamepads; virtual ones have no vendor or product.
    SDL_SetHint(SDL_HINT_GAMECONTROLLER_IGNORE_DEVICES_EXCEPT, "0x0000/0x0000");
    window.Open();
    driver->set_is_active_callback([this] { return active; });
    // This starts SDL, so the hint has to be set before, and virtual pads can be attached only
    // afterwards.
    driver->OnWindowAvailable(&window);
  }
  static SDL_JoystickID Attach() {
    const SDL_VirtualJoystickDesc desc = test::DescribeVirtualPad();
    return SDL_AttachVirtualJoystick(&desc);
  }
  std::vector<u64> Ids() {
    SDL_PumpEvents();
    std::vector<DeviceInfo> devices;
    driver->EnumerateDevices(devices);
    std::vector<u64> ids;
    for (const DeviceInfo& device : devices) ids.push_back(u64(device.id));
    return ids;
  }
  // The first query's request for a pump brings in the events that the second reports.
  X_INPUT_STATE Poll() {
    X_INPUT_STATE state;
    // No device is needed to ask for a pump, and kNone leaves kFirst's queued keystrokes for the
    // test to read.
    driver->GetDeviceKeystroke(DeviceId::kNone, 0, &unused_keystroke);
    context.ExecutePendingFunctionsFromUIThread();
    REQUIRE(driver->GetDeviceState(kFirst, &state) == 0);
    return state;
  }

  bool active = true;
  X_INPUT_KEYSTROKE unused_keystroke;
  ui::ConsoleAppContext context;
  test::FakeWindow window{context};
  std::unique_ptr<SDLInputDriver> driver = std::make_unique<SDLInputDriver>(nullptr, 0);
};

TEST_CASE_METHOD(Fixture, "each SDL gamepad is one device, with an id that is never reused") {
  const SDL_JoystickID first = Attach();
  Attach();
  // A repeated announcement of the same pad must not make a second device.
  SDL_Event again = {.gdevice = {.type = SDL_EVENT_GAMEPAD_ADDED, .which = first}};
  SDL_PushEvent(&again);
  CHECK(Ids() == std::vector<u64>{1, 2});
  SDL_DetachVirtualJoystick(first);
  // Gets id 3 and not the freed 1, so an old id does not lead to another pad.
  Attach();
  CHECK(Ids() == std::vector<u64>{2, 3});

  // This queues a pump, which must be harmless afterwards.
  CHECK(driver->GetDeviceState(kFirst, nullptr) == error::kDeviceNotConnected);
  SECTION("the window closes while the guest polls") {
    window.RequestClose();
    CHECK(Ids().empty());
    CHECK(driver->GetDeviceState(DeviceId{2}, nullptr) == error::kDeviceNotConnected);
  }
  SECTION("the driver goes before the window") {
    driver.reset();
    window.RequestClose();
  }
  // In both sections the late pump must not start SDL's gamepad subsystem again.
  context.ExecutePendingFunctionsFromUIThread();
  CHECK(!SDL_WasInit(SDL_INIT_GAMEPAD));
}

TEST_CASE_METHOD(Fixture, "an SDL gamepad's events become its state") {
  const SDL_JoystickID id = Attach();
  REQUIRE(Ids().size() == 1);
  SDL_Joystick* joystick = SDL_GetJoystickFromID(id);
  const u32 packet = Poll().packet_number;
  // The guide button is kept from the game, so the state and its packet number stay the same.
  SDL_SetJoystickVirtualButton(joystick, SDL_GAMEPAD_BUTTON_GUIDE, true);
  CHECK(Poll().packet_number == packet);

  SDL_SetJoystickVirtualButton(joystick, SDL_GAMEPAD_BUTTON_NORTH, true);
  // SDL's vertical axes grow downwards, so they are turned over: -32768 becomes 32767 and 32767
  // becomes -32768. Plain negation of -32768 would not fit in 16 bits.
  SDL_SetJoystickVirtualAxis(joystick, SDL_GAMEPAD_AXIS_LEFTY, -32768);
  SDL_SetJoystickVirtualAxis(joystick, SDL_GAMEPAD_AXIS_RIGHTY, 32767);
  SDL_SetJoystickVirtualAxis(joystick, SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 32767);
  X_INPUT_STATE state = Poll();
  CHECK(state.packet_number == packet + 1);
  CHECK((state.gamepad.buttons == button::kY && state.gamepad.left_trigger == 255));
  CHECK((state.gamepad.thumb_ly == 32767 && state.gamepad.thumb_ry == -32768));
  X_INPUT_KEYSTROKE keystroke;
  CHECK(driver->GetDeviceKeystroke(kFirst, 0, &keystroke) == 0);
  CHECK((keystroke.virtual_key == 0x5803 && keystroke.flags == 1));

  active = false;
  // An inactive driver reports a neutral pad, and going neutral is a change with its own packet
  // number.
  state = Poll();
  CHECK((state.packet_number == packet + 2 && state.gamepad.buttons == 0));

  X_INPUT_CAPABILITIES caps;
  REQUIRE(driver->GetDeviceCapabilities(kFirst, 0, &caps) == 0);
  CHECK((caps.gamepad.buttons == 0xF3FF && caps.flags == 0));
  const X_INPUT_VIBRATION vibration = {1, 1};
  CHECK(driver->SetDeviceVibration(kFirst, &vibration) == error::kFunctionFailed);  // no motors
}

TEST_CASE_METHOD(Fixture, "a dialog sees presses that are over before it looks, in their order") {
  const SDL_JoystickID id = Attach();
  REQUIRE(Ids().size() == 1);
  SDL_Joystick* joystick = SDL_GetJoystickFromID(id);
  const auto happen = [&] {
    for (const auto button : {SDL_GAMEPAD_BUTTON_DPAD_RIGHT, SDL_GAMEPAD_BUTTON_SOUTH}) {
      for (const bool down : {true, false}) {
        SDL_SetJoystickVirtualButton(joystick, button, down);
        SDL_PumpEvents();
        (void)driver->GetDeviceState(kFirst, nullptr);  // the game looks, too
      }
    }
  };
  const auto seen = [&] {
    std::vector<X_INPUT_GAMEPAD> states;
    driver->TakeRecentStates(kFirst, states);
    std::vector<int> buttons;
    for (const X_INPUT_GAMEPAD& state : states) buttons.push_back(state.buttons);
    return buttons;
  };
  // Empties what the driver has kept so far, so the next call returns only what happen() did.
  seen();
  happen();
  // Four changes, then the current state once more. The game's own queries in between take nothing
  // away.
  CHECK(seen() == std::vector<int>{button::kDpadRight, 0, button::kA, 0, 0});
  CHECK(seen() == std::vector<int>{0});
  active = false;  // an overlay takes the input
  happen();
  CHECK(seen().empty());
  active = true;
  // What happened under the overlay is not delivered afterwards, only the current state.
  CHECK(seen() == std::vector<int>{0});
}

TEST_CASE_METHOD(Fixture, "a gamepad shows its player's number, also after another was replaced") {
  InputSystem system(nullptr);
  system.AddDriver(std::move(driver));
  system.SetDeviceAssignment(std::make_unique<SlotAssignment>());
  const auto shown_number = [&](SDL_JoystickID id) {
    SDL_PumpEvents();
    (void)system.GetState(0, nullptr);
    return SDL_GetGamepadPlayerIndexForID(id);
  };
  const SDL_JoystickID first = Attach();
  const SDL_JoystickID second = Attach();
  CHECK((shown_number(first) == 0 && shown_number(second) == 1));
  SDL_DetachVirtualJoystick(first);
  CHECK(shown_number(second) == 1);
  CHECK(shown_number(Attach()) == 0);
  CHECK(shown_number(second) == 1);
  system.Shutdown();
}

TEST_CASE("the mappings file's fate is logged") {
  const test::TempDir folder;
  folder.Write("one.txt", "03000000123400005678000000000000,Pad,a:b0,platform:Linux,\n");
  // A name of 300 characters exceeds the usual limit of 255, so that path fails in another way
  // than a missing file.
  const std::pair<std::string, const char*> cases[] = {
      {"one.txt", "loaded 1 mappings"},
      {"missing.txt", "does not exist"},
      {std::string(300, 'x'), "error loading file"},
  };
  for (const auto& [file, message] : cases) {
    CAPTURE(message);
    // Set before the fixture, which makes the driver read the file. A failure to load it does not
    // keep the driver from starting.
    const test::ScopedFlag flag("hid_mappings_file", (folder.path() / file).string());
    const test::CapturedLog log;
    const Fixture fixture;
    CHECK(std::ranges::any_of(log.Messages(), [&](auto& line) { return line.contains(message); }));
    CHECK(log.Messages().back() == "SDL input driver initialized successfully");
  }
}

TEST_CASE("a pad's changes become keystrokes, and the last press repeats") {
  const X_INPUT_GAMEPAD a = {.buttons = button::kA | button::kGuide};
  const X_INPUT_GAMEPAD diagonal = {.thumb_lx = 19969, .thumb_ly = 19969};
  const X_INPUT_GAMEPAD below_thresholds = {0, 31, 31, 19968, -19969, 0, 0};
  // A is pressed at 0 and repeats once more than 400 ms have passed, at 401, then after more than
  // 100, at 502. One call returns one keystroke, so at 900 A's release comes first and the stick's
  // press on the second call. The thresholds are not symmetrical: 19969 is a deflection, -19969 is
  // not yet, and -19970 is. Guide makes no keystroke.
  const struct {
    u32 time;
    X_INPUT_GAMEPAD pad;
    int key, flags;
  } steps[] = {
      {0, a, 0x5800, 1},
      {400, a, 0, 0},
      {401, a, 0x5800, 5},
      {501, a, 0, 0},
      {502, a, 0x5800, 5},
      {900, diagonal, 0x5800, 2},
      {900, diagonal, 0x5825, 1},
      {901, below_thresholds, 0x5825, 2},
      {2000, below_thresholds, 0, 0},
      {2000, {.thumb_rx = -19970}, 0x5833, 1},
  };
  KeystrokeGenerator generator;
  for (const auto& [time, pad, key, flags] : steps) {
    CAPTURE(time, key);
    const auto keystroke = generator.Next(pad, time).value_or(X_INPUT_KEYSTROKE{});
    CHECK((keystroke.virtual_key == key && keystroke.flags == flags));
  }
}

TEST_CASE("a gamepad's name can give away its subtype") {
  // The longer match wins, as this name also contains the word that gives 3 below. Case is
  // ignored.
  CHECK(ClassifyXInputSubType(SDL_JOYSTICK_TYPE_GAMEPAD, "Big Arcade Pad") == 19);
  CHECK(ClassifyXInputSubType(SDL_JOYSTICK_TYPE_GAMEPAD, "ARCADE thing") == 3);
  // The name does not override a more specific type, so the drum kit stays 8, and with an unknown
  // type it is not used either.
  CHECK(ClassifyXInputSubType(SDL_JOYSTICK_TYPE_DRUM_KIT, "guitar") == 8);
  CHECK(ClassifyXInputSubType(SDL_JOYSTICK_TYPE_UNKNOWN, "guitar") == 1);
}

}  // namespace
