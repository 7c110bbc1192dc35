/*
 * Translates what SDL reports about a device into the subtype and capability bits that the guest
 * sees, and into text for the log. Classification goes by a specific joystick type and turns to
 * the device name only when SDL says plain gamepad. Lookups that find nothing end in a fallback,
 * kGamepad or "?", rather than an error.
 */
#include "input/sdl/gamepad_traits.h"

#include <qel/input/input.h>
#include <qel/string/utf8.h>

namespace qel::input::sdl {
namespace {

using namespace device_subtype;

// Indexed by SDL_JoystickType.
constexpr struct {
  const char* name;
  u8 subtype;
} kJoystickTypes[] = {
    {"Unknown", kGamepad},         {"Gamepad", kGamepad},         {"Wheel", kWheel},
    {"ArcadeStick", kArcadeStick}, {"FlightStick", kFlightStick}, {"DancePad", kDancePad},
    {"Guitar", kGuitar},           {"DrumKit", kDrumKit},         {"ArcadePad", kArcadePad},
    {"Throttle", kGamepad},
};

// The first match wins.
constexpr struct {
  // Must be lower case, since it is searched for in a name that has already been lowered.
  std::string_view text;
  u8 subtype;
} kNameHints[] = {
    {"guitar", kGuitar},
    {"drum", kDrumKit},
    {"wheel", kWheel},
    {"dancepad", kDancePad},
    {"dance pad", kDancePad},
    {"flightstick", kFlightStick},
    {"flight stick", kFlightStick},
    {"hotas", kFlightStick},
    {"arcadepad", kArcadePad},
    {"arcade pad", kArcadePad},
    {"arcade", kArcadeStick},
};

constexpr struct {
  u8 subtype;
  const char* name;
} kSubTypeNames[] = {
    {kGamepad, "GAMEPAD"},
    {kWheel, "WHEEL"},
    {kArcadeStick, "ARCADE_STICK"},
    {kFlightStick, "FLIGHT_STICK"},
    {kDancePad, "DANCE_PAD"},
    {kGuitar, "GUITAR"},
    {kGuitarAlternate, "GUITAR_ALTERNATE"},
    {kDrumKit, "DRUM_KIT"},
    {kGuitarBass, "GUITAR_BASS"},
    {kArcadePad, "ARCADE_PAD"},
};

constexpr SDL_GamepadButton kNavigationButtons[] = {
    SDL_GAMEPAD_BUTTON_START,     SDL_GAMEPAD_BUTTON_BACK,      SDL_GAMEPAD_BUTTON_DPAD_UP,
    SDL_GAMEPAD_BUTTON_DPAD_DOWN, SDL_GAMEPAD_BUTTON_DPAD_LEFT, SDL_GAMEPAD_BUTTON_DPAD_RIGHT,
};

// The cast makes a negative type huge, so one comparison guards both ends of kJoystickTypes.
bool IsKnown(SDL_JoystickType type) { return static_cast<u32>(type) < std::size(kJoystickTypes); }

// A pad also counts as wireless when it reports a battery, even one that is charging over a cable.
// Unknown or failed power readings don't count.
bool IsWireless(SDL_Joystick* joystick) {
  if (SDL_GetJoystickConnectionState(joystick) == SDL_JOYSTICK_CONNECTION_WIRELESS) return true;
  const SDL_PowerState power = SDL_GetJoystickPowerInfo(joystick, nullptr);
  return power == SDL_POWERSTATE_ON_BATTERY || power == SDL_POWERSTATE_CHARGING ||
         power == SDL_POWERSTATE_CHARGED;
}

}  // namespace

u8 ClassifyXInputSubType(SDL_JoystickType type, std::string_view name) {
  if (type != SDL_JOYSTICK_TYPE_GAMEPAD) {
    return IsKnown(type) ? kJoystickTypes[type].subtype : kGamepad;
  }
  const std::string lower = string::utf8_lower_ascii(name);
  // "Arcade Pad X" becomes kArcadePad and "Arcade X" kArcadeStick. The bare "arcade" hint has to
  // stay behind the longer ones, or it would catch both.
  for (const auto& hint : kNameHints) {
    if (lower.contains(hint.text)) return hint.subtype;
  }
  return kGamepad;
}

u16 QueryCapabilityFlags(SDL_Gamepad* gamepad) {
  u16 flags = IsWireless(SDL_GetGamepadJoystick(gamepad)) ? capability_flag::kWireless : 0;
  // One missing button is enough to set the flag.
  for (const SDL_GamepadButton button : kNavigationButtons) {
    if (!SDL_GamepadHasButton(gamepad, button)) flags |= capability_flag::kNoNavigation;
  }
  return flags;
}

const char* JoystickTypeName(SDL_JoystickType type) {
  return IsKnown(type) ? kJoystickTypes[type].name : "?";
}

const char* SubTypeName(u8 subtype) {
  for (const auto& entry : kSubTypeNames) {
    if (entry.subtype == subtype) return entry.name;
  }
  return "?";
}

std::string GuidToString(SDL_GUID guid) {
  // 32 hexadecimal digits and the terminating zero.
  char text[33];
  SDL_GUIDToString(guid, text, sizeof(text));
  return text;
}

}  // namespace qel::input::sdl
