#pragma once

#include <qel/types.h>
#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "temp_dir.h"
#include "wait_until.h"

// Runs programs on an X server of the test's own, and plays the user there. Link virtual_display.
//
//   VirtualDisplay display;
//   const auto game = display.Start({GAME, "--no-fullscreen"});
//   display.WaitForWindow("game");
//   display.Xdotool("key F1");
//   CHECK(display.WaitForScreen([](const Screenshot& screen) { return screen.Pixel(9, 9) != 0; }));
//
// Whatever cannot be started throws. All processes are killed with their objects, or with the test.

namespace qel::test {

class Process {
 public:
  // Runs in a temporary folder. `environment` has "NAME=value" to set and "NAME" to unset.
  explicit Process(const std::vector<std::string>& command,
                   const std::vector<std::string>& environment = {});
  ~Process();

  pid_t id() const { return id_; }
  // Standard output and error so far.
  std::string Output() const;
  // Returns false if the process ends without printing the text.
  bool WaitForOutput(const std::string& text);
  void Signal(int signal) const;
  bool HasExited();
  // Returns the exit code, 128 + N after signal N, or nothing if it keeps running.
  std::optional<int> WaitForExit(std::chrono::milliseconds limit = kTimeLimit);

 private:
  const TempDir folder_;
  pid_t id_;
  std::optional<int> status_;
};

struct Rectangle {
  int x, y, width, height;
};

struct Screenshot {
  int width, height;
  std::vector<u32> pixels;  // 0xRRGGBB

  u32 Pixel(int x, int y) const { return pixels.at(static_cast<size_t>(y * width + x)); }
  int Count(Rectangle area, const std::function<bool(u32 pixel)>& matches) const;
  int Count(Rectangle area, u32 color) const;
  void SavePng(const std::filesystem::path& file) const;
};

class VirtualDisplay {
 public:
  struct Options {
    int width = 1024;
    int height = 768;
    // Needed for fullscreen and for CloseWindow. It adds a frame to windows.
    bool window_manager = false;
  };

  VirtualDisplay() : VirtualDisplay(Options{}) {}
  explicit VirtualDisplay(const Options& options);
  ~VirtualDisplay();

  // The value of DISPLAY.
  const std::string& name() const { return name_; }
  std::unique_ptr<Process> Start(const std::vector<std::string>& command,
                                 std::vector<std::string> environment = {}) const;

  // Runs xdotool with arguments in the shell's syntax, and returns what it printed.
  std::string Xdotool(const std::string& arguments) const;
  void Click(int x, int y, int button = 1) const;
  // Whether keys that are held down repeat. They do not at first, because on a busy machine a short
  // press can take long.
  void SetKeyRepeat(bool is_on) const;
  // Waits for the window with this title, sets the keyboard focus to it, and returns its id.
  std::string WaitForWindow(const std::string& title) const;
  // Presses Alt+F4 until the condition holds, and returns whether it does.
  bool CloseWindow(const std::function<bool()>& is_closed) const;

  Screenshot Capture() const;
  // If QEL_SCREENSHOTS names a folder, the last screenshot is saved there as NAME.png.
  bool WaitForScreen(const std::function<bool(const Screenshot&)>& condition,
                     const std::string& name = "") const;

 private:
  const TempDir folder_;
  std::string name_;
  std::unique_ptr<Process> server_;
  std::unique_ptr<Process> window_manager_;
};

}  // namespace qel::test
