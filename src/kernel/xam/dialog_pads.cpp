/*
 * Compares each controller state with the one before it, device by device, to find newly pressed
 * buttons. held_ carries the last state over to the next call.
 */
#include "kernel/xam/dialog_pads.h"

#include <utility>

#include "kernel/xam/input.h"

namespace qel::kernel::xam {
namespace {

using namespace input::button;

// A direction ends later than it begins, or a trembling stick would give it several times.
constexpr int kDirectionBegins = 0x4000;
constexpr int kDirectionEnds = 0x2000;

// `held` is the previous result for the same device: an x of 0x3000 keeps kDpadRight if it is
// held, but does not begin it.
u16 FindButtons(const input::X_INPUT_GAMEPAD& pad, u16 held) {
  const int x = pad.thumb_lx;
  const int y = pad.thumb_ly;
  u16 buttons = pad.buttons;
  for (const auto& [direction, deflection] :
       {std::pair(kDpadLeft, -x), {kDpadRight, x}, {kDpadDown, -y}, {kDpadUp, y}}) {
    if (deflection > (held & direction ? kDirectionEnds : kDirectionBegins)) buttons |= direction;
  }
  return buttons;
}

}  // namespace

std::vector<u16> DialogPads::TakePresses() {
  // Emptied first, so a device missing from this call's histories is forgotten and counts as new
  // when it returns.
  const auto held_before = std::exchange(held_, {});
  std::vector<u16> presses, presses_of_asked_user;
  bool asked_user_has_pad = false;
  input::InputSystem* const input = input_system();
  for (u32 user = 0; input && user < input::kUserCount; ++user) {
    for (const auto& [device, states] : input->TakeGamepadHistories(user)) {
      asked_user_has_pad |= user == user_;
      const auto known = held_before.find(device);
      if (known == held_before.end()) {
        held_[device] = FindButtons(states.back(), 0);
        continue;
      }
      u16 held = known->second;
      for (const input::X_INPUT_GAMEPAD& state : states) {
        const u16 buttons = FindButtons(state, held);
        // With nothing held, the states A, none, A give kA, 0, kA; comparing only the ends would
        // lose a press.
        presses.push_back(buttons & ~held);
        if (user == user_) presses_of_asked_user.push_back(presses.back());
        held = buttons;
      }
      held_[device] = held;
    }
  }
  return asked_user_has_pad ? presses_of_asked_user : presses;
}

}  // namespace qel::kernel::xam
