/*
 * Maps the progress of single build steps onto one overall fraction and prints it, while log lines
 * go to a file. A running step selects its window of the whole, and later progress calls are
 * scaled into it. The window and the log file each have their own lock, because reports can come
 * from several threads.
 */
#include "console_reporter.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>

#include "text.h"

namespace orrun {

ConsoleReporter::ConsoleReporter(LogFile log_file, std::FILE* output, std::FILE* errors)
    : output_(output), errors_(errors) {
  // Progress that arrives before any step is announced falls into the window for extraction.
  progress_.set(step_weights("extract"));
  log_file_.set(std::move(log_file));
}

void ConsoleReporter::progress(double percent, const std::string& text) {
  print_console_progress(percent / 100, text);
}

void ConsoleReporter::log(const std::string& line) {
  log_file_.with([&](LogFile& file) { file.write_line(line); });
}

void ConsoleReporter::step(const std::string&, const std::string& step, StepState state,
                           const std::string& message) {
  if (state == StepState::kFailed) {
    print_line(errors_, message);
  } else if (state == StepState::kRunning) {
    progress_.set(step_weights(step));
    // Drops trailing dots, so "Building..." becomes "Building".
    print_console_progress(0, message.substr(0, message.find_last_not_of('.') + 1));
  }
}

ConsoleReporter::ConsoleProgress ConsoleReporter::step_weights(const std::string& step) {
  // The windows must join without gaps: each start is the previous start plus its span, and the
  // last one ends at 1.
  if (step == "extract") return {0.00, 0.10};
  if (step == "msvc") return {0.10, 0.15};
  if (step == "configure") return {0.25, 0.10};
  return {0.35, 0.65};
}

void ConsoleReporter::print_console_progress(double fraction, const std::string& text) {
  progress_.with([&](ConsoleProgress& window) {
    const double overall =
        std::clamp(std::clamp(fraction, 0.0, 1.0) * window.span + window.start, 0.0, 1.0);
    const auto per_mille = static_cast<std::int64_t>(overall * 1000);
    // Skips repeats within the same thousandth. A new step resets the stored value to -1, so its
    // first line is printed.
    if (std::exchange(window.last_per_mille, per_mille) == per_mille) return;
    print_line(output_, fmt::format("progress {:.3f} {}", overall, text));
  });
}

}  // namespace orrun
