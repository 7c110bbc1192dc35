/*
 * Plays a sequence of steps, progress and log lines into the console reporter and compares its
 * three outputs: progress on one stream, the failure message on the other and log lines in the
 * file.
 */
#include "console_reporter.h"

#include <catch2/catch_test_macros.hpp>

#include "fixtures.h"

namespace orrun::test {
namespace {

TEST_CASE("the console shows each step's share of the whole, once per thousandth") {
  const TempDir dir;
  const auto open = [&](const char* name) {
    return std::shared_ptr<std::FILE>(std::fopen((dir.path() / name).c_str(), "w"), std::fclose);
  };
  const auto output = open("output"), errors = open("errors");
  ConsoleReporter reporter(LogFile(dir.path() / "log"), output.get(), errors.get());
  reporter.progress(50, "first");
  reporter.step("build", "msvc", StepState::kSkipped, "");
  reporter.step("build", "configure", StepState::kRunning, "Preparing...");
  // This step covers 0.250 to 0.350 of the whole, so 50 percent gives 0.300. 50.04 percent is the
  // same thousandth and is not repeated. 150 and -20 are clamped to the ends of the step, and the
  // second -20 prints nothing.
  for (const double percent : {50.0, 50.04, 150.0, -20.0, -20.0}) reporter.progress(percent, "a");
  reporter.step("build", "configure", StepState::kDone, "done");
  reporter.step("build", "compile", StepState::kRunning, "Compiling...");
  reporter.log("a line");
  reporter.step("build", "compile", StepState::kFailed, "It failed.");

  // The streams are still open, so this also shows that each line is flushed.
  CHECK(ReadAll(dir.path() / "output") ==
        "progress 0.050 first\nprogress 0.250 Preparing\nprogress 0.300 a\nprogress 0.350 a\n"
        "progress 0.250 a\nprogress 0.350 Compiling\n");
  CHECK(ReadAll(dir.path() / "errors") == "It failed.\n");
  CHECK(ReadAll(dir.path() / "log") == "a line\n");
}

}  // namespace
}  // namespace orrun::test
