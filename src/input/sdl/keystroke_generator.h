#pragma once

#include <qel/input/input.h>

#include <optional>

namespace qel::input::sdl {

// Derives keystrokes from the successive states of a pad. The key pressed last auto-repeats.
class KeystrokeGenerator {
 public:
  // Returns one change per call, releases before presses.
  std::optional<X_INPUT_KEYSTROKE> Next(const X_INPUT_GAMEPAD& pad, u32 now_ms);

 private:
  u64 held_keys_ = 0;  // those reported down
  std::optional<u32> repeat_key_;
  u64 repeat_due_ms_ = 0;
};

}  // namespace qel::input::sdl
