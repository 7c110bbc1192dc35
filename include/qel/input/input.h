#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

// The records through which a title reads its controllers. All fields are big-endian.
namespace qel::input {

inline constexpr u32 kUserCount = 4;

// The result of a keystroke query when none is pending. Other results are in qel::error.
inline constexpr X_RESULT kErrorEmpty = 4306;

namespace button {
inline constexpr u16 kDpadUp = 0x0001;
inline constexpr u16 kDpadDown = 0x0002;
inline constexpr u16 kDpadLeft = 0x0004;
inline constexpr u16 kDpadRight = 0x0008;
inline constexpr u16 kStart = 0x0010;
inline constexpr u16 kBack = 0x0020;
inline constexpr u16 kLeftThumb = 0x0040;
inline constexpr u16 kRightThumb = 0x0080;
inline constexpr u16 kLeftShoulder = 0x0100;
inline constexpr u16 kRightShoulder = 0x0200;
inline constexpr u16 kGuide = 0x0400;
inline constexpr u16 kA = 0x1000;
inline constexpr u16 kB = 0x2000;
inline constexpr u16 kX = 0x4000;
inline constexpr u16 kY = 0x8000;
}  // namespace button

namespace device_type {
inline constexpr u8 kGamepad = 1;
inline constexpr u8 kKeyboard = 2;
}  // namespace device_type

namespace device_subtype {
inline constexpr u8 kNone = 0;
inline constexpr u8 kGamepad = 1;
inline constexpr u8 kWheel = 2;
inline constexpr u8 kArcadeStick = 3;
inline constexpr u8 kFlightStick = 4;
inline constexpr u8 kDancePad = 5;
inline constexpr u8 kGuitar = 6;
inline constexpr u8 kGuitarAlternate = 7;
inline constexpr u8 kDrumKit = 8;
inline constexpr u8 kGuitarBass = 11;
inline constexpr u8 kArcadePad = 19;
}  // namespace device_subtype

namespace capability_flag {
inline constexpr u16 kWireless = 0x0002;
inline constexpr u16 kNoNavigation = 0x0010;  // lacks start, back or a D-pad direction
}  // namespace capability_flag

namespace keystroke_flag {
inline constexpr u16 kDown = 0x0001;
inline constexpr u16 kUp = 0x0002;
inline constexpr u16 kRepeat = 0x0004;
// Only keyboards set these.
inline constexpr u16 kShift = 0x0008;
inline constexpr u16 kControl = 0x0010;
inline constexpr u16 kAlt = 0x0020;
inline constexpr u16 kValidUnicode = 0x1000;
}  // namespace keystroke_flag

// The virtual keys of a pad's keystrokes. The guide button has none.
namespace pad_key {
inline constexpr u16 kNone = 0;
inline constexpr u16 kA = 0x5800;
inline constexpr u16 kB = 0x5801;
inline constexpr u16 kX = 0x5802;
inline constexpr u16 kY = 0x5803;
inline constexpr u16 kRightShoulder = 0x5804;
inline constexpr u16 kLeftShoulder = 0x5805;
inline constexpr u16 kLeftTrigger = 0x5806;
inline constexpr u16 kRightTrigger = 0x5807;
inline constexpr u16 kDpadUp = 0x5810;
inline constexpr u16 kDpadDown = 0x5811;
inline constexpr u16 kDpadLeft = 0x5812;
inline constexpr u16 kDpadRight = 0x5813;
inline constexpr u16 kStart = 0x5814;
inline constexpr u16 kBack = 0x5815;
inline constexpr u16 kLeftThumb = 0x5816;
inline constexpr u16 kRightThumb = 0x5817;

// A stick's key is its base plus a direction.
inline constexpr u16 kLeftStick = 0x5820;
inline constexpr u16 kRightStick = 0x5830;
enum Direction : u16 { kUp, kDown, kRight, kLeft, kUpLeft, kUpRight, kDownRight, kDownLeft };
}  // namespace pad_key

struct X_INPUT_GAMEPAD {
  be_u16 buttons;
  u8 left_trigger;
  u8 right_trigger;
  // Right and up are positive.
  endian_store<i16> thumb_lx;
  endian_store<i16> thumb_ly;
  endian_store<i16> thumb_rx;
  endian_store<i16> thumb_ry;

  bool operator==(const X_INPUT_GAMEPAD&) const = default;
};
static_assert(sizeof(X_INPUT_GAMEPAD) == 12);

struct X_INPUT_STATE {
  be_u32 packet_number;  // changes when the state does
  X_INPUT_GAMEPAD gamepad;
};
static_assert(sizeof(X_INPUT_STATE) == 16);

struct X_INPUT_VIBRATION {
  be_u16 left_motor_speed;   // low frequency
  be_u16 right_motor_speed;  // high frequency
};
static_assert(sizeof(X_INPUT_VIBRATION) == 4);

struct X_INPUT_CAPABILITIES {
  u8 type;
  u8 sub_type;
  be_u16 flags;
  X_INPUT_GAMEPAD gamepad;  // the buttons that exist, and the range of each trigger and axis
  X_INPUT_VIBRATION vibration;
};
static_assert(sizeof(X_INPUT_CAPABILITIES) == 20);

struct X_INPUT_KEYSTROKE {
  be_u16 virtual_key;  // a pad key, or a keyboard's ui::VirtualKey
  be_u16 unicode;
  be_u16 flags;
  u8 user_index;
  u8 hid_code;  // the USB HID keyboard usage; 0 for pad keys
};
static_assert(sizeof(X_INPUT_KEYSTROKE) == 8);

}  // namespace qel::input
