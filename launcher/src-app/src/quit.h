#pragma once

namespace orrun {

// Ends the launcher and its tools in the middle of whatever task is running. Returns only to the
// user's shell.
[[noreturn]] void quit(int exit_code);

// For the command-line modes: from now on Ctrl+C, a closed terminal and SIGTERM lead there.
void quit_on_signals();

}  // namespace orrun
