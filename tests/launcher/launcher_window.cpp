/*
 * Drives the launcher's page and the native file chooser as a user would, and follows the game
 * that the launcher starts. Page actions go through the WebDriver base class, while dialogs are
 * handled with xdotool on the virtual display. Progress is made by polling: a step waits until the
 * page shows the expected text and throws with what it shows instead. The game is found by its
 * executable in /proc and held by a pidfd, since a process that is no child cannot be waited for
 * in the usual way.
 */
#include "launcher_window.h"

#include <fmt/core.h>
#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <stdexcept>
#include <thread>

namespace orrun::test {

using namespace std::chrono_literals;
using qel::test::WaitUntil;

const fs::path kLauncher = LAUNCHER_FOLDER "/release/orrun_launcher";
const fs::path kGameDisc = LAUNCHER_FOLDER "/game.iso";

namespace {

// Returns a pidfd, or -1.
int OpenProcessOf(const fs::path& program) {
  // Finds the process whose executable is this very file. The comparison is by file identity and
  // not by name, so links and other spellings of the path match too.
  for (const fs::path& folder : fs::directory_iterator("/proc")) {
    // Entries that are no processes, such as "self" or "meminfo", give 0 and are skipped.
    const pid_t id = std::atoi(folder.filename().c_str());
    // Takes the error for a process that has just ended or whose executable may not be read; it
    // then counts as no match.
    std::error_code error;
    if (id > 0 && fs::equivalent(folder / "exe", program, error)) {
      // Unlike the number, the descriptor goes on meaning this process after it has ended, so a
      // later signal cannot hit another one that got the same number.
      return static_cast<int>(::syscall(SYS_pidfd_open, id, 0));
    }
  }
  return -1;
}

}  // namespace

std::vector<std::string> EnvironmentFor(const LauncherHome& home,
                                        const std::vector<std::string>& additions) {
  const std::string folder = home.path();
  std::vector<std::string> environment = {
      "HOME=" + folder, "XDG_CONFIG_HOME=" + folder + "/config",
      "XDG_DATA_HOME=" + folder + "/data", "XDG_CACHE_HOME=" + folder + "/cache",
      // Nothing of the user's desktop session is used.
      "GDK_BACKEND=x11", "GSETTINGS_BACKEND=memory", "GIO_USE_VFS=local", "NO_AT_BRIDGE=1",
      "DBUS_SESSION_BUS_ADDRESS=disabled:", "ORRUN_BUILD_PACK", "ORRUN_BUILD_DIR",
      "ORRUN_MSVC_DIR"};
  // An addition may repeat a name from the list above, as the consent test does with
  // ORRUN_BUILD_PACK, and then stands after it.
  environment.insert(environment.end(), additions.begin(), additions.end());
  return environment;
}

RunningGame::RunningGame(const fs::path& repository) : log_folder_(repository / "port/logs") {
  const fs::path program = repository / "port/out/build/linux-amd64-relwithdebinfo/orrun";
  // Scans /proc anew at each attempt, because the launcher may need a while to start the game. If
  // this throws, no destructor runs, but process_ is then still negative and there is nothing to
  // close.
  if (!WaitUntil([&] { return (process_ = OpenProcessOf(program)) >= 0; })) {
    throw std::runtime_error("the game is not running; its log is:\n" + Log());
  }
}

RunningGame::~RunningGame() {
  // Fails without effect if the game has already ended. The wait that follows keeps the game from
  // writing into its folders while the test removes them.
  Signal(SIGKILL);
  WaitForExit();
  ::close(process_);
}

std::string RunningGame::Log() const {
  std::string log;
  std::error_code error;
  // With the error code, a folder that does not exist yet reads as an empty log instead of
  // throwing.
  for (const fs::path& file : fs::directory_iterator(log_folder_, error)) {
    log += qel::test::ReadAll(file);
  }
  return log;
}

bool RunningGame::WaitForLog(const std::string& text) const {
  // The end of the game ends the wait too, as no more text will come. The log is read once more
  // afterwards, which also catches a line written just before the exit.
  WaitUntil([&] { return !IsRunning() || Log().contains(text); });
  return Log().contains(text);
}

bool RunningGame::IsRunning() const {
  // A pidfd becomes readable when its process ends. With a timeout of 0, poll returns at once, and
  // 0 ready descriptors mean that the game still runs.
  pollfd exited = {process_, POLLIN};
  return ::poll(&exited, 1, 0) == 0;
}

void RunningGame::Signal(int signal) const {
  ::syscall(SYS_pidfd_send_signal, process_, signal, nullptr, 0);
}

bool RunningGame::WaitForExit() const {
  return WaitUntil([&] { return !IsRunning(); });
}

LauncherWindow::LauncherWindow(const qel::test::VirtualDisplay& display, const LauncherHome& home,
                               const std::vector<std::string>& environment, const fs::path& program)
    : WebDriver(display, program, EnvironmentFor(home, environment)),
      display_(display),
      home_(home) {
  // The typeof keeps the script from failing while the page has not declared its state yet. Once a
  // status is there, the other methods have something to read.
  const char* has_status = "return typeof state == 'object' && state.status != null";
  if (!WaitUntil([&] { return Evaluate(has_status) == "true"; })) {
    throw std::runtime_error("the launcher's page did not load");
  }
}

void LauncherWindow::WaitForText(const std::string& selector, const std::string& text,
                                 std::chrono::seconds limit) const {
  if (WaitUntil([&] { return Text(selector) == text; }, limit)) return;
  throw std::runtime_error(
      fmt::format("{} does not read \"{}\". The page shows:\n{}", selector, text, Text("body")));
}

void LauncherWindow::Press(const std::string& label) const {
  // A disabled button does not match the selector and reads as empty text, so this one wait covers
  // both the label and the enabled state.
  WaitForText("#main-button:enabled", label);
  Click("#main-button");
}

void LauncherWindow::Choose(const std::string& dialog_title, const fs::path& path) const {
  display_.WaitForWindow(dialog_title);
  // A Return that arrives just after the chooser has closed must not press a button of the page.
  Evaluate("document.activeElement.blur()");
  // On a busy machine, the chooser can miss keys while it opens.
  const bool closed = WaitUntil([&] {
    // The chooser opens in "Recent", where a folder cannot be accepted.
    display_.Xdotool("key alt+Home ctrl+l ctrl+a");
    // Replaces the text of an earlier attempt, which ctrl+a has just selected.
    display_.Xdotool(fmt::format("type '{}'", path.string()));
    // It ignores Return while it is still examining what was typed.
    const auto accept = [&] {
      display_.Xdotool("key Return");
      return WaitUntil([&] { return !HasDialog(dialog_title); }, 1s);
    };
    // Return is pressed about once a second, for up to ten seconds. If the dialog is still open
    // then, the outer wait types the whole path again.
    return WaitUntil(accept, 10s);
  });
  if (!closed) throw std::runtime_error("the chooser did not accept " + path.string());
}

bool LauncherWindow::HasDialog(const std::string& title) const {
  // It prints the window's id, or an error if any window disappears during the search.
  const auto search = display_.Start({"xdotool", "search", "--onlyvisible", "--name", title});
  search->WaitForExit();
  // An error message counts as an open dialog, so a disturbed search only costs the caller another
  // look. Empty output alone means that the dialog is gone.
  return !search->Output().empty();
}

void LauncherWindow::ChooseDisc(const fs::path& image) const {
  Press("Choose disc");
  Choose("Choose your Orrun: Velkadia disc image", image);
}

void LauncherWindow::ChangeSetting(const std::string& name, const std::string& value) const {
  // The value keeps its JSON quotes, so "4k" gives [data-setting=resolution] [value='"4k"']. As
  // that holds both kinds of quotes, the script below puts the selector between backticks.
  const std::string button = fmt::format("[data-setting={}] [value='{}']", name, value);
  Click("#open-settings");
  Click(button);
  const std::string is_marked =
      fmt::format("return document.querySelector(`{}`).getAttribute('aria-pressed')", button);
  // The attribute is a string, and Evaluate returns it as JSON, hence the quotes around true.
  if (!WaitUntil([&] { return Evaluate(is_marked) == "\"true\""; })) {
    throw std::runtime_error(name + " was not changed: " + Text("#settings-error"));
  }
  Photograph("settings");
  Click("#back");
}

void LauncherWindow::ExtractAndBuild() const {
  Photograph("choose_disc");
  ChooseDisc(kGameDisc);
  WaitForText("#status", "Game files ready. The first build takes a while.");
  Photograph("extracted");
  Press("Build");
  Photograph("building");
  // Ends for a success, a failure and the time limit alike. The result is not needed, since the
  // status tells them apart: anything but "Ready." throws with the log.
  WaitUntil([&] { return Text("#main-button") != "Building"; }, 10min);
  if (Text("#status") != "Ready.") {
    throw std::runtime_error("the build failed: " + Evaluate("return state.logLines"));
  }
  Photograph("ready");
}

RunningGame LauncherWindow::Play() const {
  // Must come before the click. RunningGame joins all files of this folder, so text from an
  // earlier game would satisfy WaitForLog at once.
  fs::remove_all(home_.source / "port/logs");
  Press("Play");
  return RunningGame(home_.source);
}

void LauncherWindow::Photograph(const std::string& name) const {
  const char* folder = std::getenv("QEL_SCREENSHOTS");
  // Without the variable, the method returns before the sleep, so ordinary runs lose no time.
  if (!folder) return;
  std::this_thread::sleep_for(3s);  // for transitions to end
  display_.Capture().SavePng(fs::path(folder) / ("launcher_" + name + ".png"));
}

}  // namespace orrun::test
