/*
 * Drives the XInput driver against a test library whose one controller sits at an index that the
 * test can move, and checks ids, byte order and the probing of empty indices.
 */
#include "input/xinput/xinput_input_driver.h"

#include <qel/status.h>

#include <catch2/catch_test_macros.hpp>

#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::input;
using xinput::XinputInputDriver;

constexpr DeviceId kPad{0x58490001};

TEST_CASE("the XInput driver needs its library and all four entry points") {
  CHECK(XinputInputDriver(nullptr, 0, "no_such_library").Setup() == status::kDllNotFound);
  CHECK(XinputInputDriver(nullptr, 0, "libm.so.6").Setup() == status::kProcedureNotFound);
}

TEST_CASE("XInput records change their byte order, and empty indices are probed seldom") {
  XinputInputDriver driver(nullptr, 0, XINPUT_DOUBLE);
  REQUIRE(driver.Setup() == 0);
  X_INPUT_STATE state;
  REQUIRE(driver.GetDeviceState(kPad, &state) == 0);
  CHECK(std::bit_cast<std::array<u8, 16>>(state) ==
        std::array<u8, 16>{1, 2, 3, 4, 0x10, 1, 5, 6, 7, 8, 9, 10, 0xFF, 0xFF, 0x7F, 0xFF});
  // No id, an index past the last of four, and a bit set above the index are refused alike.
  for (const u64 id : {0, 0x58490004, 0x58490101}) {
    CHECK(driver.GetDeviceState(DeviceId{id}, &state) == error::kDeviceNotConnected);
  }

  const X_INPUT_VIBRATION vibration = {0x1234, 0x5678};
  CHECK(driver.SetDeviceVibration(kPad, &vibration) == 0);
  X_INPUT_CAPABILITIES caps;
  REQUIRE(driver.GetDeviceCapabilities(kPad, 3, &caps) == 0);
  // The library echoes the query's flags and the last vibration, so this needs SetDeviceVibration
  // before it and shows 3 arriving as 1.
  CHECK((caps.flags == 1 && caps.sub_type == 6 && caps.vibration.right_motor_speed == 0x5678));
  X_INPUT_KEYSTROKE keystroke;
  REQUIRE(driver.GetDeviceKeystroke(kPad, 0, &keystroke) == 0);
  CHECK(keystroke.virtual_key == pad_key::kA);

  platform::DynamicLibrary library;
  REQUIRE(library.Load(XINPUT_DOUBLE));
  std::vector<DeviceInfo> devices;
  for (int i = 0; i < 1000; ++i) driver.EnumerateDevices(devices);
  CHECK(devices.size() == 1000);
  // A thousand enumerations may cost the empty index 2 fewer than 100 probes, so a new controller
  // there is noticed late and has to be waited for.
  CHECK(library.GetSymbol<u32*>("probe_counts")[2] < 100);
  *library.GetSymbol<u32*>("connected_index") = 2;
  CHECK(test::WaitUntil([&] {
    devices.clear();
    driver.EnumerateDevices(devices);
    return devices.size() == 1 && devices[0].id == DeviceId{0x58490002};
  }));
}

}  // namespace
