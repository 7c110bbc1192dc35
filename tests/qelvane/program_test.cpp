/*
 * Runs the built program through the shell and checks its exit status and parts of the text it
 * prints. One table covers command lines, from those the parser refuses to one that fails inside
 * the command. The other two cases run init on an empty image file in a temporary folder, so they
 * need no real game.
 */
#include <catch2/catch_test_macros.hpp>
#include <string>

#include "run_program.h"
#include "temp_dir.h"

namespace {

using Result = qel::test::ProgramResult;

Result Run(const std::string& arguments) { return qel::test::RunShell("$QELVANE " + arguments); }

TEST_CASE("the program answers wrong command lines with the parser's status") {
  const struct {
    const char* arguments;
    int status;
    // A part of the text to look for, not the whole of it. Status 105 or 106 comes with a
    // complaint about the command line; the last row gets past the parser and fails in the command
    // itself, with 1.
    const char* output;
  } cases[] = {
      {"", 106, "A subcommand is required\n"},
      {"--version", 0, "0.10.1.0-dev"},
      {"--help", 0, "Configuration Variables:"},
      {"init --xex-path a", 106, "--project-name is required\n"},
      {"init module --project-root .", 106, "--xex-path is required\n"},
      {"init module --project-root . --xex-path a --guest-path a --max_eh_states 0", 105,
       "--max_eh_states: invalid value '0'\n"},
      {"init module --project-root . --xex-path a --guest-path a --no-log_noisy", 1,
       "Failed: No manifest found in project root."},
  };
  for (const auto& [arguments, status, output] : cases) {
    INFO(arguments);
    const Result result = Run(arguments);
    CHECK(result.status == status);
    CHECK(result.output.contains(output));
    // The output goes to a pipe, so it must hold no escape sequences for colours.
    CHECK_FALSE(result.output.contains('\x1b'));
  }
}

TEST_CASE("the options for the log's level have an order") {
  const qel::test::TempDir dir;
  const std::string image = dir.Write("a.xex", "");
  const std::string command = "init --force --project-name a --xex-path " + image +
                              " --project-root " + dir.path().string();
  // The rows give the order of precedence: -v beats a level whether it stands before or after it,
  // and --log_level beats --log-level even when the latter comes last.
  const struct {
    const char* arguments;
    bool shows_debug;
    bool shows_trace;
  } cases[] = {
      {"", false, false},
      {"--log-level debug", true, false},
      {"-v --log-level error", true, true},
      {"--log_level debug --log-level error", true, false},
      {"--log_level error -v", true, true},
  };
  for (const auto& [arguments, shows_debug, shows_trace] : cases) {
    INFO(arguments);
    const Result result = Run(command + " " + arguments);
    CHECK(result.status == 0);
    CHECK(result.output.contains("\n  Created CMakeLists.txt\n") == shows_debug);
    CHECK(result.output.contains("\nCreating directory structure...\n") == shows_trace);
    CHECK(result.output.contains("\nDone in 0."));
  }
}

TEST_CASE("exceptions end a command with a message") {
  const qel::test::TempDir dir;
  const std::string image = dir.Write("a.xex", "");
  // An if without a condition cannot be parsed, so rendering this template throws.
  dir.Write("init/main_cpp.inja", "{% if %}");
  const Result result = Run("init --project-name a --xex-path " + image + " --project-root " +
                            dir.path().string() + "/new --template-dir " + dir.path().string());
  CHECK(result.status == 1);
  CHECK(result.output.contains("\nFailed: ["));
  CHECK(result.output.contains("init/main_cpp.inja"));
}

}  // namespace
