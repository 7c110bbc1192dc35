/*
 * Starts a private Xvfb server, runs programs on it, sends them input through xdotool and reads
 * the screen from the file in which the server keeps it. Every program, the server included, is a
 * Process whose output goes to a file in its own folder, and waiting means polling that file or
 * the exit status. The constructor of VirtualDisplay returns only when the server has reported its
 * number, because Start needs the resulting name for DISPLAY.
 */
#include "virtual_display.h"

#include <X11/Xlib.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <qel/memory/byte_order.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <exception>
#include <stdexcept>

#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#include <stb/stb_image_write.h>

namespace qel::test {
namespace {

using namespace std::chrono_literals;

// Each change first drops the variables of that name, and adds one only if it has a value. Changes
// apply in order, so the last one for a name wins. The '=' in the prefix keeps a change to HOME
// from removing HOMEPAGE.
std::vector<std::string> ChangedEnvironment(const std::vector<std::string>& changes) {
  std::vector<std::string> variables;
  for (char** variable = environ; *variable; ++variable) variables.emplace_back(*variable);
  for (const std::string& change : changes) {
    const std::string prefix = change.substr(0, change.find('=')) + '=';
    std::erase_if(variables,
                  [&](const std::string& variable) { return variable.starts_with(prefix); });
    if (change.contains('=')) variables.push_back(change);
  }
  return variables;
}

// The result points into the strings, which must outlive it unchanged. The null at the end is how
// exec finds the end of the list.
std::vector<char*> Pointers(const std::vector<std::string>& strings) {
  std::vector<char*> pointers;
  for (const std::string& string : strings) pointers.push_back(const_cast<char*>(string.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

// The start of an X window dump, in which Xvfb keeps its screen.
struct XwdHeader {
  // The words are big-endian. The unused runs keep the others at their offsets: bytes_per_line is
  // at byte 48 and color_count at byte 76.
  be_u32 header_size, version, format, depth, width, height;
  be_u32 unused[6];
  be_u32 bytes_per_line;
  be_u32 unused2[6];
  be_u32 color_count;
};
constexpr size_t kXwdColorSize = 12;

}  // namespace

Process::Process(const std::vector<std::string>& command,
                 const std::vector<std::string>& environment) {
  // Prepared here, because the child of a threaded process must not allocate.
  const std::vector<std::string> variables = ChangedEnvironment(environment);
  const std::vector<char*> argv = Pointers(command);
  const std::vector<char*> envp = Pointers(variables);
  id_ = ::fork();
  if (id_ < 0) throw std::runtime_error("cannot start " + command[0]);
  // The parent leaves here. What follows runs only in the child, where a failed chdir or exec
  // shows up as exit code 127, not as an exception.
  if (id_ > 0) return;
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (::chdir(folder_.path().c_str()) == 0) {
    // The path is relative to the folder just entered. The descriptor itself closes on exec, while
    // its two copies stay open for the program.
    const int output = ::open("output", O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    ::dup2(output, STDOUT_FILENO);
    ::dup2(output, STDERR_FILENO);
    ::execvpe(argv[0], argv.data(), envp.data());
  }
  ::_exit(127);
}

Process::~Process() {
  // Also fills status_, which the message below reads.
  const bool has_exited = HasExited();
  // A test that fails shows what its programs printed.
  if (std::uncaught_exceptions() != 0) {
    fmt::print("Process {} {}:\n{}\n", id_,
               has_exited ? fmt::format("ended with {}", *status_) : "was running", Output());
  }
  if (has_exited) return;
  // The wait reaps the child, and folder_ is destroyed only after it.
  Signal(SIGKILL);
  ::waitpid(id_, nullptr, 0);
}

std::string Process::Output() const { return ReadAll(folder_.path() / "output"); }

bool Process::WaitForOutput(const std::string& text) {
  WaitUntil([&] { return HasExited() || Output().contains(text); });
  // Checked again because the wait also ends on exit, before looking at the output, and the text
  // may have been printed just before that.
  return Output().contains(text);
}

void Process::Signal(int signal) const {
  // Once the child has been reaped, its id may belong to another process.
  if (!status_) ::kill(id_, signal);
}

bool Process::HasExited() {
  int status;
  // A child can be reaped only once, so the result is kept. Exit code 3 is stored as 3, and death
  // by SIGKILL, signal 9, as 137.
  if (!status_ && ::waitpid(id_, &status, WNOHANG) == id_) {
    status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  }
  return status_.has_value();
}

std::optional<int> Process::WaitForExit(std::chrono::milliseconds limit) {
  WaitUntil([this] { return HasExited(); }, limit);
  return status_;
}

// The right and bottom edges are exclusive. The area must lie inside the screenshot, because an x
// past the width addresses the next row.
int Screenshot::Count(Rectangle area, const std::function<bool(u32)>& matches) const {
  int count = 0;
  for (int y = area.y; y < area.y + area.height; ++y) {
    for (int x = area.x; x < area.x + area.width; ++x) count += matches(Pixel(x, y));
  }
  return count;
}

int Screenshot::Count(Rectangle area, u32 color) const {
  return Count(area, [color](u32 pixel) { return pixel == color; });
}

void Screenshot::SavePng(const std::filesystem::path& file) const {
  std::vector<u8> rgb;
  for (const u32 pixel : pixels) {
    // Red goes first: 0x112233 becomes the bytes 0x11, 0x22, 0x33.
    for (const int shift : {16, 8, 0}) rgb.push_back(static_cast<u8>(pixel >> shift));
  }
  if (!stbi_write_png(file.c_str(), width, height, 3, rgb.data(), 0)) {
    throw std::runtime_error("cannot write " + file.string());
  }
}

VirtualDisplay::VirtualDisplay(const Options& options) {
  // The server picks a free display and prints its number once it accepts clients. The pointer is
  // hidden to keep it out of screenshots.
  const std::filesystem::path number_file = folder_.path() / "number";
  // Descriptor 3 is the number file, opened by the shell. With exec the server replaces the shell,
  // so signals sent to this process reach Xvfb itself.
  server_ = std::make_unique<Process>(std::vector<std::string>{
      "sh", "-c",
      fmt::format("exec Xvfb -displayfd 3 -screen 0 {}x{}x24 -fbdir '{}' -nolisten tcp -noreset "
                  "-nocursor -dpi 96 -r 3>'{}'",
                  options.width, options.height, folder_.path().string(), number_file.string())});
  // The newline shows that the number is complete. An early exit of the server ends the wait too.
  WaitUntil([&] { return ReadAll(number_file).ends_with('\n') || server_->WaitForExit(0ms); });
  const std::string number = ReadAll(number_file);
  if (number.empty()) throw std::runtime_error("Xvfb did not start: " + server_->Output());
  name_ = ":" + std::to_string(std::stoi(number));

  if (!options.window_manager) return;
  // The startup command prints the word that is waited for below. The new HOME and the unset XDG
  // folders keep the user's own settings out.
  window_manager_ = Start({"openbox", "--sm-disable", "--startup", "echo managing"},
                          {"HOME=" + folder_.path().string(), "XDG_CONFIG_HOME", "XDG_CACHE_HOME"});
  if (!window_manager_->WaitForOutput("managing")) {
    throw std::runtime_error("openbox did not start: " + window_manager_->Output());
  }
}

VirtualDisplay::~VirtualDisplay() {
  // Killed outright, the server would leave its socket and lock file behind.
  window_manager_.reset();
  server_->Signal(SIGTERM);
  // A server that takes longer is killed when its Process is destroyed.
  server_->WaitForExit(5s);
}

std::unique_ptr<Process> VirtualDisplay::Start(const std::vector<std::string>& command,
                                               std::vector<std::string> environment) const {
  // Put in front, so that the caller's entries are applied later and can override these.
  environment.insert(environment.begin(), {"DISPLAY=" + name_, "SDL_VIDEO_DRIVER=x11",
                                           "WAYLAND_DISPLAY", "QEL_HEADLESS"});
  return std::make_unique<Process>(command, environment);
}

std::string VirtualDisplay::Xdotool(const std::string& arguments) const {
  const auto xdotool = Start({"sh", "-c", "exec xdotool " + arguments});
  // Running out of time leaves no exit code, which also differs from 0 and throws.
  if (xdotool->WaitForExit() != 0) {
    throw std::runtime_error(fmt::format("xdotool {} failed: {}", arguments, xdotool->Output()));
  }
  return xdotool->Output();
}

void VirtualDisplay::Click(int x, int y, int button) const {
  Xdotool(fmt::format("mousemove {} {} click {}", x, y, button));
}

void VirtualDisplay::SetKeyRepeat(bool is_on) const {
  Display* const display = ::XOpenDisplay(name_.c_str());
  if (!display) throw std::runtime_error("cannot connect to display " + name_);
  // The request may sit in Xlib's buffer until closing the connection sends it.
  is_on ? ::XAutoRepeatOn(display) : ::XAutoRepeatOff(display);
  ::XCloseDisplay(display);
}

std::string VirtualDisplay::WaitForWindow(const std::string& title) const {
  std::string id;
  // The search fails when a window that it is looking at disappears, so it is repeated.
  const bool found = WaitUntil([&] {
    // xdotool reads the name as a regular expression. The anchors keep longer titles from
    // matching.
    const auto search = Start({"xdotool", "search", "--onlyvisible", "--name", "^" + title + "$"});
    if (search->WaitForExit() != 0) return false;
    // Takes the first id if several windows match, and drops the newline.
    id = std::to_string(std::stoul(search->Output()));
    return true;
  });
  if (!found) throw std::runtime_error("no window is called " + title);
  Xdotool("windowfocus --sync " + id);
  return id;
}

bool VirtualDisplay::CloseWindow(const std::function<bool()>& is_closed) const {
  // Openbox misses keys while it adapts to a keyboard that is new to it, as xdotool's is at first.
  return WaitUntil([&] {
    Xdotool("key alt+F4");
    // Each press gets ten seconds to work before the next one, within the time limit of the outer
    // wait.
    return WaitUntil(is_closed, 10s);
  });
}

Screenshot VirtualDisplay::Capture() const {
  std::ifstream dump(folder_.path() / "Xvfb_screen0", std::ios::binary);
  XwdHeader header;
  dump.read(reinterpret_cast<char*>(&header), sizeof(header));
  Screenshot screen = {static_cast<int>(header.width), static_cast<int>(header.height)};
  screen.pixels.resize(header.width * header.height);
  // The pixels come after the header, whose stated size may exceed the struct, and after the color
  // table.
  dump.seekg(static_cast<std::streamoff>(header.header_size + header.color_count * kXwdColorSize));
  dump.read(reinterpret_cast<char*>(screen.pixels.data()), header.bytes_per_line * header.height);
  if (!dump) throw std::runtime_error("cannot read Xvfb's screen");
  // Clears the byte above red, so that pixels compare equal to 0xRRGGBB values.
  for (u32& pixel : screen.pixels) pixel &= 0xFFFFFF;
  return screen;
}

bool VirtualDisplay::WaitForScreen(const std::function<bool(const Screenshot&)>& condition,
                                   const std::string& name) const {
  Screenshot screen;
  // Keeps each capture outside the lambda, so that the last one can be saved whether or not the
  // condition was met.
  const bool seen = WaitUntil([&] { return condition(screen = Capture()); });
  if (const char* folder = std::getenv("QEL_SCREENSHOTS"); folder && !name.empty()) {
    screen.SavePng(std::filesystem::path(folder) / (name + ".png"));
  }
  return seen;
}

}  // namespace qel::test
