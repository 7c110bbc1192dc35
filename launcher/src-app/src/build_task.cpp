/*
 * Chooses between the two ways to build the game and carries out the one that uses the
 * repository's scripts. run_build hands over to build_with_pack when a pack is found; otherwise
 * build_with_scripts checks the preconditions, takes the task lock and runs the steps of
 * kScriptSteps in order. Failures reach the page through the reporter, and the build record is
 * written only after every check has passed.
 */
#include "build_task.h"

#include <fmt/format.h>

#include "build_pack.h"
#include "build_with_pack.h"
#include "built_game.h"
#include "child_process.h"
#include "error.h"
#include "file.h"
#include "game_files.h"
#include "msvc_libraries.h"
#include "prerequisites.h"
#include "repository.h"
#include "task_lock.h"
#include "unfinished_build.h"

namespace orrun {
namespace {

constexpr char kBadGameFiles[] = "Game files are missing or not the supported version.";

struct ScriptStep {
  const char* name;
  std::string label;
  const char* script;
  bool optional = false;
};

const ScriptStep kScriptSteps[] = {
    {"setup", "Set up toolchain", kSetupScript},
    {"patch", "Patch SDK", kPatchScript, true},
    {"compile", "Compile game", kBuildScript},
};

bool has_game_files(const fs::path& repo_root) {
  return check_game_files(repo_root).state == GameState::kOk;
}

// Gathers all missing prerequisites before it answers, so the user sees them in one message. Game
// files are looked at only when none is missing.
std::optional<std::string> unmet_precondition(const fs::path& repo_root) {
  std::vector<std::string> missing;
  for (const Prereq& prereq : check_prereqs()) {
    if (!prereq.ok) missing.push_back(prereq.name);
  }
  if (!missing.empty()) {
    return fmt::format("Missing: {}. Install them, then try again.", fmt::join(missing, ", "));
  }
  if (!has_game_files(repo_root)) return kBadGameFiles;
  return std::nullopt;
}

bool run_script(Reporter& reporter, const fs::path& repo_root, const ScriptStep& step,
                const TaskLock& lock) {
  reporter.step(kBuildTask, step.name, StepState::kRunning, step.label + "...");
  reporter.log(fmt::format("== {} ({}) ==", step.label, step.script));
  // A script that fails and one that cannot be started end in the same handler, so both are
  // reported as a failure of this step.
  try {
    if (!run_child(reporter, {.program = kScriptInterpreter,
                              .arguments = {step.script},
                              .working_folder = repo_root,
                              .inherited_descriptor = lock.descriptor()})) {
      throw Error(step.label + " failed. Open the Log page for details.");
    }
  } catch (const std::exception& error) {
    reporter.step(kBuildTask, step.name, StepState::kFailed, error.what());
    return false;
  }
  reporter.step(kBuildTask, step.name, StepState::kDone, step.label + " done.");
  return true;
}

bool build_with_scripts(Reporter& reporter, const fs::path& repo_root) {
  if (const auto problem = unmet_precondition(repo_root)) {
    reporter.fail(kBuildTask, "setup", *problem);
    return false;
  }
  const TaskLock lock(repo_root);
  // Read before any script runs, so the record describes what the build started from. If the game
  // files change meanwhile, is_built finds a difference and does not count the game as built.
  const std::string input = build_input(repo_root);
  std::optional<UnfinishedBuild> unfinished;
  try {
    unfinished.emplace(default_build_folder(repo_root), repo_root);
  } catch (const Error& error) {
    reporter.fail(kBuildTask, "setup", error.what());
    return false;
  }
  bool ok = true;
  for (const ScriptStep& step : kScriptSteps) {
    // After a failure the remaining steps are still reported, as skipped: if "setup" fails, so are
    // "patch" and "compile". An absent optional script is skipped too, but leaves `ok` true, so
    // "compile" still runs.
    if (!ok || (step.optional && !is_file(repo_root / step.script))) {
      reporter.step(kBuildTask, step.name, StepState::kSkipped, "");
    } else {
      // The old record goes only when compiling is about to begin, so a failure in "setup" or
      // "patch" leaves an earlier game marked as built. The string_view makes this compare text,
      // not addresses.
      if (std::string_view(step.script) == kBuildScript) {
        remove_build_record(default_build_folder(repo_root));
      }
      ok = run_script(reporter, repo_root, step, lock);
    }
  }
  if (!ok) return false;
  try {
    if (!is_file(game_program(repo_root))) throw Error(kGameNotProduced);
    // Comes before the record: if this throws, no record is written. The handler then turns
    // "compile", already reported as done, into a failure.
    unfinished->finish();
    write_build_record(default_build_folder(repo_root), input);
  } catch (const Error& error) {
    reporter.step(kBuildTask, "compile", StepState::kFailed, error.what());
    return false;
  }
  return true;
}

}  // namespace

bool run_build(Reporter& reporter, const fs::path& repo_root) {
  const std::optional<fs::path> pack = find_build_pack(repo_root);
  if (!pack) return build_with_scripts(reporter, repo_root);
  if (!has_game_files(repo_root)) {
    reporter.step(kBuildTask, "msvc", StepState::kFailed, kBadGameFiles);
    return false;
  }
  return build_with_pack(reporter, repo_root, *pack, find_msvc_dir(data_folder()));
}

}  // namespace orrun
