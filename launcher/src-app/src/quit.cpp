/*
 * Ends the process on request or on a signal, from whichever thread asks first. The tools are
 * ended first, then an unfinished build gets up to 30 seconds, and the process exits without
 * running destructors.
 */
#include "quit.h"

#include <glib-unix.h>

#include <csignal>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "child_process.h"
#include "unfinished_build.h"

namespace orrun {
namespace {

// Locked by quit and never unlocked, so a second call of quit, or await_quit, blocks until the
// process is gone.
std::mutex ending;

}  // namespace

// A task may still be using the launcher's state, so nothing is destroyed. A running game carries
// on.
void quit(int exit_code) {
  ending.lock();
  end_running_tools();
  UnfinishedBuild::await_end(std::chrono::seconds(30));
  std::_Exit(exit_code);
}

void await_quit() { const std::lock_guard lock(ending); }

std::vector<int> ending_signals() {
  std::vector<int> signals = {SIGHUP, SIGINT, SIGTERM};
  // Without a new action, sigaction only reads the current one.
  std::erase_if(signals, [](int signal) {
    struct sigaction action;
    return ::sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_IGN;
  });
  return signals;
}

void quit_on_signals() {
  isolate_tools();
  // The signals get their own context and thread, so they are handled while the main thread is
  // busy with a task. The callback runs as ordinary code there and not inside a signal handler, so
  // quit may lock and wait.
  GMainContext* context = g_main_context_new();
  for (const int signal : ending_signals()) {
    GSource* source = g_unix_signal_source_new(signal);
    // The shell's convention for an end by signal: SIGINT is 2, so the exit code is 130.
    const auto on_signal = [](gpointer signal) -> gboolean { quit(128 + GPOINTER_TO_INT(signal)); };
    g_source_set_callback(source, on_signal, GINT_TO_POINTER(signal), nullptr);
    g_source_attach(source, context);
  }
  std::thread([context] {
    while (true) g_main_context_iteration(context, TRUE);
  }).detach();
}

}  // namespace orrun
