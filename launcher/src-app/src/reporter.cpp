/*
 * Names the step states and reports a failure as both a log line and a step.
 */
#include "reporter.h"

#include <utility>

namespace orrun {

const char* name_of(StepState state) {
  // Indexed by the enumerator's value, so the order must be that of StepState: kFailed is 2.
  constexpr const char* kNames[] = {"running", "done", "failed", "skipped"};
  return kNames[std::to_underlying(state)];
}

void Reporter::fail(const std::string& task, const std::string& step, const std::string& message) {
  log("ERROR: " + message);
  // The parameter hides the method of the same name.
  this->step(task, step, StepState::kFailed, message);
}

}  // namespace orrun
