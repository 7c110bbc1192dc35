#pragma once

#include <qel/input/input_system.h>
#include <qel/runtime.h>
#include <qel/system/kernel_state.h>

namespace qel::kernel::xam {

// Null if the runtime has none, or one of the game's own that lacks the controller calls.
inline input::InputSystem* input_system() {
  return dynamic_cast<input::InputSystem*>(system::kernel_state()->emulator()->input_system());
}

}  // namespace qel::kernel::xam
