#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <thread>

#include "file.h"
#include "guarded.h"
#include "log_channel.h"
#include "settings.h"

namespace orrun {

// Sends an event to the page. Called from any thread; never fails.
using EmitEvent = std::function<void(const std::string& name, const Json& payload)>;

// What window mode shares between its threads:
//  - the GTK thread runs the page's commands, except get_status, which gets a thread per request;
//  - one task thread at a time extracts or builds, with two reader threads while a tool runs;
//  - the log thread batches log lines for the page;
//  - one more thread unpacks the bundled source on the first start.
// Each mutable field has its own lock, and no thread holds two.
struct AppState {
  // The folder of the bundled source once it is unpacked, or none.
  using UnpackedSource = std::shared_future<std::optional<fs::path>>;

  AppState(EmitEvent emit, fs::path settings_path, fs::path log_folder,
           UnpackedSource unpacked_source);
  // Waits for a running task. The real window never destroys its state.
  ~AppState();

  const EmitEvent emit;
  const fs::path settings_path;
  const fs::path log_folder;
  const UnpackedSource unpacked_source;

  Guarded<Settings> settings;
  Guarded<std::deque<std::string>> recent_lines;
  Guarded<LogFile> task_log_file;
  Guarded<std::string> task_log_path;
  LogChannel log_channel;

  std::atomic<bool> busy = false;
  // A build is running, and before it there was a finished one, which can still be played.
  std::atomic<bool> rebuilding = false;
  Guarded<std::jthread> task_thread;

 private:
  void log_thread();

  std::jthread log_thread_;
};

// Creates the log folder, loads the settings and begins to unpack the bundled source if it is
// needed. Throws Error.
std::unique_ptr<AppState> run_setup_hook(EmitEvent emit);

// The repository that the user chose, else the one around the launcher, else the unpacked source,
// for which this waits.
std::optional<fs::path> resolve_repo_root(AppState& state);

}  // namespace orrun
