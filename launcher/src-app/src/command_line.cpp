/*
 * Runs the launcher without a window, in one of three modes chosen by the first argument.
 * Preparing unpacks the source, extracts the game and builds it, in that order, and stops at the
 * first step that fails. The other two modes extract a disc image or scan generated code. Each
 * mode turns exceptions into a printed message and an exit code.
 */
#include "command_line.h"

#include <fmt/core.h>

#include <utility>

#include "build_pack.h"
#include "build_with_pack.h"
#include "codecheck.h"
#include "console_reporter.h"
#include "disc_extraction.h"
#include "error.h"
#include "extract_task.h"
#include "msvc_libraries.h"
#include "quit.h"
#include "source_archive.h"
#include "text.h"

namespace orrun {
namespace {

// Exit codes of the process in --prepare mode. kCannotStart also stands for any standard exception
// that reaches run_prepare_mode.
enum PrepareExitCode {
  kReady = 0,
  kCannotStart = 2,
  kExtractionFailed = 3,
  kLicenseNotAccepted = 4,
  kBuildFailed = 5,
};

struct PrepareOptions {
  std::optional<fs::path> root;
  fs::path game;
  bool accept_license = false;
};

// Returns the code it is given, so that a caller can print the message and leave in one statement.
int refuse(PrepareExitCode code, const std::string& message) {
  print_line(stderr, message);
  return code;
}

// Throws Error for an unknown option.
PrepareOptions parse_prepare_options(std::span<const std::string> arguments) {
  PrepareOptions options;
  // The body moves the iterator itself, since some options also consume the argument after them. A
  // last "--dir" or "--game" without a value changes nothing, and a repeated option overrides the
  // earlier one.
  for (auto it = arguments.begin(); it != arguments.end();) {
    const std::string& option = *it++;
    if (option == "--accept-msvc-license") {
      options.accept_license = true;
    } else if (option == "--dir") {
      // Absolute, because the tools run in another working folder.
      if (it != arguments.end()) options.root = fs::current_path() / *it++;
    } else if (option == "--game") {
      if (it != arguments.end()) options.game = *it++;
    } else {
      throw Error("Unknown option " + option);
    }
  }
  return options;
}

LogFile create_prepare_log(const fs::path& root) {
  std::error_code ignored;
  fs::create_directories(root / "logs", ignored);
  // The time in the name keeps the logs of runs that start in different seconds apart.
  return LogFile(root / "logs" / fmt::format("prepare-{}.log", unix_time_seconds()));
}

// The game path and the license are checked before anything is unpacked, so these refusals come
// before the long work and leave the source folder as it was.
int prepare(const PrepareOptions& options) {
  const std::optional<fs::path> release = executable_folder();
  if (!release) return kCannotStart;
  const fs::path root = options.root.value_or(*release);
  // An omitted --game leaves the path empty, which fails this test as well. The error code
  // overload is used so that a failed lookup counts as missing instead of throwing.
  if (std::error_code error; !fs::exists(options.game, error)) {
    return refuse(kCannotStart, "Pass the disc image or game folder with --game.");
  }
  ConsoleReporter reporter(create_prepare_log(root), stdout, stderr);

  const std::optional<fs::path> pack = find_release_pack();
  const fs::path msvc_folder = find_msvc_dir(root);
  if (pack && !options.accept_license && needs_msvc_download(*pack, msvc_folder)) {
    return refuse(kLicenseNotAccepted,
                  "Building needs Microsoft's C++ library and Windows SDK. Tick the option that "
                  "accepts their license.");
  }

  const fs::path source = root / "source";
  try {
    unpack_source(*release / kBundledSource, source, kLauncherVersion);
  } catch (const Error& error) {
    // refuse prints only to standard error, so the failure is logged separately.
    reporter.log(fmt::format("ERROR: {}", error.what()));
    return refuse(kCannotStart,
                  fmt::format("Could not unpack the game's source: {}", error.what()));
  }
  if (!run_extract(reporter, source, options.game, is_folder(options.game))) {
    return kExtractionFailed;
  }

  if (!pack) {
    return refuse(kCannotStart, "The build tools (resources/pack) are missing from this release.");
  }
  if (!build_with_pack(reporter, source, *pack, msvc_folder)) return kBuildFailed;
  print_line(stdout, "progress 1 Ready");
  return kReady;
}

int run_prepare_mode(std::span<const std::string> arguments) {
  // Has to come before prepare, which may start tools that a signal should end.
  quit_on_signals();
  int exit_code;
  try {
    exit_code = prepare(parse_prepare_options(arguments));
  } catch (const std::exception& error) {
    exit_code = refuse(kCannotStart, error.what());
  }
  // A signal also ends the running tool, which looks like a failed build.
  await_quit();
  return exit_code;
}

int run_extract_mode(const fs::path& image, const fs::path& destination) {
  std::optional<std::uint64_t> last_percent;
  // Printing happens only when the whole percentage changes: 994 and 999 of 1000 both give 99, so
  // the second prints nothing. last_percent starts empty, so the first call prints even at 0%. The
  // division relies on extract_disc reporting a total of at least 1.
  const auto print_extract_progress = [&](std::uint64_t done, std::uint64_t total,
                                          const std::string& path) {
    const std::uint64_t percent = done * 100 / total;
    if (std::exchange(last_percent, percent) == percent) return;
    print_line(stdout, fmt::format("{}% {}", percent, path));
  };
  try {
    const std::size_t count = extract_disc(image, destination, print_extract_progress);
    print_line(stdout, fmt::format("extracted {} files", count));
    return 0;
  } catch (const std::exception& error) {
    print_line(stdout, fmt::format("error: {}", error.what()));
    return 1;
  }
}

// Exits with 0 if nothing is found, 1 if there are hazards and 2 if the scan itself fails, so a
// script can tell the last two apart.
int run_check_mode(const fs::path& folder) {
  try {
    const std::vector<HazardCount> hazards = scan_generated(folder);
    for (const HazardCount& hazard : hazards) print_line(stdout, format_hazard(hazard));
    print_line(stdout, fmt::format("{} hazard kinds", hazards.size()));
    return hazards.empty() ? 0 : 1;
  } catch (const std::exception& error) {
    print_line(stdout, fmt::format("error: {}", error.what()));
    return 2;
  }
}

}  // namespace

std::optional<int> run_command_line_mode(std::span<const std::string> arguments) {
  if (arguments.empty()) return std::nullopt;
  const std::string& mode = arguments.front();
  const std::span rest = arguments.subspan(1);
  if (mode == "--prepare") return run_prepare_mode(rest);
  // A wrong number of arguments does not match, and the call then falls through to the empty
  // result. --prepare takes any number, because it parses its own options.
  if (mode == "--extract" && rest.size() == 2) return run_extract_mode(rest[0], rest[1]);
  if (mode == "--check-generated" && rest.size() == 1) return run_check_mode(rest[0]);
  return std::nullopt;
}

}  // namespace orrun
