/*
 * Turns one line of a tool's output into calls on a Reporter. The bytes are first made valid
 * UTF-8, then matched against a script's progress prefix, which ends the handling, or against
 * ninja's bracketed counter, which still lets the line reach the log.
 */
#include "child_output.h"

#include <fmt/core.h>

#include <algorithm>

#include "text.h"

namespace orrun {
namespace {

constexpr std::string_view kProgressPrefix = "# progress ";

// The floor of 1 keeps a total of 0 from dividing by zero: 0 of 0 gives 0, and 5 of 20 gives 25.
double percent_of(double done, double total) { return done * 100 / std::max(total, 1.0); }

void report_script_progress(Reporter& reporter, std::string_view tokens) {
  const auto done = parse_number(take_until(tokens, ' '));
  const auto total = parse_number(take_until(tokens, ' '));
  if (!done || !total) return;
  reporter.progress(percent_of(*done, *total),
                    fmt::format("Extracting {}", after_last_slash(take_until(tokens, ' '))));
}

void report_ninja_progress(Reporter& reporter, std::string_view line) {
  if (!line.starts_with('[') || !line.contains(']')) return;
  // For "[3/12] Building x" this leaves "3/12", which the next two lines split at the slash into 3
  // and 12.
  std::string_view counts = take_until(line, ']').substr(1);
  const auto done = parse_number(take_until(counts, '/'));
  const auto total = parse_number(counts);
  if (!done || !total) return;
  reporter.progress(percent_of(*done, *total), fmt::format("Compiling {} of {}", *done, *total));
}

}  // namespace

void report_child_line(Reporter& reporter, std::string_view bytes) {
  while (bytes.ends_with('\r')) bytes.remove_suffix(1);
  const std::string line = to_valid_utf8(bytes);
  if (line.starts_with(kProgressPrefix)) {
    report_script_progress(reporter, std::string_view(line).substr(kProgressPrefix.size()));
    return;
  }
  report_ninja_progress(reporter, line);
  if (!trim(line).empty()) reporter.log(line);
}

}  // namespace orrun
