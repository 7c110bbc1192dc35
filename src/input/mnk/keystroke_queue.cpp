/*
 * Turns successive sets of held controls into press and release keystrokes. SetDown queues the
 * differences from the previous set, and Pop hands them out oldest first while noting in
 * read_down_ what the reader has seen. When reads have lapsed, DropPlay uses that note to queue
 * only the differences that the reader has yet to learn.
 */
#include "input/mnk/keystroke_queue.h"

#include <utility>

namespace qel::input::mnk {
namespace {

constexpr size_t kMaxKeystrokes = 256;
constexpr u64 kMaxAgeMs = 1000;

}  // namespace

void KeystrokeQueue::SetDown(PadControlSet down, u64 now_ms) {
  // Releasing a control ends its exclusion, so its next press is reported.
  ignored_ &= down;
  down &= ~ignored_;
  const PadControlSet changed = down ^ std::exchange(down_, down);
  for (size_t i = 0; i < kPadControlCount; ++i) {
    if (!changed[i]) continue;
    if (down[i]) pressed_ms_[i] = now_ms;
    PushChange(i, down[i]);
  }
}

std::optional<X_INPUT_KEYSTROKE> KeystrokeQueue::Pop(u64 now_ms) {
  // Must precede the update of last_read_ms_, which DropPlay compares with the press times.
  if (now_ms - last_read_ms_ > kMaxAgeMs) DropPlay(now_ms);
  last_read_ms_ = now_ms;
  if (queue_.empty()) return std::nullopt;
  const auto [keystroke, control] = queue_.front();
  queue_.pop_front();
  if (control) read_down_[*control] = keystroke.flags & keystroke_flag::kDown;
  return keystroke;
}

void KeystrokeQueue::Push(const Entry& entry) {
  if (queue_.size() == kMaxKeystrokes) queue_.pop_front();
  queue_.push_back(entry);
}

void KeystrokeQueue::PushChange(size_t control, bool down) {
  const u16 key = kPadControls[control].key;
  if (key == pad_key::kNone) return;
  const u16 flags = down ? keystroke_flag::kDown : keystroke_flag::kUp;
  Push({{.virtual_key = key, .flags = flags}, control});
}

void KeystrokeQueue::DropPlay(u64 now_ms) {
  std::erase_if(queue_, [](const Entry& entry) { return entry.control.has_value(); });
  for (size_t i = 0; i < kPadControlCount; ++i) {
    // If the reader saw a press but the current one is newer, a release went unread in between, so
    // a release is queued before any new press.
    const bool has_read_press = read_down_[i] && pressed_ms_[i] <= last_read_ms_;
    if (down_[i] && has_read_press) continue;
    if (read_down_[i]) PushChange(i, false);
    if (!down_[i]) continue;
    if (now_ms - pressed_ms_[i] > kMaxAgeMs) {
      ignored_.set(i);
    } else {
      PushChange(i, true);
    }
  }
  down_ &= ~ignored_;
}

}  // namespace qel::input::mnk
