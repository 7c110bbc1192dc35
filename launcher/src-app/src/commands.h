#pragma once

#include "app_state.h"

namespace orrun {

// A call from the page.
struct Request {
  std::string command;
  const Json& arguments;
  std::uint32_t refresh_hz;  // of the primary display at the time of the call; 0 when unknown
};

// Whether the command is too slow for the GTK thread.
bool runs_on_worker(const std::string& command);

// Runs the command and returns its reply. Throws Error with the text for the page.
Json dispatch_command(AppState& state, const Request& request);

}  // namespace orrun
