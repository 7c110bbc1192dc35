#pragma once

namespace orrun {

// Shows the launcher's window, and ends the process when it is closed. Throws if it cannot be
// opened.
[[noreturn]] void run_window_mode();

}  // namespace orrun
