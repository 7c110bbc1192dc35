/*
 * Starts other programs through GIO in three ways: with output streamed to a Reporter, with output
 * captured as a string, or detached. All three go through spawn, which turns a Command into a
 * GSubprocess. Streamed tools are also recorded in the shared, locked Tools state while they run,
 * so that another thread can signal their process groups and block new starts.
 */
#include "child_process.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gio/gio.h>
#include <signal.h>
#include <unistd.h>

#include <map>
#include <thread>

#include "child_output.h"
#include "error.h"
#include "guarded.h"
#include "text.h"

namespace orrun {
namespace {

struct Tools {
  bool isolated = false;
  bool ending = false;
  std::map<GSubprocess*, pid_t> process_groups;
};

Guarded<Tools> tools;

// Standard input is the null device.
GSubprocess* spawn(const Command& command, int flags, bool new_session = false) {
  g_autoptr(GSubprocessLauncher) launcher =
      g_subprocess_launcher_new(static_cast<GSubprocessFlags>(flags));
  if (!command.working_folder.empty()) {
    g_subprocess_launcher_set_cwd(launcher, command.working_folder.c_str());
  }
  // Each change applies to the child's environment alone; TRUE lets a new value replace one that
  // is inherited.
  for (const auto& [name, value] : command.environment) {
    if (value.empty()) {
      g_subprocess_launcher_unsetenv(launcher, name.c_str());
    } else {
      g_subprocess_launcher_setenv(launcher, name.c_str(), value.c_str(), TRUE);
    }
  }
  if (new_session) {
    // Not just a group: a background group would be stopped when it reads from the terminal.
    g_subprocess_launcher_set_child_setup(launcher, [](gpointer) { ::setsid(); }, nullptr, nullptr);
  }
  if (command.inherited_descriptor >= 0) {
    // The child sees the descriptor as number 3, the first after the standard streams. take_fd
    // takes ownership of the duplicate made here, so the caller's own descriptor stays open and
    // remains the caller's to close.
    constexpr int kFirstFree = STDERR_FILENO + 1;
    g_subprocess_launcher_take_fd(
        launcher, ::fcntl(command.inherited_descriptor, F_DUPFD_CLOEXEC, kFirstFree), kFirstFree);
  }
  // These pointers borrow from the command's strings, and the list must end with a null pointer.
  std::vector<const char*> argv = {command.program.c_str()};
  for (const std::string& argument : command.arguments) argv.push_back(argument.c_str());
  argv.push_back(nullptr);

  g_autoptr(GError) error = nullptr;
  GSubprocess* process = g_subprocess_launcher_spawnv(launcher, argv.data(), &error);
  if (!process) throw Error(error->message);
  return process;
}

// A tool that end_running_tools knows about while this object exists.
class RunningTool {
 public:
  explicit RunningTool(const Command& command) {
    // The check, the start and the registration share one lock. Without that, end_running_tools
    // could run between them and miss a tool that is just starting.
    tools.with([&](Tools& tools) {
      if (tools.ending) throw Error("The launcher is closing");
      process_ = spawn(command, G_SUBPROCESS_FLAGS_STDOUT_PIPE | G_SUBPROCESS_FLAGS_STDERR_PIPE,
                       tools.isolated);
      // There is no identifier if the process has already exited.
      const char* id = g_subprocess_get_identifier(process_);
      // setsid made the child the leader of its own group, so its process identifier is also the
      // group's identifier.
      if (tools.isolated && id) tools.process_groups[process_] = std::atoi(id);
    });
  }
  RunningTool(const RunningTool&) = delete;
  ~RunningTool() {
    // The entry goes before the reference is dropped, so that the map does not keep a pointer to a
    // freed process.
    tools.with([&](Tools& tools) { tools.process_groups.erase(process_); });
    g_object_unref(process_);
  }

  GSubprocess* process() const { return process_; }

 private:
  GSubprocess* process_;
};

// Runs on a thread of its own until the stream ends. A line may be split over two reads, so the
// unfinished part is carried over in `line`: reads of "ab\ncd" and "ef\n" report "ab" and then
// "cdef".
void read_child_output(Reporter& reporter, GInputStream* stream) {
  std::string line;
  char buffer[8 << 10];
  gssize count;
  while ((count = g_input_stream_read(stream, buffer, sizeof(buffer), nullptr, nullptr)) > 0) {
    std::string_view bytes(buffer, count);
    while (bytes.contains('\n')) {
      report_child_line(reporter, line.append(take_until(bytes, '\n')));
      line.clear();
    }
    line += bytes;
  }
  // Zero means the end of the stream, where a last line without a line feed is still due. After a
  // read error the partial line is dropped.
  if (count == 0) report_child_line(reporter, line);
  g_input_stream_close(stream, nullptr, nullptr);
}

}  // namespace

bool run_child(Reporter& reporter, const Command& command) {
  reporter.log(fmt::format("> {} {}", command.program, fmt::join(command.arguments, " ")));
  const RunningTool tool = with_error_prefix("Could not start " + command.program + ": ",
                                             [&] { return RunningTool(command); });
  GSubprocess* process = tool.process();
  // Each pipe has its own reader, because a tool blocks once a pipe that nobody empties is full.
  // The reporter therefore gets calls from two threads at once. The threads are declared after
  // `tool`, so they are joined before it releases the process, and all output has been passed on
  // by the time this function returns.
  const std::jthread output_reader(read_child_output, std::ref(reporter),
                                   g_subprocess_get_stdout_pipe(process));
  const std::jthread error_reader(read_child_output, std::ref(reporter),
                                  g_subprocess_get_stderr_pipe(process));
  g_autoptr(GError) error = nullptr;
  if (!g_subprocess_wait(process, nullptr, &error)) throw Error(error->message);
  return g_subprocess_get_successful(process);
}

void run_tool(Reporter& reporter, const Command& command) {
  if (run_child(reporter, command)) return;
  throw Error(
      fmt::format("{} failed. Open the log for details.", after_last_slash(command.program)));
}

// A program that cannot start, fails or prints only blanks gives the same empty result, so callers
// cannot tell these cases apart.
std::optional<std::string> run_captured(const Command& command) {
  g_autoptr(GSubprocess) process = nullptr;
  try {
    process = spawn(command, G_SUBPROCESS_FLAGS_STDOUT_PIPE | G_SUBPROCESS_FLAGS_STDERR_SILENCE);
  } catch (const Error&) {
    return std::nullopt;
  }
  g_autoptr(GBytes) bytes = nullptr;
  if (!g_subprocess_communicate(process, nullptr, nullptr, &bytes, nullptr, nullptr) ||
      !g_subprocess_get_successful(process)) {
    return std::nullopt;
  }
  gsize size;
  const auto* data = static_cast<const char*>(g_bytes_get_data(bytes, &size));
  const std::string text = to_valid_utf8(trim({data, size}));
  return text.empty() ? std::nullopt : std::optional(text);
}

void start_detached(const Command& command, ChildOutput output) {
  // With kInherit only standard input needs a flag, since GIO lets a child inherit standard output
  // and error by default.
  const int flags = output == ChildOutput::kInherit
                        ? G_SUBPROCESS_FLAGS_STDIN_INHERIT
                        : G_SUBPROCESS_FLAGS_STDOUT_SILENCE | G_SUBPROCESS_FLAGS_STDERR_SILENCE;
  // A session of its own, so that the program outlives the launcher's terminal. GIO still reaps it.
  g_object_unref(spawn(command, flags, /*new_session=*/true));
}

// Must run before the first tool starts: a tool that is already running has no entry in
// process_groups and would not be signalled.
void isolate_tools() {
  tools.with([](Tools& tools) { tools.isolated = true; });
}

void end_running_tools() {
  tools.with([](Tools& tools) {
    tools.ending = true;
    // A negative number makes kill signal the whole group. Without isolate_tools the map is empty,
    // and only the ban on new tools takes effect.
    for (const auto& [process, group] : tools.process_groups) ::kill(-group, SIGTERM);
  });
}

}  // namespace orrun
