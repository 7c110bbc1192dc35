#pragma once

#include <qel/input/input.h>

#include <array>
#include <bitset>

namespace qel::input::mnk {

// A button, trigger or stick direction of the emulated pad.
struct PadControl {
  const char* variable;  // the configuration variable with its keys
  u16 key;               // for keystrokes
  u16 button = 0;
};

inline constexpr size_t kPadControlCount = 25;
// In the order in which simultaneous keystrokes are reported.
extern const std::array<PadControl, kPadControlCount> kPadControls;

// Indexed like kPadControls.
using PadControlSet = std::bitset<kPadControlCount>;

// Opposite directions of a stick cancel.
X_INPUT_GAMEPAD SynthesizeGamepad(PadControlSet down);

}  // namespace qel::input::mnk
