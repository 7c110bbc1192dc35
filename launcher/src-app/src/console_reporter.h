#pragma once

#include <cstdint>
#include <cstdio>

#include "file.h"
#include "guarded.h"
#include "reporter.h"

namespace orrun {

// Prints "progress 0.123 Text" lines that span the whole headless build, and failures. Log lines go
// only to the log file.
class ConsoleReporter final : public Reporter {
 public:
  ConsoleReporter(LogFile log_file, std::FILE* output, std::FILE* errors);

  void progress(double percent, const std::string& text) override;
  void log(const std::string& line) override;
  void step(const std::string& task, const std::string& step, StepState state,
            const std::string& message) override;

 private:
  // The part of the overall progress that the current step covers.
  struct ConsoleProgress {
    double start;
    double span;
    std::int64_t last_per_mille = -1;
  };

  static ConsoleProgress step_weights(const std::string& step);
  void print_console_progress(double fraction, const std::string& text);

  std::FILE* const output_;
  std::FILE* const errors_;
  Guarded<ConsoleProgress> progress_;
  Guarded<LogFile> log_file_;
};

}  // namespace orrun
