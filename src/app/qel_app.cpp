#include <qel/audio/sdl/sdl_audio_system.h>
#include <qel/cvar.h>
#include <qel/input/input_system.h>
#include <qel/input/mnk/mouse_look.h>
#include <qel/kernel/crt_heap.h>
#include <qel/kernel/initialize_kernel.h>
#include <qel/kernel/xam.h>
#include <qel/log_capture_sink.h>
#include <qel/log_config.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/perf/counter.h>
#include <qel/qel_app.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>
#include <qel/ui/overlay/achievement_toast.h>
#include <qel/ui/overlay/achievements_overlay.h>

#include <cstdlib>
#include <utility>

#include "app/game_window.h"
#include "app/overlays.h"

using qel::cvar::Lifecycle;

QEL_DEFINE_FLAG(std::string, game_data_root, "", "Runtime", "Override game data path")
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, user_data_root, "", "Runtime", "Override user data path")
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, update_data_root, "", "Runtime", "Override update data path")
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, cache_root, "", "Runtime", "Override shader cache path")
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, metadata_root, "", "Runtime", "Override metadata path")
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, gpu_plugin, "", "GPU",
                "GPU plug-in to load, such as xenos (empty = no GPU emulation)")
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, perf_log_csv, "", "Perf",
                "Path to write per-frame CSV log (empty = disabled)");

namespace qel {

QelApp::QelApp(ui::WindowedAppContext& app_context, std::string name,
               const PPCImageInfo& image_info)
    : WindowedApp(app_context, std::move(name)), image_info_(image_info) {}

// Stop is not called when Start has failed or a hook has thrown.
QelApp::~QelApp() {
  EndGame();
  Shutdown();
  if (captured_log_) RemoveSink(captured_log_);
}

ui::Window* QelApp::window() const { return window_ ? &window_->window() : nullptr; }

ui::ImGuiDrawer* QelApp::imgui_drawer() const {
  return window_ ? window_->imgui_drawer() : nullptr;
}

ui::ImmediateDrawer* QelApp::immediate_drawer() const {
  return window_ ? window_->immediate_drawer() : nullptr;
}

bool QelApp::Start() {
  perf::SetCsvLogPath(FLAGS_perf_log_csv_storage_());
  OpenWindow();
  OnPostInitLogging();
  PathConfig paths = {
      .game_data_root = to_path(FLAGS_game_data_root_storage_()),
      .user_data_root = to_path(FLAGS_user_data_root_storage_()),
      .update_data_root = to_path(FLAGS_update_data_root_storage_()),
      .cache_root = to_path(FLAGS_cache_root_storage_()),
      .metadata_root = to_path(FLAGS_metadata_root_storage_()),
  };
  OnConfigurePaths(paths);
  if (!SetupRuntime(paths)) return false;
  ConnectInput();
  SetupOverlays();
  if (!LoadGame()) return false;
  OnPostSetup();
  return LaunchGame();
}

void QelApp::OpenWindow() {
  auto* context = dynamic_cast<ui::SDLWindowedAppContext*>(&app_context());
  if (!context) return;
  captured_log_ = std::make_shared<LogCaptureSink>();
  AddSink(captured_log_);
  window_ = ui::GameWindow::Open(*context, name());
  if (!window_) QEL_LOG_WARN(log::core, "The window could not be opened; running without one");
}

bool QelApp::SetupRuntime(const PathConfig& paths) {
  RuntimeConfig config = {.audio_factory = audio::sdl::SDLAudioSystem::CreateWithSilentFallback,
                          .input_factory = input::CreateDefaultInputSystem,
                          .kernel_hook = kernel::InitializeKernel};
  if (const std::string& plugin = FLAGS_gpu_plugin_storage_(); !plugin.empty()) {
    config.graphics_system = system::LoadGpuPlugin(plugin);
  }
  runtime_ =
      std::make_unique<Runtime>(paths.game_data_root, paths.user_data_root, paths.update_data_root,
                                paths.cache_root, paths.metadata_root);
  // With a context, Setup gives the GPU plug-in a presenter, which it needs even without a window.
  runtime_->set_app_context(&app_context());
  OnPreSetup(config);
  if (status::Failed(runtime_->Setup(image_info_, std::move(config)))) return false;
  // Guest libraries may need the heap although the game does not; only the user can tell.
  const bool needs_heap = image_info_.qelcrt_heap || FLAGS_qelcrt_heap_enable_storage_();
  if (needs_heap &&
      !kernel::crt::InitHeap(FLAGS_qelcrt_heap_size_mb_storage_(), runtime_->memory())) {
    return false;
  }
  if (image_info_.register_modules) image_info_.register_modules(runtime_->kernel_state());
  return true;
}

void QelApp::ConnectInput() {
  SetGameInputActive(true);
  // OnPreSetup may have removed the factory, or replaced it with one of another kind.
  auto* input = dynamic_cast<input::InputSystem*>(runtime_->input_system());
  if (!input) return;
  input->SetActiveCallback([this] { return game_input_active_.load(); });
  input->AttachWindow(window());
}

void QelApp::SetGameInputActive(bool active) {
  game_input_active_ = active;
  input::mnk::SetMouseLookActive(active);
}

// After the runtime's set-up, because a failed one destroys the provider that the drawers use.
void QelApp::SetupOverlays() {
  const system::IGraphicsSystem* graphics = runtime_->graphics_system();
  // Without a presenter, a guest would wait for ever for a dialog that is never drawn.
  if (!window_ || !graphics || !graphics->provider() || !graphics->presenter() ||
      !window_->AttachGraphics(*graphics->provider(), *graphics->presenter())) {
    return;
  }
  runtime_->set_imgui_drawer(imgui_drawer());
  overlays_ = std::make_unique<ui::Overlays>(
      *imgui_drawer(),
      ui::Overlays::Setup{
          .config_file = config_file(),
          .log = captured_log_,
          .achievements = runtime_->kernel_state()->achievements(),
          .create_achievements_overlay = [this] { return CreateAchievementsOverlay(); },
          .notification_dialog = CreateAchievementNotificationDialog(),
          .on_game_input_active = [this](bool active) { SetGameInputActive(active); },
      });
  OnCreateDialogs(imgui_drawer());
}

std::unique_ptr<ui::AchievementNotificationDialog> QelApp::CreateAchievementNotificationDialog() {
  return std::make_unique<ui::AchievementToastDialog>(imgui_drawer(), immediate_drawer(),
                                                      runtime());
}

std::unique_ptr<ui::ImGuiDialog> QelApp::CreateAchievementsOverlay() {
  return std::make_unique<ui::AchievementsOverlayDialog>(
      imgui_drawer(), immediate_drawer(), runtime(), runtime_->kernel_state()->achievements());
}

bool QelApp::LoadGame() {
  std::string xex_image = "game:\\default.xex";
  OnLoadXexImage(xex_image);
  if (status::Failed(runtime_->LoadXexImage(xex_image))) return false;
  OnPostLoadXexImage();
  return true;
}

bool QelApp::LaunchGame() {
  main_thread_ = runtime_->PrepareModuleLaunch();
  if (!main_thread_) return false;
  main_thread_watcher_ = thread::Thread::Create({}, [this] {
    // After an update of the driver this takes up to a minute, in which the window must answer. The
    // game is ended like a running one: its main thread exists, but is suspended.
    CreateStoredPipelines();
    // The end may wait for a save, and the game must not begin meanwhile.
    if (!runtime_->kernel_state()->is_shutting_down()) main_thread_->Resume();
    main_thread_->Wait();
    ui::WindowedAppContext& context = app_context();
    context.CallInUIThreadDeferred([&context] { context.QuitFromUIThread(); });
  });
  return main_thread_watcher_ != nullptr;
}

void QelApp::CreateStoredPipelines() {
  system::IGraphicsSystem* const graphics = runtime_->graphics_system();
  if (!graphics) return;
  const std::filesystem::path cache_root = runtime_->cache_root().empty()
                                               ? runtime_->user_data_root() / "cache"
                                               : runtime_->cache_root();
  graphics->InitializeShaderStorage(cache_root, runtime_->kernel_state()->title_id(), true);
}

void QelApp::EndGame() {
  if (!main_thread_watcher_) return;
  // No guest thread may be left waiting for the UI thread, which is about to wait for them.
  app_context().QuitFromUIThread();
  kernel::xam::CloseDialogsFromUIThread();
  runtime_->kernel_state()->EndGuestThreads();
  thread::Wait(main_thread_watcher_.get(), false, std::chrono::milliseconds::max());
  main_thread_watcher_.reset();
}

void QelApp::Shutdown() {
  overlays_.reset();
  if (window_) window_->Close();
  main_thread_.reset();  // before the kernel that it belongs to
  if (runtime_) runtime_->Shutdown();
}

int QelApp::Stop() {
  OnShutdown();
  EndGame();
  const u32 status = main_thread_->exit_status();
  Shutdown();
  // The system keeps the lowest byte. A failure must not become a success by that.
  return status != 0 && status % 256 == 0 ? EXIT_FAILURE : static_cast<int>(status);
}

}  // namespace qel
