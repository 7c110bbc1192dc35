/*
 * Combines the states of several pads into one, and remembers for each user which device was last
 * in use. Buttons add up, while each trigger and stick axis takes the stronger value.
 */
#include <qel/input/state_merge.h>

#include <algorithm>
#include <cstdlib>

namespace qel::input {
namespace {

constexpr u8 kTriggerThreshold = 30;
constexpr int kRestingStickLimit = 7848;

constexpr std::array kAxes = {&X_INPUT_GAMEPAD::thumb_lx, &X_INPUT_GAMEPAD::thumb_ly,
                              &X_INPUT_GAMEPAD::thumb_rx, &X_INPUT_GAMEPAD::thumb_ry};

// Widened to int, since 32768, the magnitude of -32768, doesn't fit an i16.
int Magnitude(i16 axis) { return std::abs(int{axis}); }

}  // namespace

void MergeInto(X_INPUT_STATE& into, const X_INPUT_STATE& from) {
  // The sum changes when one pad's number does: 5 + 3 gives 8, then 6 + 3 gives 9.
  into.packet_number += from.packet_number;
  X_INPUT_GAMEPAD& merged = into.gamepad;
  const X_INPUT_GAMEPAD& other = from.gamepad;
  merged.buttons = merged.buttons | other.buttons;
  merged.left_trigger = std::max(merged.left_trigger, other.left_trigger);
  merged.right_trigger = std::max(merged.right_trigger, other.right_trigger);
  for (const auto axis : kAxes) {
    if (Magnitude(other.*axis) > Magnitude(merged.*axis)) merged.*axis = other.*axis;
  }
}

// A stick axis at 7848 or a trigger at 29 is still at rest; 7849 or 30 is not.
bool IsNeutral(const X_INPUT_GAMEPAD& gamepad) {
  const auto is_resting = [&](auto axis) { return Magnitude(gamepad.*axis) <= kRestingStickLimit; };
  return gamepad.buttons == 0 && gamepad.left_trigger < kTriggerThreshold &&
         gamepad.right_trigger < kTriggerThreshold && std::ranges::all_of(kAxes, is_resting);
}

void ActiveDeviceTracker::Observe(u32 user, DeviceId id, const X_INPUT_GAMEPAD& gamepad) {
  // A pad at rest leaves the user's last device in place.
  if (user < kUserCount && !IsNeutral(gamepad)) active_[user] = id;
}

void ActiveDeviceTracker::Forget(DeviceId id) {
  std::ranges::replace(active_, id, DeviceId::kNone);
}

}  // namespace qel::input
