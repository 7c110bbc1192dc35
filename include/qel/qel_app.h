#pragma once

#include <qel/image_info.h>
#include <qel/runtime.h>
#include <qel/ui/overlay/achievement_notification.h>
#include <qel/ui/windowed_app.h>

#include <atomic>
#include <filesystem>
#include <memory>
#include <string>

namespace qel::thread {
class Thread;
}

namespace qel::ui {
class GameWindow;
class Overlays;
}  // namespace qel::ui

namespace qel {

class LogCaptureSink;

// The folders that the runtime works with. Each has a configuration variable of the same name.
struct PathConfig {
  std::filesystem::path game_data_root;
  std::filesystem::path user_data_root;
  std::filesystem::path update_data_root;
  std::filesystem::path cache_root;
  std::filesystem::path metadata_root;
};

// The application of a recompiled game: it opens the window, sets up the runtime, runs the game's
// main thread and quits when that ends. A game derives its own class and overrides hooks, which run
// on the UI thread in the order of their declaration.
class QelApp : public ui::WindowedApp {
 public:
  QelApp(ui::WindowedAppContext& app_context, std::string name, const PPCImageInfo& image_info);
  ~QelApp() override;

  bool Start() final;
  int Stop() final;

 protected:
  virtual void OnPostInitLogging() {}
  virtual void OnConfigurePaths(PathConfig& /*paths*/) {}
  virtual void OnPreSetup(RuntimeConfig& /*config*/) {}

  // These three are called only if there are overlays, which takes a window and a GPU plug-in.
  // Returning null from the first two leaves the game without that dialog.
  virtual std::unique_ptr<ui::AchievementNotificationDialog> CreateAchievementNotificationDialog();
  // Called each time the player opens the list.
  virtual std::unique_ptr<ui::ImGuiDialog> CreateAchievementsOverlay();
  // For the game's own dialogs. The drawer outlives the members of a derived class.
  virtual void OnCreateDialogs(ui::ImGuiDrawer* /*drawer*/) {}

  // `xex_image` is the guest path of the game's executable.
  virtual void OnLoadXexImage(std::string& /*xex_image*/) {}
  virtual void OnPostLoadXexImage() {}
  // Everything is ready, and the game is about to start: only its stored pipelines are still to be
  // created.
  virtual void OnPostSetup() {}
  // The game has ended, or is about to be ended. The runtime is still there.
  virtual void OnShutdown() {}

  // Null before OnPreSetup.
  Runtime* runtime() const { return runtime_.get(); }
  // Null when the program runs without one.
  ui::Window* window() const;
  // Null without overlays.
  ui::ImGuiDrawer* imgui_drawer() const;
  ui::ImmediateDrawer* immediate_drawer() const;

 private:
  void OpenWindow();
  bool SetupRuntime(const PathConfig& paths);
  void ConnectInput();
  void SetGameInputActive(bool active);
  void SetupOverlays();
  bool LoadGame();
  bool LaunchGame();
  void CreateStoredPipelines();
  // Ends what runs of the game, and the watcher with it.
  void EndGame();
  // Lets go of everything in the runtime, and shuts it down.
  void Shutdown();

  const PPCImageInfo& image_info_;
  std::shared_ptr<LogCaptureSink> captured_log_;
  std::atomic<bool> game_input_active_ = true;  // false while an overlay has the keyboard
  std::unique_ptr<ui::GameWindow> window_;
  std::unique_ptr<Runtime> runtime_;
  std::unique_ptr<ui::Overlays> overlays_;
  system::object_ref<system::XThread> main_thread_;
  // Starts the game's main thread, and quits the UI thread's loop when it has ended.
  std::unique_ptr<thread::Thread> main_thread_watcher_;
};

}  // namespace qel
