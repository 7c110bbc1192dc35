#pragma once

#include <qel/input/input_driver.h>

#include <array>

// For users that have more than one device.
namespace qel::input {

// ORs the buttons, and keeps the larger trigger and axis magnitude. Adds the packet numbers,
// because the sum changes with each of them.
void MergeInto(X_INPUT_STATE& into, const X_INPUT_STATE& from);

// True if no button is down and the triggers and sticks show no more than resting noise.
bool IsNeutral(const X_INPUT_GAMEPAD& gamepad);

// Remembers which device each user touched last.
class ActiveDeviceTracker {
 public:
  void Observe(u32 user, DeviceId id, const X_INPUT_GAMEPAD& gamepad);
  DeviceId Active(u32 user) const { return user < kUserCount ? active_[user] : DeviceId::kNone; }
  void Forget(DeviceId id);

 private:
  std::array<DeviceId, kUserCount> active_{};
};

}  // namespace qel::input
