#pragma once

#include <vector>

namespace orrun {

// Ends the launcher and its tools in the middle of whatever task is running. Returns only to the
// user's shell.
[[noreturn]] void quit(int exit_code);
// Returns at once unless another thread is in quit, and then never.
void await_quit();

// Ctrl+C, a closed terminal and SIGTERM, except what the launcher was started to ignore, as nohup
// does.
std::vector<int> ending_signals();

// For the command-line modes: from now on these signals lead to quit.
void quit_on_signals();

}  // namespace orrun
