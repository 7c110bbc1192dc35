#include "kernel/xam/dialog_pads.h"

#include <qel/status.h>

#include "kernel/xam/input.h"

namespace qel::kernel::xam {
namespace {

using namespace input::button;

// A direction ends later than it begins, or a trembling stick would give it several times.
constexpr int kDirectionBegins = 0x4000;
constexpr int kDirectionEnds = 0x2000;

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

u16 DialogPads::TakePresses() {
  input::InputSystem* const input = input_system();
  if (!input) return 0;
  const bool asked_user_has_pad = input->GetStateForUI(user_, nullptr) == error::kSuccess;
  u16 presses = 0;
  for (u32 user = 0; user < input::kUserCount; ++user) {
    input::X_INPUT_STATE state;
    if (input->GetStateForUI(user, &state) != error::kSuccess) {
      held_[user] = kAllButtons;
      continue;
    }
    const u16 buttons = FindButtons(state.gamepad, held_[user]);
    if (user == user_ || !asked_user_has_pad) presses |= buttons & ~held_[user];
    held_[user] = buttons;
  }
  return presses;
}

}  // namespace qel::kernel::xam
