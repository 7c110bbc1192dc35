/*
 * Carries out the commands that the page sends. dispatch_command finds the handler by name in a
 * table, and the handler reads its arguments from the Request, works on the shared AppState and
 * returns JSON, with null where there is nothing to tell. Failures are thrown as Error with a text
 * meant for the user. Extraction and building are handed to start_task, while the game itself is
 * started as a detached program.
 */
#include "commands.h"

#include <fmt/core.h>

#include <nlohmann/json.hpp>

#include "build_task.h"
#include "built_game.h"
#include "child_process.h"
#include "error.h"
#include "extract_task.h"
#include "repository.h"
#include "status.h"
#include "text.h"
#include "window_task.h"

namespace orrun {
namespace {

// Returns a reference into the request's arguments, so it is valid only as long as they are. The
// type must match exactly, and a missing argument gives the same error as one of the wrong type.
const Json& argument(const Request& request, const char* name, Json::value_t type) {
  const auto value = request.arguments.find(name);
  if (value == request.arguments.end() || value->type() != type) {
    throw Error(fmt::format("The command {} needs the argument {} of type {}.", request.command,
                            name, Json(type).type_name()));
  }
  return *value;
}

fs::path require_repo_root(AppState& state) {
  const std::optional<fs::path> root = resolve_repo_root(state);
  if (!root) throw Error(kNoRepository);
  return *root;
}

Json get_status(AppState& state, const Request& request) {
  return status_to_json(build_status(state, request.refresh_hz));
}

Json get_log(AppState& state, const Request&) {
  const std::deque<std::string> lines = state.recent_lines.get();
  return {{"path", state.task_log_path.get()}, {"lines", lines}};
}

Json save_settings(AppState& state, const Request& request) {
  Settings settings = settings_from_json(argument(request, "settings", Json::value_t::object));
  // Comes before storing, so that the file, the shared state and the reply all hold the cleaned
  // values.
  settings.sanitize();
  const std::string root(trim(settings.repo_root.value_or("")));
  // A folder that is already chosen may be on a disk that is missing now.
  if (!root.empty() && root != state.settings.get().repo_root && !is_repo(root)) {
    throw Error(
        "That folder is not the Orrun: Velkadia repository. It must contain tools and port "
        "folders.");
  }
  // A blank folder clears the choice instead of storing an empty path.
  settings.repo_root = root.empty() ? std::nullopt : std::optional(root);
  // The file is written first, so if that throws, the settings in memory stay as they were.
  store_settings(state.settings_path, settings);
  state.settings.set(settings);
  return settings_to_json(settings);
}

Json start_extract(AppState& state, const Request& request) {
  const fs::path path = argument(request, "path", Json::value_t::string).get<std::string>();
  const bool folder = argument(request, "folder", Json::value_t::boolean);
  const fs::path root = require_repo_root(state);
  if (folder && !is_folder(path)) throw Error("That folder does not exist.");
  if (!folder && !is_file(path)) throw Error("That disc image does not exist.");
  // The lambda copies its values, so the task does not depend on locals of this call.
  start_task(state, "extract",
             [=](Reporter& reporter) { return run_extract(reporter, root, path, folder); });
  return nullptr;
}

Json start_build(AppState& state, const Request& request) {
  const fs::path root = require_repo_root(state);
  if (build_status(state, request.refresh_hz).needs_license) {
    throw Error("Accept Microsoft's license terms first.");
  }
  // Here `state` is captured by reference and must outlive the task; `root` is copied.
  start_task(state, "build", [=, &state](Reporter& reporter) {
    // Noted before run_build changes anything. play reads this flag and skips its own check while
    // a game that was already built is being rebuilt.
    state.rebuilding = is_built(root, check_game_files(root));
    return run_build(reporter, root);
  });
  return nullptr;
}

Json play(AppState& state, const Request& request) {
  // One copy of the settings is used throughout, so a save that happens meanwhile cannot mix old
  // and new values in the game's arguments.
  const Settings settings = state.settings.get();
  const fs::path root = require_repo_root(state);
  if (!state.rebuilding && !is_built(root, check_game_files(root))) {
    throw Error("The game is not built yet. Run Build first.");
  }
  // A frame rate chosen by the user wins; otherwise it is derived from the display's refresh rate,
  // which is 0 when unknown.
  const std::uint32_t fps = settings.fps.value_or(automatic_fps(request.refresh_hz));
  Command game = {
      game_program(root),
      {
          fmt::format("--orrun_target_fps={}", fps),
          "--game_data_root",
          assets_folder(root),
          settings.native_primary ? "--orrun_native_primary" : "--no-orrun_native_primary",
          settings.fullscreen ? "--fullscreen" : "--no-fullscreen",
      },
      port_folder(root)};
  // Left out when no resolution is set, so that the game gets no empty value.
  if (!settings.resolution.empty()) game.arguments.push_back("--resolution=" + settings.resolution);
  with_error_prefix("Could not start the game: ",
                    [&] { start_detached(game, ChildOutput::kDiscard); });
  return nullptr;
}

Json open_log_dir(AppState& state, const Request&) {
  start_detached({kFileBrowser, {state.log_folder}}, ChildOutput::kInherit);
  return nullptr;
}

// The names are what the page sends, so a new handler can be reached only after it is entered
// here.
constexpr struct {
  std::string_view name;
  Json (*run)(AppState&, const Request&);
} kCommands[] = {
    {"get_status", get_status},       {"get_log", get_log},
    {"save_settings", save_settings}, {"start_extract", start_extract},
    {"start_build", start_build},     {"play", play},
    {"open_log_dir", open_log_dir},
};

}  // namespace

// get_status may therefore run at the same time as a command on the GTK thread, so what it touches
// in AppState has to allow that.
bool runs_on_worker(const std::string& command) { return command == "get_status"; }

Json dispatch_command(AppState& state, const Request& request) {
  for (const auto& [name, run] : kCommands) {
    if (name == request.command) return run(state, request);
  }
  throw Error("There is no command " + request.command + ".");
}

}  // namespace orrun
