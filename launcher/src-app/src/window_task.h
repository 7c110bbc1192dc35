#pragma once

#include "app_state.h"
#include "reporter.h"

namespace orrun {

// Runs `work` on a new thread with a fresh task log and a reporter that sends events to the page.
// Throws Error if another task is running.
void start_task(AppState& state, const std::string& task, std::function<bool(Reporter&)> work);

}  // namespace orrun
