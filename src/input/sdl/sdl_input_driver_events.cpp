/*
 * Applies SDL's queued events to the list of open pads, on whichever thread is running a query.
 * ProcessEvent picks a handler: connection events open or close a pad and change controllers_,
 * while input events change the state of one pad. Handled input ends in OnStateChanged, which
 * marks the pad for a new packet number and records the state. Input for a pad that isn't in the
 * list is dropped.
 */
#include <qel/input/flags.h>
#include <qel/logging.h>

#include <memory>

#include "input/sdl/gamepad_traits.h"
#include "input/sdl/sdl_input_driver.h"

namespace qel::input::sdl {
namespace {

using namespace button;

// Indexed by SDL_GamepadButton.
// clang-format off
constexpr u16 kButtons[] = {
    kA, kB, kX, kY, kBack, kGuide, kStart, kLeftThumb, kRightThumb, kLeftShoulder, kRightShoulder,
    kDpadUp, kDpadDown, kDpadLeft, kDpadRight,
    kGuide,          // misc 1
    kY, kB, kX, kA,  // paddles
    kGuide,          // touchpad
};
// clang-format on

// Enough for half a second of a trembling stick. While no dialog is open, nobody takes them.
constexpr size_t kMaxRecentStates = 500;

// SDL returns null for a missing name, and a std::string must not be built from null.
const char* ValueOr(const char* text, const char* fallback) { return text ? text : fallback; }

void LogJoystickAdded(SDL_JoystickID id) {
  const std::string name = ValueOr(SDL_GetJoystickNameForID(id), "?");
  const bool has_mapping = SDL_IsGamepad(id);
  QEL_LOG_INFO(log::core,
               "SDL JoystickAdded: \"{}\", VendorID(0x{:04X}), ProductID(0x{:04X}), GUID({}), "
               "HasGamepadMapping({})",
               name, SDL_GetJoystickVendorForID(id), SDL_GetJoystickProductForID(id),
               GuidToString(SDL_GetJoystickGUIDForID(id)), has_mapping);
  // While a device is unmapped, no SDL_EVENT_GAMEPAD_ADDED comes for it, so nothing later would
  // tell the user why it is missing.
  if (has_mapping) return;
  QEL_LOG_WARN(log::core,
               "SDL JoystickAdded: \"{}\" has no gamepad mapping, so it will not be usable. Add "
               "one to the file named by --hid_mappings_file.",
               name);
}

void LogGamepadAdded(SDL_Gamepad* gamepad, const DeviceInfo& info, size_t index) {
  QEL_LOG_INFO(log::core,
               "SDL OnControllerDeviceAdded: \"{}\", JoystickType({}), GameControllerType({}), "
               "XInputSubType({} = 0x{:02X}), VendorID(0x{:04X}), ProductID(0x{:04X}), GUID({})",
               info.name, JoystickTypeName(SDL_GetJoystickType(SDL_GetGamepadJoystick(gamepad))),
               static_cast<int>(SDL_GetGamepadType(gamepad)), SubTypeName(info.subtype),
               info.subtype, SDL_GetGamepadVendor(gamepad), SDL_GetGamepadProduct(gamepad),
               info.guid);
  QEL_LOG_INFO(log::core, "SDL OnControllerDeviceAdded: connection order {}, device {}.", index,
               static_cast<u64>(info.id));
  // SDL allocates the mapping string for the caller, so it has to be freed with SDL_free, not
  // delete.
  const std::unique_ptr<char, decltype(&SDL_free)> mapping(SDL_GetGamepadMapping(gamepad),
                                                           SDL_free);
  QEL_LOG_INFO(log::core, "SDL Controller {}: {}", index, ValueOr(mapping.get(), "<none>"));
}

}  // namespace

// Searches by SDL's id, which the events carry, where FindDevice uses the driver's own. The result
// is valid until controllers_ changes.
SDLInputDriver::ControllerState* SDLInputDriver::FindInstance(SDL_JoystickID instance_id) {
  for (ControllerState& controller : controllers_) {
    if (controller.instance_id == instance_id) return &controller;
  }
  return nullptr;
}

// The watch lets through the whole joystick range, so raw joystick motion and the like arrive here
// too and match no case.
void SDLInputDriver::ProcessEvent(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_JOYSTICK_ADDED:
      return LogJoystickAdded(event.jdevice.which);
    case SDL_EVENT_GAMEPAD_ADDED:
      return OnControllerDeviceAdded(event.gdevice.which);
    case SDL_EVENT_GAMEPAD_REMOVED:
      return OnControllerDeviceRemoved(event.gdevice.which);
    case SDL_EVENT_GAMEPAD_AXIS_MOTION:
      return OnControllerAxis(event.gaxis);
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
    case SDL_EVENT_GAMEPAD_BUTTON_UP:
      return OnControllerButton(event.gbutton);
  }
}

void SDLInputDriver::OnControllerDeviceAdded(SDL_JoystickID instance_id) {
  // SDL may announce a gamepad twice, but removes it only once.
  if (FindInstance(instance_id)) return;
  SDL_Gamepad* gamepad = SDL_OpenGamepad(instance_id);
  if (!gamepad) return;
  SDL_Joystick* joystick = SDL_GetGamepadJoystick(gamepad);
  const std::string name = ValueOr(SDL_GetGamepadName(gamepad), "");
  // Ids count up from 1 and are not reused, so a pad that is plugged in again is a new device.
  const DeviceInfo info = {.id = DeviceId{next_device_id_++},
                           .name = name,
                           .guid = GuidToString(SDL_GetJoystickGUID(joystick)),
                           .subtype = ClassifyXInputSubType(SDL_GetJoystickType(joystick), name)};
  const size_t index = controllers_.size();
  // The other fields take their defaults, and the pad reads as neutral until its first input
  // event.
  controllers_.push_back({gamepad, instance_id, info});
  LogGamepadAdded(gamepad, info, index);
}

void SDLInputDriver::OnControllerDeviceRemoved(SDL_JoystickID instance_id) {
  const ControllerState* removed = FindInstance(instance_id);
  if (!removed) {
    QEL_LOG_WARN(log::core, "SDL OnControllerDeviceRemoved: Ignored, instance_id({}) not in use.",
                 instance_id);
    return;
  }
  // Logged before the erase, since removed points into controllers_.
  QEL_LOG_INFO(log::core, "SDL OnControllerDeviceRemoved: \"{}\", GUID({}).",
               removed->info.name.empty() ? "?" : removed->info.name, removed->info.guid);
  SDL_CloseGamepad(removed->gamepad);
  // Later pads move down by one and keep their order: when index 0 of three goes, 1 and 2 become 0
  // and 1.
  controllers_.erase(controllers_.begin() + (removed - controllers_.data()));
  QEL_LOG_INFO(log::core, "SDL OnControllerDeviceRemoved: {} device(s) remain.",
               controllers_.size());
}

void SDLInputDriver::OnStateChanged(ControllerState& controller) {
  controller.changed = true;
  std::vector<X_INPUT_GAMEPAD>& recent = controller.recent_states;
  // The 501st state pushes out the first, so the latest ones survive.
  if (recent.size() == kMaxRecentStates) recent.erase(recent.begin());
  recent.push_back(controller.state.gamepad);
}

void SDLInputDriver::OnControllerAxis(const SDL_GamepadAxisEvent& event) {
  ControllerState* controller = FindInstance(event.which);
  if (!controller) return;
  X_INPUT_GAMEPAD& pad = controller->state.gamepad;
  // SDL's Y points down. Unlike negation, NOT also maps -32768 into range.
  const auto inverted = static_cast<i16>(~event.value);
  // Maps SDL's trigger range of 0 to 32767 onto 0 to 255: 16384 becomes 128. For a stick event the
  // value is computed but not used.
  const auto trigger = static_cast<u8>(event.value >> 7);
  // clang-format off
  switch (event.axis) {
    case SDL_GAMEPAD_AXIS_LEFTX:         pad.thumb_lx = event.value; break;
    case SDL_GAMEPAD_AXIS_LEFTY:         pad.thumb_ly = inverted; break;
    case SDL_GAMEPAD_AXIS_RIGHTX:        pad.thumb_rx = event.value; break;
    case SDL_GAMEPAD_AXIS_RIGHTY:        pad.thumb_ry = inverted; break;
    case SDL_GAMEPAD_AXIS_LEFT_TRIGGER:  pad.left_trigger = trigger; break;
    case SDL_GAMEPAD_AXIS_RIGHT_TRIGGER: pad.right_trigger = trigger; break;
  }
  // clang-format on
  OnStateChanged(*controller);
}

void SDLInputDriver::OnControllerButton(const SDL_GamepadButtonEvent& event) {
  ControllerState* controller = FindInstance(event.which);
  if (!controller) return;
  // kButtons has 21 entries, so buttons 0 to 20 are known. The check keeps the lookup below inside
  // the table.
  if (event.button >= std::size(kButtons)) {
    QEL_LOG_INFO(log::core, "SDL HID: Unknown button was pressed: {}.", event.button);
    return;
  }
  const u16 bit = kButtons[event.button];
  // Only presses are held back. A release still goes through, so a guide button that is held while
  // the flag is switched off doesn't stay down.
  if (event.down && bit == kGuide && !FLAGS_guide_button_storage_()) return;
  be_u16& buttons = controller->state.gamepad.buttons;
  buttons = event.down ? buttons | bit : buttons & ~bit;
  OnStateChanged(*controller);
}

}  // namespace qel::input::sdl
