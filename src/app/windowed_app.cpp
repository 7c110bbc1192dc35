/*
 * Takes a program from its command line to its exit code. RunWindowedApp settles the settings,
 * starts the log and picks a context with or without a window; RunApp then creates the app in it,
 * starts it, runs the message loop and stops it. The settings must be complete before StartLogging
 * and WantsWindow, since both read them. The context is created outside RunApp and so outlives the
 * app that refers to it.
 */
#include <qel/cvar.h>
#include <qel/filesystem/host_file.h>
#include <qel/log_config.h>
#include <qel/path.h>
#include <qel/platform/termination_signal.h>
#include <qel/ui/flags.h>
#include <qel/ui/windowed_app.h>
#include <qel/ui/windowed_app_context_sdl.h>

#include <cstdlib>
#include <exception>
#include <filesystem>
#include <string>
#include <vector>

#include "app/console_app_context.h"

namespace qel::ui {
namespace {

// The oldest logs are deleted while the total size is larger.
constexpr u64 kMaximumLogBytes = 64 * 1024 * 1024;
// A longer log loses its middle.
constexpr u64 kLongestLogBytes = 32 * 1024 * 1024;

void StartLogging(const std::string& name, const std::filesystem::path& config_file) {
  // Only a level that somebody has set is handed over, not the flag's own default.
  const bool level_chosen = cvar::GetFlagSource("log_level") != cvar::Source::Default;
  LogConfig config = BuildLogConfig(level_chosen ? cvar::GetFlagByName("log_level") : "",
                                    ParseCategoryLevelsFromConfig(config_file));
  ApplyLogCvarOverrides(config);
  // Comes after the other sources of the level, so that the verbose flag overrides them.
  if (FLAGS_log_verbose_storage_()) config.level = spdlog::level::trace;
  config.console = true;
  config.app_name = name;
  config.max_total_log_bytes = kMaximumLogBytes;
  config.max_log_bytes = kLongestLogBytes;
  try {
    InitLogging(config);
  } catch (const std::exception& error) {
    // A game is worth playing without a log file.
    config.log_file.clear();
    // The second attempt does without a file and so drops both names. It is outside the try block,
    // so if it fails too, the exception reaches the caller.
    config.app_name.clear();
    InitLogging(config);
    QEL_LOG_WARN(log::core, "There is no log file: {}", error.what());
  }
  RegisterLogLevelCallback();
}

using AppFactory = std::unique_ptr<WindowedApp> (*)(WindowedAppContext& app_context);

// A failed Start skips the loop and Stop, and leaves the cleaning up to the app's destructor.
template <typename Context>
int RunApp(Context& context, AppFactory create, const std::filesystem::path& config_file) {
  // Declared before the app and so destroyed after it: a signal during the app's destruction still
  // finds a handler and a live context.
  const platform::TerminationSignal termination(
      [&] { context.CallInUIThreadDeferred([&] { context.QuitFromUIThread(); }); });
  try {
    const std::unique_ptr<WindowedApp> app = create(context);
    app->set_config_file(config_file);
    if (!app->Start()) return EXIT_FAILURE;
    const int loop_result = context.RunMainMessageLoop();
    const int app_result = app->Stop();
    // The loop's failure takes precedence: 1 from the loop and 3 from the app give 1, but 0 and 3
    // give 3.
    return loop_result != 0 ? loop_result : app_result;
  } catch (const std::exception& error) {
    // By now the app has been destroyed, as it was local to the try block.
    QEL_LOG_ERROR(log::core, "{}", error.what());
    return EXIT_FAILURE;
  }
}

// A saved `headless` only answers the game's prompts: without a window there would be no overlay in
// which to switch it off again.
bool WantsWindow() {
  // With `headless` set on the command line there is no window; set in the config file, there is
  // one.
  return !FLAGS_headless_storage_() || cvar::GetFlagSource("headless") == cvar::Source::Config;
}

}  // namespace

int RunWindowedApp(int argc, char** argv, const std::string& name, AppFactory create) {
  const std::filesystem::path config_file =
      filesystem::GetExecutableFolder() / to_path(name + ".toml");
  // Unknown arguments are kept until the log exists and can report them.
  const std::vector<std::string> unused = cvar::Init(argc, argv);
  cvar::LoadConfig(config_file);
  cvar::ApplyEnvironment();
  cvar::FinalizeInit();
  StartLogging(name, config_file);
  for (const std::string& argument : unused) {
    QEL_LOG_WARN(log::core, "'{}' is no option and has no effect", argument);
  }

  if (WantsWindow()) {
    // Limited to this block, so a context that failed to initialize is gone before the console one
    // is created.
    SDLWindowedAppContext context;
    if (context.Initialize()) return RunApp(context, create, config_file);
    QEL_LOG_WARN(log::core, "No display could be opened; running without a window");
  }
  ConsoleAppContext context;
  return RunApp(context, create, config_file);
}

}  // namespace qel::ui
