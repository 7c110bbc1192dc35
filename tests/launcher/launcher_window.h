#pragma once

#include <filesystem>

#include "web_driver.h"

// Plays the user of the real launcher. Link launcher_driver.
//
//   VirtualDisplay display;
//   LauncherHome home;
//   LauncherWindow launcher(display, home);
//   launcher.ExtractAndBuild();
//   launcher.ChangeSetting("fullscreen", "false");
//   const RunningGame game = launcher.Play();
//   CHECK(game.WaitForLog("..."));
//
// What does not happen within its time limit throws.

namespace orrun::test {

namespace fs = std::filesystem;

// What the build made: the launcher with its resources, and its game's disc.
extern const fs::path kLauncher, kGameDisc;

// A user's folders, which may outlive several windows.
struct LauncherHome : qel::test::TempDir {
  const fs::path settings_file = path() / "config/net.nembrel.orrun-launcher/settings.json";
  // Where the bundled source is unpacked.
  const fs::path source = path() / "data/net.nembrel.orrun-launcher/source";
  // The game's files; its saves go there too.
  const fs::path assets = source / "port/assets";
};

// Changes that keep a program out of the user's own folders and desktop session.
std::vector<std::string> EnvironmentFor(const LauncherHome& home,
                                        const std::vector<std::string>& additions);

// A game that the launcher started, and that is therefore no child of the test.
class RunningGame {
 public:
  // Waits for a process of the repository's game. Its log folder must hold no older log.
  explicit RunningGame(const fs::path& repository);
  RunningGame(const RunningGame&) = delete;
  // Kills the game if it is still running.
  ~RunningGame();

  std::string Log() const;
  bool WaitForLog(const std::string& text) const;
  bool IsRunning() const;
  void Signal(int signal) const;
  bool WaitForExit() const;

 private:
  fs::path log_folder_;
  int process_ = -1;  // a pidfd
};

class LauncherWindow : public WebDriver {
 public:
  static constexpr char kTitle[] = "Orrun: Velkadia";

  // The game inherits `environment` too.
  LauncherWindow(const qel::test::VirtualDisplay& display, const LauncherHome& home,
                 const std::vector<std::string>& environment = {},
                 const fs::path& program = kLauncher);

  void WaitForText(const std::string& selector, const std::string& text,
                   std::chrono::seconds limit = std::chrono::seconds(60)) const;
  // Waits until the main button is enabled with this label, and clicks it.
  void Press(const std::string& label) const;
  // Enters the path into the file or folder chooser with this title. Avoid a folder with exactly
  // one subfolder: the chooser may complete the path into it.
  void Choose(const std::string& dialog_title, const fs::path& path) const;
  bool HasDialog(const std::string& title) const;
  void ChooseDisc(const fs::path& image) const;
  // `value` is JSON, as in settings.json. Begins and ends on the home screen.
  void ChangeSetting(const std::string& name, const std::string& value) const;
  // From a new home to "Ready.", with the game's own disc.
  void ExtractAndBuild() const;
  // Removes the game's old logs and presses Play.
  RunningGame Play() const;

  // Saves the screen as launcher_NAME.png if QEL_SCREENSHOTS names a folder.
  void Photograph(const std::string& name) const;

 private:
  const qel::test::VirtualDisplay& display_;
  const LauncherHome& home_;
};

}  // namespace orrun::test
