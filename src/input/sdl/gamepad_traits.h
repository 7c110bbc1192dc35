#pragma once

#include <SDL3/SDL.h>
#include <qel/types.h>

#include <string>
#include <string_view>

// Describes SDL's devices in the guest's terms, and for the log.
namespace qel::input::sdl {

// Many instruments and wheels call themselves gamepads, so for those the name decides.
u8 ClassifyXInputSubType(SDL_JoystickType type, std::string_view name);
u16 QueryCapabilityFlags(SDL_Gamepad* gamepad);

const char* JoystickTypeName(SDL_JoystickType type);
const char* SubTypeName(u8 subtype);
std::string GuidToString(SDL_GUID guid);

}  // namespace qel::input::sdl
