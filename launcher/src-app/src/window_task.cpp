/*
 * Runs one task at a time on its own thread and reports its course to the page and the logs.
 * start_task claims state.busy and opens a new log, then run_task does the work with a
 * WindowReporter, gives the claim back and emits "task-finished".
 */
#include "window_task.h"

#include <fmt/core.h>

#include <nlohmann/json.hpp>

#include "error.h"
#include "task_lock.h"

namespace orrun {
namespace {

constexpr std::size_t kMaxRecentLines = 4000;

// Keeps only a reference, so the AppState must outlive the task.
class WindowReporter final : public Reporter {
 public:
  explicit WindowReporter(AppState& state) : state_(state) {}

  void progress(double percent, const std::string& text) override {
    state_.emit("progress", {{"percent", percent}, {"text", text}});
  }

  void log(const std::string& line) override {
    state_.recent_lines.with([&](std::deque<std::string>& lines) {
      if (lines.size() == kMaxRecentLines) lines.pop_front();
      lines.push_back(line);
    });
    state_.task_log_file.with([&](LogFile& file) { file.write_line(line); });
    state_.log_channel.send(line);
  }

  void step(const std::string& task, const std::string& step, StepState state,
            const std::string& message) override {
    state_.emit("step",
                {{"task", task}, {"step", step}, {"state", name_of(state)}, {"message", message}});
  }

 private:
  AppState& state_;
};

// Call this only while holding state.busy, so that no earlier task still writes to the log being
// replaced.
void begin_task_log(AppState& state, const std::string& task) {
  const fs::path path = state.log_folder / fmt::format("{}-{}.log", task, unix_time_seconds());
  state.task_log_file.set(LogFile(path));
  state.task_log_path.set(path);
  state.recent_lines.set({});
}

void run_task(AppState& state, const std::string& task,
              const std::function<bool(Reporter&)>& work) {
  WindowReporter reporter(state);
  bool ok = false;
  try {
    ok = work(reporter);
  } catch (const std::exception& error) {
    // An exception counts as a failure of the task, and ok stays false.
    reporter.fail(task, task, error.what());
  }
  // In this order, because the page may start the next task as soon as it sees the event.
  state.rebuilding = false;
  state.busy = false;
  state.emit("task-finished", {{"task", task}, {"ok", ok}});
}

}  // namespace

void start_task(AppState& state, const std::string& task, std::function<bool(Reporter&)> work) {
  // Sets the flag and reads its old value in one step, so only one of two simultaneous calls gets
  // through.
  if (state.busy.exchange(true)) throw Error(kTaskRunning);
  try {
    begin_task_log(state, task);
    state.task_thread.with([&](std::jthread& thread) {
      // Assigning joins the previous thread. That one has already cleared busy, so it has at most
      // its last event left to send.
      thread = std::jthread(run_task, std::ref(state), task, std::move(work));
    });
  } catch (const std::exception& error) {
    // Without this, a failed start would block all later tasks.
    state.busy = false;
    throw Error(std::string("Could not start the task: ") + error.what());
  }
}

}  // namespace orrun
