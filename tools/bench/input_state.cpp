/*
 * Times pad state queries for user 0 with the keyboard mode switched on, a fake window attached
 * and one virtual SDL pad present.
 */
#include <qel/input/input_system.h>

#include "bench.h"
#include "ui/fakes.h"
#include "virtual_pad.h"

namespace qel::bench {

// A guest's pad query, which enumerates all devices and merges those of the user.
void input_state() {
  const test::ScopedFlag keyboard("mnk_mode", "true"), no_mappings("hid_mappings_file", "");
  ui::ConsoleAppContext context;
  test::FakeWindow window(context);
  window.Open();
  const auto system = input::CreateDefaultInputSystem(false);
  system->AttachWindow(&window);
  const SDL_VirtualJoystickDesc desc = test::DescribeVirtualPad();
  SDL_AttachVirtualJoystick(&desc);

  input::X_INPUT_STATE state;
  Print("GetState with the keyboard and one pad", Measure([&] { system->GetState(0, &state); }));
  // Running the queue inside the timed function charges the query for the functions it leaves to
  // the UI thread.
  Print("the same, and the UI thread's work for it", Measure([&] {
          system->GetState(0, &state);
          context.ExecutePendingFunctionsFromUIThread();
        }));
}

}  // namespace qel::bench
