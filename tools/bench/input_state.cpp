#include <SDL3/SDL.h>
#include <qel/input/input_system.h>

#include "bench.h"
#include "ui/fakes.h"

namespace qel::bench {

// A guest's pad query, which enumerates all devices and merges those of the user.
void input_state() {
  const test::ScopedFlag keyboard("mnk_mode", "true"), no_mappings("hid_mappings_file", "");
  ui::ConsoleAppContext context;
  test::FakeWindow window(context);
  window.Open();
  const auto system = input::CreateDefaultInputSystem(false);
  system->AttachWindow(&window);
  SDL_VirtualJoystickDesc desc;
  SDL_INIT_INTERFACE(&desc);
  desc.type = SDL_JOYSTICK_TYPE_GAMEPAD;
  desc.naxes = SDL_GAMEPAD_AXIS_COUNT;
  desc.nbuttons = SDL_GAMEPAD_BUTTON_DPAD_RIGHT + 1;
  SDL_AttachVirtualJoystick(&desc);

  input::X_INPUT_STATE state;
  Print("GetState with the keyboard and one pad", Measure([&] { system->GetState(0, &state); }));
  Print("the same, and the UI thread's work for it", Measure([&] {
          system->GetState(0, &state);
          context.ExecutePendingFunctionsFromUIThread();
        }));
}

}  // namespace qel::bench
