/*
 * Builds the input system with its drivers and its first device assignment. In tool mode only the
 * nop driver is tried; otherwise a gamepad driver and the mouse and keyboard driver come before
 * it. A driver whose setup fails is dropped.
 */
#include <qel/input/flags.h>
#include <qel/input/input_system.h>
#include <qel/logging.h>
#include <qel/status.h>

#include "input/mnk/mnk_input_driver.h"
#include "input/nop/nop_input_driver.h"
#include "input/sdl/sdl_input_driver.h"
#include "input/xinput/xinput_input_driver.h"

namespace qel::input {
namespace {

// Below the overlays and their key binds.
constexpr size_t kZOrder = 0;

template <typename Driver>
bool AddIfUsable(InputSystem& system) {
  // The driver starts without a window; `InputSystem::AttachWindow` hands it one later.
  auto driver = std::make_unique<Driver>(nullptr, kZOrder);
  if (driver->Setup() != status::kSuccess) return false;
  system.AddDriver(std::move(driver));
  return true;
}

void AddGamepadDriver(InputSystem& system) {
  if (FLAGS_input_backend_storage_() == "xinput") {
    if (AddIfUsable<xinput::XinputInputDriver>(system)) return;
    QEL_LOG_WARN(log::core,
                 "input_backend=xinput needs the library xinput1_4, which cannot be loaded. "
                 "Gamepads are read with SDL instead");
  }
  // Reached for "sdl" and after a failed XInput setup, so at most one gamepad driver is added.
  AddIfUsable<sdl::SDLInputDriver>(system);
}

}  // namespace

std::unique_ptr<InputSystem> CreateDefaultInputSystem(bool tool_mode) {
  auto system = std::make_unique<InputSystem>(nullptr);
  if (!tool_mode) {
    AddGamepadDriver(*system);
    // Added even while disabled, so that enabling it needs no restart.
    AddIfUsable<mnk::MnkInputDriver>(*system);
  }
  AddIfUsable<nop::NopInputDriver>(*system);
  // Until an assignment is set, queries answer that no device is connected.
  system->SetDeviceAssignment(std::make_unique<SlotAssignment>());
  return system;
}

}  // namespace qel::input
