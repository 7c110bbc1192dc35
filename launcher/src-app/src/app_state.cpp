/*
 * Sets up and tears down the state that window mode's threads share, and picks the repository to
 * work on. run_setup_hook builds the state around a future that unpack_bundled_source fulfils,
 * either at once or from a detached thread. resolve_repo_root reads that future last, so it can
 * block only when neither the user's choice nor the launcher's surroundings give a repository.
 */
#include "app_state.h"

#include <nlohmann/json.hpp>

#include "error.h"
#include "repository.h"
#include "source_archive.h"
#include "text.h"

namespace orrun {
namespace {

// In the background, because a disk that is busy writing the player's disc image can take a minute.
AppState::UnpackedSource unpack_bundled_source() {
  std::promise<std::optional<fs::path>> unpacked;
  AppState::UnpackedSource result = unpacked.get_future();
  const std::optional<fs::path> folder = executable_folder();
  if (find_repo_near_exe() || !folder || !is_file(*folder / kBundledSource)) {
    // Makes the future ready at once, so that resolve_repo_root does not wait when there is
    // nothing to unpack.
    unpacked.set_value(std::nullopt);
    return result;
  }
  std::thread([unpacked = std::move(unpacked), archive = *folder / kBundledSource]() mutable {
    const fs::path source = data_folder() / "source";
    bool is_unpacked = false;
    try {
      unpack_source(archive, source, kLauncherVersion, [&] {
        // A promise takes one value. If unpack_source throws after this callback, the flag stops
        // the handler from setting a second, which would throw out of the thread and end the
        // program.
        is_unpacked = true;
        unpacked.set_value(source);
      });
    } catch (const Error& error) {
      print_line(stderr, std::string("could not unpack the bundled source: ") + error.what());
      if (!is_unpacked) unpacked.set_value(std::nullopt);
    }
  }).detach();
  return result;
}

}  // namespace

AppState::AppState(EmitEvent emit, fs::path settings_path, fs::path log_folder,
                   UnpackedSource unpacked_source)
    : emit(std::move(emit)),
      settings_path(std::move(settings_path)),
      log_folder(std::move(log_folder)),
      unpacked_source(std::move(unpacked_source)),
      log_thread_(&AppState::log_thread, this) {
  // The parameter of the same name has been moved from, so the path must come from the member.
  settings.set(load_settings(this->settings_path));
}

AppState::~AppState() {
  // Assigning an empty jthread joins the task, so the channel closes after the task's last line.
  // log_thread_ is joined after this body, once log_thread has received an empty batch.
  task_thread.set({});
  log_channel.close();
}

void AppState::log_thread() {
  while (true) {
    const std::vector<std::string> batch = log_channel.receive_batch();
    if (batch.empty()) return;
    emit("log-lines", batch);
  }
}

std::unique_ptr<AppState> run_setup_hook(EmitEvent emit) {
  const fs::path log_folder = data_folder() / "logs";
  with_error_prefix("Could not create " + log_folder.string() + ": ",
                    [&] { create_folders(log_folder); });
  return std::make_unique<AppState>(std::move(emit), config_folder() / "settings.json", log_folder,
                                    unpack_bundled_source());
}

std::optional<fs::path> resolve_repo_root(AppState& state) {
  const std::optional<std::string> chosen = state.settings.get().repo_root;
  if (chosen && !chosen->empty() && is_repo(*chosen)) return fs::absolute(*chosen);
  if (const auto near = find_repo_near_exe()) return near;
  const std::optional<fs::path> unpacked = state.unpacked_source.get();
  return unpacked && is_repo(*unpacked) ? unpacked : std::nullopt;
}

}  // namespace orrun
