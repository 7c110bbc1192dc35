/*
 * Parses the command line into an action, starts logging and the console, runs the action and
 * turns its result into the exit status. The order matters: environment settings are applied
 * before the options are parsed, and logging starts before the console, which takes over from the
 * log's own sink. Errors in the arguments end the program before either of the two is started.
 */
#include <fmt/format.h>
#include <qel/cvar.h>
#include <qel/log_config.h>
#include <qel/path.h>
#include <qel/platform/console.h>
#include <qel/platform/env.h>

#include <CLI/CLI.hpp>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <string>

#include "codegen/error.h"
#include "qelvane/cli_context.h"
#include "qelvane/commands/codegen_command.h"
#include "qelvane/commands/init_command.h"
#include "qelvane/commands/recompile_tests_command.h"
#include "qelvane/console.h"
#include "qelvane/flag_options.h"
#include "qelvane/version.h"

namespace qelvane {
namespace {

struct LogOptions {
  std::string level = "info";
  std::string file;
};

// The level passed to BuildLogConfig is "trace" if `verbose` is set, else the variable log_level
// if the command line set it, else `options.level`. So `--log-level warn` together with
// log_level=debug from the command line gives debug.
void StartLogging(const LogOptions& options, bool verbose) {
  std::string level = options.level;
  if (qel::cvar::GetFlagSource("log_level") == qel::cvar::Source::CommandLine) {
    level = qel::cvar::GetFlagByName("log_level");
  }
  qel::LogConfig config = qel::BuildLogConfig(verbose ? "trace" : level, {});
  config.log_file = qel::to_path(options.file);
  config.console = true;
  qel::ApplyLogCvarOverrides(config);
  qel::InitLogging(config);
  qel::RegisterLogLevelCallback();
}

void StartConsole() {
  const bool tty = qel::platform::console::is_tty(stderr);
  // NO_COLOR removes the colours alone; level marks and the status line depend on `tty`.
  ui::Init({.tty = tty, .color = tty && !qel::platform::env::get("NO_COLOR")});
}

// Turns a standard exception into an error result, so that RunAndReport can show both kinds of
// failure in the same way. An empty action counts as success.
std::expected<void, qel::Error> Run(const cli::Action& action) {
  if (!action) return {};
  try {
    return action();
  } catch (const std::exception& error) {
    return qel::Fail(qel::Error::kFailed, "{}", error.what());
  }
}

// Runs the command, reports its result and returns the exit status.
int RunAndReport(const cli::Action& action) {
  using Clock = std::chrono::steady_clock;
  // A steady clock, so that setting the system's time during a run cannot distort the duration.
  const Clock::time_point start = Clock::now();
  const std::expected<void, qel::Error> result = Run(action);
  const i64 elapsed =
      std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  if (result) {
    ui::Done(elapsed);
    return EXIT_SUCCESS;
  }
  ui::Failed(result.error().ToString(), elapsed);
  // Scripts can tell an aborted run, with status 2, from a failed one.
  return result.error().code == qel::Error::kAborted ? 2 : EXIT_FAILURE;
}

int Main(int argc, char** argv) {
  const std::string description =
      fmt::format("Qelvane v{} - Xbox 360 Recompilation Toolkit", kFullSdkVersion);
  CLI::App app(description, "qelvane");
  app.set_version_flag("--version", std::string(kFullSdkVersion));
  app.require_subcommand(1, 1);
  // Options may precede or follow the command.
  app.fallthrough();
  // The options below are bound to these objects by reference, so they must outlive the parse and
  // hold their defaults until then.
  LogOptions log;
  cli::CliContext context;
  app.add_option("--log-level", log.level, "Log level (trace, debug, info, warn, error)")
      ->type_name("LEVEL");
  app.add_option("--log-file", log.file, "Append diagnostics to file")->type_name("PATH");
  app.add_flag("-v,--verbose", context.verbose, "Equivalent to --log-level=trace");
  app.add_flag("-f,--force", context.force, "Skip confirmations and proceed");

  qel::InitLoggingEarly();
  qel::cvar::ApplyEnvironment();
  cli::Action action;
  cli::RegisterCodegen(app, context, action);
  cli::RegisterInit(app, context, action);
  cli::RegisterRecompileTests(app, context, action);
  qel::cvar::RegisterCliOptions(app, "Configuration Variables");
  try {
    app.parse(argc, argv);
  } catch (const CLI::ParseError& error) {
    // Requests for help and the version arrive here too, since CLI11 throws them as parse errors;
    // exit prints the text and returns 0 for them.
    return app.exit(error);
  }
  // Has to wait for the parse, which is what sets `force`.
  context.codegen_force = context.force;

  StartLogging(log, context.verbose);
  StartConsole();
  ui::Title(description);
  const int status = RunAndReport(action);
  ui::Shutdown();
  return status;
}

}  // namespace
}  // namespace qelvane

int main(int argc, char** argv) {
  try {
    return qelvane::Main(argc, argv);
  } catch (const std::exception& error) {
    // Printed directly, because the exception may have come before ui::Init, when the ui functions
    // would throw in turn.
    fmt::print(stderr, "qelvane: {}\n", error.what());
    return EXIT_FAILURE;
  }
}
