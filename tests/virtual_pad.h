#pragma once

#include <SDL3/SDL.h>

namespace qel::test {

// For SDL_AttachVirtualJoystick: a gamepad with the usual axes and buttons.
inline SDL_VirtualJoystickDesc DescribeVirtualPad() {
  SDL_VirtualJoystickDesc desc;
  SDL_INIT_INTERFACE(&desc);
  desc.type = SDL_JOYSTICK_TYPE_GAMEPAD;
  desc.naxes = SDL_GAMEPAD_AXIS_COUNT;
  desc.nbuttons = SDL_GAMEPAD_BUTTON_DPAD_RIGHT + 1;
  return desc;
}

}  // namespace qel::test
