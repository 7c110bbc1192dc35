/*
 * Tests how an input system maps devices to users and merges, filters and routes their input. Most
 * tests use a fake driver whose devices are a plain map: a test edits the map, and the system
 * learns of it at a later query, when it enumerates the devices and assigns them to users. The
 * fake returns a device's id as packet number and subtype, which tells the results apart. The last
 * two tests build the default system instead, one with a window and one polled by two threads
 * without.
 */
#include <qel/input/input_system.h>
#include <qel/status.h>

#include <catch2/catch_test_macros.hpp>
#include <deque>
#include <map>
#include <thread>

#include "captured_log.h"
#include "ui/fakes.h"

namespace {

using namespace qel;
using namespace qel::input;

constexpr X_RESULT kNotConnected = error::kDeviceNotConnected;

struct FakeDriver final : InputDriver {
  struct Device {
    bool shared = false;
    X_INPUT_GAMEPAD pad{};
    X_RESULT vibration_result = 0;
    u16 motor = 0;
    std::deque<X_INPUT_KEYSTROKE> keystrokes{};
  };

  FakeDriver() : InputDriver(nullptr, 0) {}
  X_STATUS Setup() override { return 0; }
  void EnumerateDevices(std::vector<DeviceInfo>& out) override {
    for (const auto& [id, device] : devices) {
      out.push_back({.id = DeviceId{id}, .shared = device.shared});
    }
  }
  // The packet number and the subtype identify the device that answered.
  X_RESULT GetDeviceState(DeviceId id, X_INPUT_STATE* state) override {
    *state = {u32(id), devices.at(u64(id)).pad};
    return 0;
  }
  X_RESULT GetDeviceCapabilities(DeviceId id, u32, X_INPUT_CAPABILITIES* caps) override {
    *caps = FullGamepadCapabilities(0xFFFF);
    caps->sub_type = u8(id);
    return 0;
  }
  X_RESULT SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) override {
    devices.at(u64(id)).motor = vibration->left_motor_speed;
    return devices.at(u64(id)).vibration_result;
  }
  X_RESULT GetDeviceKeystroke(DeviceId id, u32, X_INPUT_KEYSTROKE* keystroke) override {
    auto& keystrokes = devices.at(u64(id)).keystrokes;
    if (keystrokes.empty()) return kErrorEmpty;
    *keystroke = keystrokes.front();
    keystrokes.pop_front();
    return 0;
  }

  std::map<u64, Device> devices;
};

struct Fixture {
  Fixture() {
    // The system takes ownership. The raw pointer and the devices reference below stay valid
    // because the system lives as long as the fixture.
    system.AddDriver(std::unique_ptr<InputDriver>(driver));
    system.SetDeviceAssignment(std::make_unique<SlotAssignment>());
  }
  X_INPUT_GAMEPAD Pad(u32 user) {
    X_INPUT_STATE state;
    REQUIRE(system.GetState(user, &state) == 0);
    return state.gamepad;
  }
  // The sum of each user's device ids.
  std::vector<u32> Owners() {
    std::vector<u32> owners;
    // Runs one past the last user, so the fifth entry shows that an index out of range gets no
    // device.
    for (u32 user = 0; user <= kUserCount; ++user) {
      X_INPUT_STATE state;
      owners.push_back(system.GetState(user, &state) == 0 ? state.packet_number.get() : 0);
    }
    return owners;
  }

  InputSystem system{nullptr};
  FakeDriver* const driver = new FakeDriver;
  std::map<u64, FakeDriver::Device>& devices = driver->devices;
};

TEST_CASE_METHOD(Fixture, "a pad keeps its user, and a new one fills the lowest gap") {
  using Ids = std::vector<u32>;
  devices[1] = devices[2] = {};
  CHECK(Owners() == Ids{1, 2, 0, 0, 0});
  devices.erase(1);
  CHECK(Owners() == Ids{0, 2, 0, 0, 0});
  // Device 3 takes the gap at user 0, 4 and 5 the free users 2 and 3, and 6 is left over with
  // none.
  devices[3] = devices[4] = devices[5] = devices[6] = {};
  CHECK(Owners() == Ids{3, 2, 4, 5, 0});
  // One leaves and one joins between two queries.
  devices.erase(4);
  // The place of 4 goes to 7, although 6 has been waiting longer.
  devices[7] = {};
  CHECK(Owners() == Ids{3, 2, 7, 5, 0});

  system.SetDeviceAssignment(std::make_unique<SharedAssignment>());
  CHECK(Owners() == Ids{2 + 3 + 5 + 6 + 7, 0, 0, 0, 0});
}

TEST_CASE_METHOD(Fixture, "a query of one user announces who has joined and left") {
  const auto announcements = [&](const std::function<X_RESULT()>& query) {
    const test::CapturedLog log;
    // The second call must add no message: a change is announced once.
    for (int i = 0; i < 2; ++i) query();
    return log.Messages();
  };
  using Messages = std::vector<std::string>;
  X_INPUT_CAPABILITIES caps;
  X_INPUT_KEYSTROKE keystroke;
  const X_INPUT_VIBRATION vibration{};
  devices[1] = devices[2] = {};
  CHECK(announcements([&] { return system.GetCapabilities(0, 0, &caps); }) ==
        Messages{"New controller connected to slot 0.", "New controller connected to slot 1."});
  devices.erase(1);
  // Device 3 takes over user 0 in the same query that finds 1 gone, so slot 0 is not announced,
  // only slot 2.
  devices[3] = devices[4] = {};
  CHECK(announcements([&] { return system.GetKeystroke(0, 0, &keystroke); }) ==
        Messages{"New controller connected to slot 2."});
  devices.erase(2);
  CHECK(announcements([&] { return system.SetState(0, &vibration); }) ==
        Messages{"Controller disconnected from slot 1."});
  devices.erase(4);
  CHECK(announcements([&] { return system.GetState(0, nullptr); }) ==
        Messages{"Controller disconnected from slot 2."});
}

TEST_CASE_METHOD(Fixture, "a user's devices are merged, and the one used last is described") {
  const auto described = [&] {
    X_INPUT_CAPABILITIES caps;
    Pad(0);
    REQUIRE(system.GetCapabilities(0, 0, &caps) == 0);
    return caps.sub_type;
  };
  // 29 on a trigger and 7848 on a stick axis do not count as use, so device 2 is described
  // although it is neutral.
  devices[1].pad = {0, 29, 29, 7848, -7848, 0, 0};
  devices[2].shared = true;
  CHECK(described() == 2);
  devices[1].pad = {button::kA, 10, 200, -20000, -32768, -5, 0};
  CHECK(described() == 1);
  // Buttons are joined, triggers take the larger value, and a stick axis the value farther from
  // zero. For thumb_ly that is -32768 over 32767, although its absolute value does not fit in 16
  // bits; the tie of -5 and 5 goes to 5.
  devices[2].pad = {button::kB, 255, 0, 32767, 32767, 5, 0};
  const X_INPUT_GAMEPAD pad = Pad(0);
  CHECK(pad.buttons == (button::kA | button::kB));
  CHECK((pad.left_trigger == 255 && pad.right_trigger == 200));
  CHECK((pad.thumb_lx == 32767 && pad.thumb_ly == -32768 && pad.thumb_rx == 5));
}

TEST_CASE_METHOD(Fixture, "a deadzone is a fraction of the stick's way, whatever the pad reports") {
  // A quarter of 32767 is about 8192, and it is compared with the distance from the centre, not
  // with one axis: (-5700, 5700) is about 8061 away and is zeroed, (5900, 5900) about 8344 and is
  // kept. Outside the deadzone the values pass unscaled, and a fraction of 1 does not swallow a
  // deflection of 100.
  const struct {
    const char* fraction;
    i16 x, y;
    bool zeroed;
  } cases[] = {{"0.25", 8000, 0, true},     {"0.25", -5700, 5700, true}, {"0.25", 8300, 0, false},
               {"0.25", 5900, 5900, false}, {"0.25", 0, -32768, false},  {"0", 1, 0, false},
               {"1", 100, 0, false}};
  for (const auto& [fraction, x, y, zeroed] : cases) {
    CAPTURE(fraction, x, y);
    const test::ScopedFlag deadzone("left_stick_deadzone_percentage", fraction);
    devices[1].pad = {0, 0, 0, x, y, x, y};
    const X_INPUT_GAMEPAD pad = Pad(0);
    CHECK((pad.thumb_lx == (zeroed ? 0 : x) && pad.thumb_ly == (zeroed ? 0 : y)));
    CHECK((pad.thumb_rx == x && pad.thumb_ry == y));
  }
}

TEST_CASE_METHOD(Fixture, "the button that closes a dialog does not reach the game") {
  devices[2].shared = true;  // the keyboard
  system.AddUIInputBlocker();
  // Both devices hold A while the input is blocked, so A stays hidden afterwards until it has been
  // released.
  devices[1].pad.buttons = devices[2].pad.buttons = button::kA;
  CHECK(Pad(0).buttons == 0);
  CHECK(system.GetState(1, nullptr) == kNotConnected);
  system.RemoveUIInputBlocker();

  // A is still held since the dialog and stays masked, while B is a new press and passes.
  devices[1].pad.buttons = button::kA | button::kB;
  CHECK(Pad(0).buttons == button::kB);
  devices[2].pad.buttons = button::kX;
  const auto histories = system.TakeGamepadHistories(0);  // without the keyboard
  REQUIRE((histories.size() == 1 && histories[0].states.size() == 1));
  CHECK(histories[0].states[0].buttons == (button::kA | button::kB));
  devices[2].pad.buttons = 0;
  devices[1].pad.buttons = 0;
  // The system has to see A up in a query; without this one the next press would look like the old
  // one still held.
  Pad(0);
  devices[1].pad.buttons = button::kA;
  CHECK(Pad(0).buttons == button::kA);
}

TEST_CASE_METHOD(Fixture, "what is typed in a dialog does not reach the game as keystrokes") {
  using namespace keystroke_flag;
  using Keystrokes = std::vector<std::pair<int, int>>;  // key, flags
  const auto happen = [&](u16 key, u16 flags) {
    devices[1].keystrokes.push_back({.virtual_key = key, .flags = flags});
  };
  const auto read = [&] {
    Keystrokes all;
    for (X_INPUT_KEYSTROKE k; system.GetKeystroke(0, 0, &k) == 0;) {
      all.emplace_back(k.virtual_key, k.flags);
    }
    return all;
  };
  happen(pad_key::kY, kDown);
  CHECK(read() == Keystrokes{{pad_key::kY, kDown}});
  system.AddUIInputBlocker();
  happen(pad_key::kY, kDown | kRepeat);
  happen(pad_key::kA, kDown);
  happen(pad_key::kA, kUp);
  // Catch2 runs the test once per section: with the dialog's keystrokes read while blocked, and
  // with them still queued when the blocker goes. Both must end alike.
  SECTION("the game goes on reading") { CHECK(read().empty()); }
  SECTION("the game waits for the answer") {}
  // Y's release is passed on because the game saw its press. Start goes down during the dialog, so
  // that press, its repeat and its release are dropped, and the next press is the first the game
  // gets.
  happen(pad_key::kY, kUp);
  happen(pad_key::kStart, kDown);
  system.RemoveUIInputBlocker();
  happen(pad_key::kStart, kDown | kRepeat);
  happen(pad_key::kStart, kUp);
  happen(pad_key::kStart, kDown);
  CHECK(read() == Keystrokes{{pad_key::kY, kUp}, {pad_key::kStart, kDown}});
}

TEST_CASE_METHOD(Fixture, "vibration and keystrokes are routed by user") {
  const X_INPUT_VIBRATION vibration = {1000, 0};
  X_INPUT_KEYSTROKE keystroke{};
  CHECK(system.SetState(0, &vibration) == kNotConnected);
  CHECK(system.GetKeystroke(0, 0, &keystroke) == kNotConnected);
  devices[1] = {.shared = true, .vibration_result = error::kFunctionFailed};
  CHECK(system.SetState(0, &vibration) == 0);
  // Device 1 is shared, so its failure was not reported. Device 2 is not, and its failure is the
  // result for user 0; device 3 goes to user 1.
  devices[2] = {.vibration_result = error::kFunctionFailed};
  devices[3] = {.keystrokes = {{.virtual_key = pad_key::kB}}};
  CHECK(system.SetState(0, &vibration) == error::kFunctionFailed);
  CHECK((system.SetState(1, &vibration) == 0 && devices[3].motor == 1000));

  const test::ScopedFlag restore("vibration", "true");
  // Turning vibration off stops running motors at once, and later requests succeed without
  // starting them.
  system.ToggleVibration();
  CHECK(devices[3].motor == 0);
  CHECK((system.SetState(1, &vibration) == 0 && devices[3].motor == 0));

  CHECK(system.GetKeystroke(0, 0, &keystroke) == kErrorEmpty);
  CHECK(system.GetKeystroke(1, 0, &keystroke) == 0);
  // The fake leaves user_index at 0, so the 1 comes from the system.
  CHECK((keystroke.virtual_key == pad_key::kB && keystroke.user_index == 1));
}

TEST_CASE("without an XInput library, SDL reads the gamepads, and a warning says so") {
  const test::ScopedFlag backend("input_backend", "xinput");
  const test::CapturedLog log;
  const auto system = CreateDefaultInputSystem(false);
  // SDL starts only when a window is attached, so the warning is the sole message so far.
  REQUIRE(log.Messages().size() == 1);
  CHECK(log.Messages()[0].contains("input_backend=xinput needs the library xinput1_4"));
  ui::ConsoleAppContext context;
  test::FakeWindow window(context);
  window.Open();
  system->AttachWindow(&window);
  CHECK(log.Messages().back() == "SDL input driver initialized successfully");
  window.RequestClose();  // it goes before the driver
}

TEST_CASE("without a window user 0 has a neutral pad, however many threads poll") {
  const test::ScopedFlag keyboard("mnk_mode", "true");
  for (const bool tool_mode : {false, true}) {
    const auto system = CreateDefaultInputSystem(tool_mode);
    system->AttachWindow(nullptr);
    // Failures are counted here and checked after the join, so no assertion runs on the second
    // thread.
    std::atomic<int> wrong = 0;
    const auto poll = [&] {
      for (int i = 0; i < 5000; ++i) {
        X_INPUT_STATE state;
        wrong += system->GetState(0, &state) != 0 || !IsNeutral(state.gamepad);
        wrong += system->GetState(1, &state) != kNotConnected;
      }
    };
    std::thread other(poll);
    poll();
    other.join();
    CHECK(wrong == 0);
  }
}

}  // namespace
