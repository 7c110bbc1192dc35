#pragma once

#include <qel/types.h>

// The XInput library's records: the guest's layout, in host byte order.
namespace qel::input::xinput {

struct HostGamepad {
  u16 buttons;
  u8 left_trigger;
  u8 right_trigger;
  i16 thumb_lx;
  i16 thumb_ly;
  i16 thumb_rx;
  i16 thumb_ry;
};

struct HostState {
  u32 packet_number;
  HostGamepad gamepad;
};

struct HostVibration {
  u16 left_motor_speed;
  u16 right_motor_speed;
};

struct HostCapabilities {
  u8 type;
  u8 sub_type;
  u16 flags;
  HostGamepad gamepad;
  HostVibration vibration;
};

struct HostKeystroke {
  u16 virtual_key;
  u16 unicode;
  u16 flags;
  u8 user_index;
  u8 hid_code;
};

}  // namespace qel::input::xinput
