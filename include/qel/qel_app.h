#pragma once

#include <qel/image_info.h>
#include <qel/runtime.h>
#include <qel/ui/windowed_app.h>

#include <filesystem>
#include <memory>
#include <string>

namespace qel::thread {
class Thread;
}

namespace qel {

// The folders that the runtime works with. Each has a configuration variable of the same name.
struct PathConfig {
  std::filesystem::path game_data_root;
  std::filesystem::path user_data_root;
  std::filesystem::path update_data_root;
  std::filesystem::path cache_root;
  std::filesystem::path metadata_root;
};

// A recompiled game as a program: it sets the runtime up, runs the game's main thread and ends with
// it. A game's own class derives from this one and overrides hooks, which run on the UI thread in
// the order in which they stand here.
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
  // `xex_image` is the guest path of the game's executable.
  virtual void OnLoadXexImage(std::string& /*xex_image*/) {}
  virtual void OnPostLoadXexImage() {}
  // Everything is ready, and the game is about to start.
  virtual void OnPostSetup() {}
  // The game has ended, or is about to be ended. The runtime is still there.
  virtual void OnShutdown() {}

  // Null before OnPreSetup.
  Runtime* runtime() const { return runtime_.get(); }

 private:
  // Ends what runs of the game, and the watcher with it.
  void EndGame();

  const PPCImageInfo& image_info_;
  std::unique_ptr<Runtime> runtime_;
  system::object_ref<system::XThread> main_thread_;
  // Quits the UI thread's loop when the game's main thread has ended.
  std::unique_ptr<thread::Thread> main_thread_watcher_;
};

}  // namespace qel
