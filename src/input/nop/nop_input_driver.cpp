/*
 * Answers queries for one fixed device with success and neutral data, and refuses other ids as not
 * connected. No method keeps anything between calls, so the answers don't depend on their order.
 */
#include "input/nop/nop_input_driver.h"

#include <qel/status.h>

namespace qel::input::nop {

X_STATUS NopInputDriver::Setup() { return status::kSuccess; }

void NopInputDriver::EnumerateDevices(std::vector<DeviceInfo>& out) {
  out.push_back({.id = kDeviceId, .name = "None", .shared = true});
}

X_RESULT NopInputDriver::GetDeviceState(DeviceId id, X_INPUT_STATE* state) {
  if (id != kDeviceId) return error::kDeviceNotConnected;
  if (state) *state = {};
  return error::kSuccess;
}

X_RESULT NopInputDriver::GetDeviceCapabilities(DeviceId id, u32, X_INPUT_CAPABILITIES* caps) {
  if (id != kDeviceId) return error::kDeviceNotConnected;
  if (caps) *caps = FullGamepadCapabilities();
  return error::kSuccess;
}

X_RESULT NopInputDriver::SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION*) {
  return id == kDeviceId ? error::kSuccess : error::kDeviceNotConnected;
}

X_RESULT NopInputDriver::GetDeviceKeystroke(DeviceId id, u32, X_INPUT_KEYSTROKE*) {
  // kErrorEmpty means that the pad is connected but has no key change to report.
  return id == kDeviceId ? kErrorEmpty : error::kDeviceNotConnected;
}

}  // namespace qel::input::nop
