#pragma once

#include <string>

namespace orrun {

enum class StepState { kRunning, kDone, kFailed, kSkipped };

const char* name_of(StepState state);

// Where a task reports to: the window or the console. All members may be called from several
// threads at once, and none of them fails.
class Reporter {
 public:
  virtual ~Reporter() = default;

  // Progress of the current step, nominally from 0 to 100.
  virtual void progress(double percent, const std::string& text) = 0;
  virtual void log(const std::string& line) = 0;
  virtual void step(const std::string& task, const std::string& step, StepState state,
                    const std::string& message) = 0;

  // Logs the message as an error and reports the step as failed.
  void fail(const std::string& task, const std::string& step, const std::string& message);
};

}  // namespace orrun
