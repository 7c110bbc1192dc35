/*
 * Defines a configuration variable with default keys for each pad control, and the table that ties
 * the variable to a keystroke code and a button bit. SynthesizeGamepad walks this table to turn a
 * set of held controls into a pad state. A control is known everywhere by its index in the table:
 * the bindings, the control sets and the keystroke queue all use it.
 */
#include "input/mnk/pad_controls.h"

#include <qel/cvar.h>

// The name must be spelled exactly like the string in kPadControls, because the driver finds the
// variable by that string.
#define DEFINE_KEYBIND(name, keys, description) \
  QEL_DEFINE_FLAG(std::string, name, keys, "Input/Keybinds/Controller", description)

DEFINE_KEYBIND(keybind_a, "Semicolon,Space", "A button");
DEFINE_KEYBIND(keybind_b, "Quote,Backspace", "B button");
DEFINE_KEYBIND(keybind_x, "L", "X button");
DEFINE_KEYBIND(keybind_y, "P", "Y button");
DEFINE_KEYBIND(keybind_left_shoulder, "1", "Left shoulder");
DEFINE_KEYBIND(keybind_right_shoulder, "3", "Right shoulder");
DEFINE_KEYBIND(keybind_left_trigger, "Q,I", "Left trigger");
DEFINE_KEYBIND(keybind_right_trigger, "E,O", "Right trigger");
DEFINE_KEYBIND(keybind_lstick_press, "F", "Left stick press");
DEFINE_KEYBIND(keybind_rstick_press, "K", "Right stick press");
DEFINE_KEYBIND(keybind_back, "Z,Tab", "Back button");
DEFINE_KEYBIND(keybind_start, "X,Return", "Start button");
// The D-pad shares the arrow keys with the right stick below. Up alone moves the stick, and Shift
// with Up presses only the D-pad.
DEFINE_KEYBIND(keybind_dpad_up, "Shift+Up", "D-pad up");
DEFINE_KEYBIND(keybind_dpad_down, "Shift+Down", "D-pad down");
DEFINE_KEYBIND(keybind_dpad_left, "Shift+Left", "D-pad left");
DEFINE_KEYBIND(keybind_dpad_right, "Shift+Right", "D-pad right");
DEFINE_KEYBIND(keybind_lstick_up, "W", "Left stick up");
DEFINE_KEYBIND(keybind_lstick_down, "S", "Left stick down");
DEFINE_KEYBIND(keybind_lstick_left, "A", "Left stick left");
DEFINE_KEYBIND(keybind_lstick_right, "D", "Left stick right");
DEFINE_KEYBIND(keybind_rstick_up, "Up", "Right stick up");
DEFINE_KEYBIND(keybind_rstick_down, "Down", "Right stick down");
DEFINE_KEYBIND(keybind_rstick_left, "Left", "Right stick left");
DEFINE_KEYBIND(keybind_rstick_right, "Right", "Right stick right");
// Unbound by default: the empty text yields no chord, so this control is never down until a key is
// configured.
DEFINE_KEYBIND(keybind_guide, "", "Guide button");

namespace qel::input::mnk {

using namespace pad_key;

// Entries without a third value have button 0 and act through their key code alone. The array
// accepts fewer entries than kPadControlCount, but the rest would have a null variable, which the
// driver would look up, so the count must change together with the table.
constexpr std::array<PadControl, kPadControlCount> kPadControls = {{
    {"keybind_a", kA, button::kA},
    {"keybind_b", kB, button::kB},
    {"keybind_x", kX, button::kX},
    {"keybind_y", kY, button::kY},
    {"keybind_left_shoulder", kLeftShoulder, button::kLeftShoulder},
    {"keybind_right_shoulder", kRightShoulder, button::kRightShoulder},
    {"keybind_left_trigger", kLeftTrigger},
    {"keybind_right_trigger", kRightTrigger},
    {"keybind_lstick_press", kLeftThumb, button::kLeftThumb},
    {"keybind_rstick_press", kRightThumb, button::kRightThumb},
    {"keybind_back", kBack, button::kBack},
    {"keybind_start", kStart, button::kStart},
    {"keybind_dpad_up", kDpadUp, button::kDpadUp},
    {"keybind_dpad_down", kDpadDown, button::kDpadDown},
    {"keybind_dpad_left", kDpadLeft, button::kDpadLeft},
    {"keybind_dpad_right", kDpadRight, button::kDpadRight},
    {"keybind_lstick_up", kLeftStick + kUp},
    {"keybind_lstick_down", kLeftStick + kDown},
    {"keybind_lstick_left", kLeftStick + kLeft},
    {"keybind_lstick_right", kLeftStick + kRight},
    {"keybind_rstick_up", kRightStick + kUp},
    {"keybind_rstick_down", kRightStick + kDown},
    {"keybind_rstick_left", kRightStick + kLeft},
    {"keybind_rstick_right", kRightStick + kRight},
    {"keybind_guide", kNone, button::kGuide},
}};

X_INPUT_GAMEPAD SynthesizeGamepad(PadControlSet down) {
  X_INPUT_GAMEPAD pad{};
  for (size_t i = 0; i < kPadControlCount; ++i) {
    if (!down[i]) continue;
    // Adds nothing for triggers and stick directions, whose button is 0.
    pad.buttons = pad.buttons | kPadControls[i].button;
    // clang-format off
    switch (kPadControls[i].key) {
      case kLeftTrigger:         pad.left_trigger = UINT8_MAX; break;
      case kRightTrigger:        pad.right_trigger = UINT8_MAX; break;
      // Directions are added rather than assigned, so up and down together give 32767 - 32767 = 0.
      // Each direction has one entry in the table, so an axis stays within -32767 to 32767
      // whatever is held.
      case kLeftStick + kUp:     pad.thumb_ly += INT16_MAX; break;
      case kLeftStick + kDown:   pad.thumb_ly -= INT16_MAX; break;
      case kLeftStick + kRight:  pad.thumb_lx += INT16_MAX; break;
      case kLeftStick + kLeft:   pad.thumb_lx -= INT16_MAX; break;
      case kRightStick + kUp:    pad.thumb_ry += INT16_MAX; break;
      case kRightStick + kDown:  pad.thumb_ry -= INT16_MAX; break;
      case kRightStick + kRight: pad.thumb_rx += INT16_MAX; break;
      case kRightStick + kLeft:  pad.thumb_rx -= INT16_MAX; break;
    }
    // clang-format on
  }
  return pad;
}

}  // namespace qel::input::mnk
