#pragma once

#include <qel/input/input.h>

#include <array>
#include <deque>
#include <optional>

#include "input/mnk/pad_controls.h"

namespace qel::input::mnk {

// The keystrokes that the game has not read yet.
//
// Many games play by the pad's state and read keystrokes only in their menus, which must not act on
// what was pressed during play. A gamepad has no queue: it reports how its controls differ from
// what the game has read. After a second without a reader, the emulated pad does the same, but
// leaves out what has been held for longer than that. Text waits until it is read.
class KeystrokeQueue {
 public:
  explicit KeystrokeQueue(u64 now_ms) : last_read_ms_(now_ms) {}

  // Adds what has changed for the emulated pad.
  void SetDown(PadControlSet down, u64 now_ms);
  void PushText(const X_INPUT_KEYSTROKE& keystroke) { Push({keystroke}); }
  // The newest keystroke, or null. The caller may complete it.
  X_INPUT_KEYSTROKE* newest() { return queue_.empty() ? nullptr : &queue_.back().keystroke; }
  std::optional<X_INPUT_KEYSTROKE> Pop(u64 now_ms);

 private:
  struct Entry {
    X_INPUT_KEYSTROKE keystroke;
    std::optional<size_t> control{};  // none for text
  };

  void Push(const Entry& entry);
  void PushChange(size_t control, bool down);
  void DropPlay(u64 now_ms);

  std::deque<Entry> queue_;
  u64 last_read_ms_;
  PadControlSet down_;
  PadControlSet read_down_;  // as far as the game has read
  PadControlSet ignored_;    // held, but not in `down_` until they are released
  std::array<u64, kPadControlCount> pressed_ms_{};
};

}  // namespace qel::input::mnk
