/*
 * Packs a pad's buttons, triggers and stick directions into one bit field and compares it with the
 * keys already reported down. A reported change updates held_keys_ by that key alone, so the other
 * differences surface on later calls to Next. A key pressed and released between two calls goes
 * unseen.
 */
#include "input/sdl/keystroke_generator.h"

#include <qel/bits.h>

namespace qel::input::sdl {
namespace {

using namespace pad_key;

constexpr u64 kRepeatDelayMs = 400;
constexpr u64 kRepeatIntervalMs = 100;
constexpr u8 kTriggerThreshold = 32;
// SDL's Y axes are inverted by a bitwise NOT, so the negative threshold is the NOT of this.
constexpr i16 kStickThreshold = 19968;

// A key field has one bit per key: the 16 button bits, the triggers, then 8 directions per stick.
constexpr u32 kLeftTriggerBit = 16;
constexpr u32 kRightTriggerBit = 17;
constexpr u32 kLeftStickBit = 18;
constexpr u32 kRightStickBit = 26;
// Bits 10 and 11 are clear, matching the two kNone entries below.
constexpr u16 kButtonsWithKeys = 0xF3FF;
constexpr u16 kButtonAndTriggerKeys[kLeftStickBit] = {
    kDpadUp,       kDpadDown,      kDpadLeft, kDpadRight, kStart, kBack, kLeftThumb, kRightThumb,
    kLeftShoulder, kRightShoulder, kNone,     kNone,      kA,     kB,    kX,         kY,
    kLeftTrigger,  kRightTrigger};

// Gives at most one direction per stick: up and right together are kUpRight alone. 19969 is the
// first value that counts as right or up, and its NOT, -19970, the first that counts as left or
// down.
u64 DirectionBit(i16 x, i16 y) {
  const bool right = x > kStickThreshold, left = x < ~kStickThreshold;
  const bool up = y > kStickThreshold, down = y < ~kStickThreshold;
  if (up) return 1u << (left ? kUpLeft : right ? kUpRight : kUp);
  if (down) return 1u << (left ? kDownLeft : right ? kDownRight : kDown);
  return u64{left} << kLeft | u64{right} << kRight;
}

u64 ToKeyField(const X_INPUT_GAMEPAD& pad) {
  return (pad.buttons & kButtonsWithKeys) |
         u64{pad.left_trigger >= kTriggerThreshold} << kLeftTriggerBit |
         u64{pad.right_trigger >= kTriggerThreshold} << kRightTriggerBit |
         DirectionBit(pad.thumb_lx, pad.thumb_ly) << kLeftStickBit |
         DirectionBit(pad.thumb_rx, pad.thumb_ry) << kRightStickBit;
}

u16 KeyOfBit(u32 bit) {
  if (bit >= kRightStickBit) return static_cast<u16>(kRightStick + bit - kRightStickBit);
  if (bit >= kLeftStickBit) return static_cast<u16>(kLeftStick + bit - kLeftStickBit);
  return kButtonAndTriggerKeys[bit];
}

X_INPUT_KEYSTROKE MakeKeystroke(u32 bit, u16 flags) {
  return {.virtual_key = KeyOfBit(bit), .flags = flags};
}

}  // namespace

std::optional<X_INPUT_KEYSTROKE> KeystrokeGenerator::Next(const X_INPUT_GAMEPAD& pad, u32 now_ms) {
  const u64 keys = ToKeyField(pad);
  // A due repeat goes before any change. After a press at 1000 ms it is due once 1400 has passed;
  // if it goes out at 1450, the next is due after 1550.
  if (repeat_key_ && (keys >> *repeat_key_ & 1) && now_ms > repeat_due_ms_) {
    repeat_due_ms_ = now_ms + kRepeatIntervalMs;
    return MakeKeystroke(*repeat_key_, keystroke_flag::kDown | keystroke_flag::kRepeat);
  }
  u32 bit;
  if (bit_scan_forward(held_keys_ & ~keys, &bit)) {
    held_keys_ &= ~(u64{1} << bit);
    // Any release ends the repeat, even if the repeating key is still held.
    repeat_key_.reset();
    return MakeKeystroke(bit, keystroke_flag::kUp);
  }
  if (bit_scan_forward(keys & ~held_keys_, &bit)) {
    held_keys_ |= u64{1} << bit;
    repeat_key_ = bit;
    repeat_due_ms_ = now_ms + kRepeatDelayMs;
    return MakeKeystroke(bit, keystroke_flag::kDown);
  }
  return std::nullopt;
}

}  // namespace qel::input::sdl
