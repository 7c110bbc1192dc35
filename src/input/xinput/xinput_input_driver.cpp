/*
 * Gives the guest its controllers by calling the host's XInput library. Setup loads the library
 * and fills four function pointers; the methods that take a device id call through them without a
 * check, so Setup must have succeeded first. Ids are turned back into library indices. State,
 * capability and vibration calls share one table of back-off times, so an index that one of them
 * finds empty is skipped by the others for a while.
 */
#include "input/xinput/xinput_input_driver.h"

#include <qel/chrono/clock.h>
#include <qel/status.h>

#include <array>
#include <atomic>
#include <optional>

namespace qel::input::xinput {
namespace {

constexpr u64 kFirstDeviceId = 0x58490000;
constexpr u64 kBackOffMillis = 1100;
// A flag of the guest's capability query that the host library must not see.
constexpr u32 kGuestOnlyQueryFlag = 2;

// When each index may be probed again, in host uptime. Probing an absent controller is slow.
std::array<std::atomic<u64>, kUserCount> back_off_end;

// An id below the first one wraps to a huge unsigned value, so a single comparison rejects ids on
// both sides: 0x58490002 gives index 2, 0x5848FFFF gives nothing.
std::optional<u32> IndexOf(DeviceId id) {
  const u64 index = static_cast<u64>(id) - kFirstDeviceId;
  return index < kUserCount ? std::optional<u32>(index) : std::nullopt;
}

// Calls the library with the device's index, unless that was recently found empty.
template <typename Call>
X_RESULT CallWithBackOff(DeviceId id, Call call) {
  const auto index = IndexOf(id);
  if (!index || chrono::Clock::QueryHostUptimeMillis() < back_off_end[*index]) {
    return error::kDeviceNotConnected;
  }
  const X_RESULT result = call(*index);
  if (result == error::kDeviceNotConnected) {
    // Reads the clock again because the call itself may have been slow: the 1100 ms count from its
    // end. Other errors start no wait.
    back_off_end[*index] = chrono::Clock::QueryHostUptimeMillis() + kBackOffMillis;
  }
  return result;
}

X_INPUT_GAMEPAD ToGuest(const HostGamepad& host) {
  return {host.buttons,  host.left_trigger, host.right_trigger, host.thumb_lx,
          host.thumb_ly, host.thumb_rx,     host.thumb_ry};
}

}  // namespace

X_STATUS XinputInputDriver::Setup() {
  platform::DynamicLibrary library;
  if (!library.Load(library_name_)) return status::kDllNotFound;
  const auto find = [&]<typename Function>(Function& function, const char* name) {
    function = library.GetSymbol<Function>(name);
    return function != nullptr;
  };
  if (!find(get_capabilities_, "XInputGetCapabilities") || !find(get_state_, "XInputGetState") ||
      !find(get_keystroke_, "XInputGetKeystroke") || !find(set_state_, "XInputSetState")) {
    return status::kProcedureNotFound;
  }
  // Kept only once all four functions are found. Until then library_ stays empty and
  // EnumerateDevices adds nothing.
  library_ = std::move(library);
  return status::kSuccess;
}

void XinputInputDriver::EnumerateDevices(std::vector<DeviceInfo>& out) {
  if (!library_) return;
  for (u32 index = 0; index < kUserCount; ++index) {
    const DeviceId id{kFirstDeviceId + index};
    X_INPUT_CAPABILITIES caps;
    if (GetDeviceCapabilities(id, 0, &caps) != error::kSuccess) continue;
    out.push_back({.id = id, .name = "XInput Controller", .subtype = caps.sub_type});
  }
}

X_RESULT XinputInputDriver::GetDeviceState(DeviceId id, X_INPUT_STATE* state) {
  HostState host{};
  const X_RESULT result = CallWithBackOff(id, [&](u32 index) { return get_state_(index, &host); });
  if (result == error::kSuccess && state) *state = {host.packet_number, ToGuest(host.gamepad)};
  return result;
}

X_RESULT XinputInputDriver::GetDeviceCapabilities(DeviceId id, u32 flags,
                                                  X_INPUT_CAPABILITIES* caps) {
  HostCapabilities host{};
  // Guest flags of 3 reach the library as 1.
  const X_RESULT result = CallWithBackOff(
      id, [&](u32 index) { return get_capabilities_(index, flags & ~kGuestOnlyQueryFlag, &host); });
  if (result == error::kSuccess && caps) {
    *caps = {.type = host.type,
             .sub_type = host.sub_type,
             .flags = host.flags,
             .gamepad = ToGuest(host.gamepad),
             .vibration = {host.vibration.left_motor_speed, host.vibration.right_motor_speed}};
  }
  return result;
}

X_RESULT XinputInputDriver::SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) {
  // Read before the device is looked up, so the guest's record must not be null even for an absent
  // controller.
  HostVibration host = {vibration->left_motor_speed, vibration->right_motor_speed};
  return CallWithBackOff(id, [&](u32 index) { return set_state_(index, &host); });
}

// Takes no part in the back-off. The capability query comes first, so keystrokes are asked for
// only where a controller answers. A nonzero result of either call is returned as it is, and the
// guest's record stays untouched.
X_RESULT XinputInputDriver::GetDeviceKeystroke(DeviceId id, u32, X_INPUT_KEYSTROKE* keystroke) {
  const auto index = IndexOf(id);
  if (!index) return error::kDeviceNotConnected;
  HostCapabilities caps{};
  if (const X_RESULT result = get_capabilities_(*index, 0, &caps)) return result;
  HostKeystroke host{};
  if (const X_RESULT result = get_keystroke_(*index, 0, &host)) return result;
  if (keystroke) {
    *keystroke = {host.virtual_key, host.unicode, host.flags, host.user_index, host.hid_code};
  }
  return error::kSuccess;
}

}  // namespace qel::input::xinput
