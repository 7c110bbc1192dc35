#include <qel/cvar.h>
#include <qel/kernel/crt_heap.h>
#include <qel/kernel/initialize_kernel.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/qel_app.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>

#include <cstdlib>
#include <utility>

QEL_DEFINE_FLAG(std::string, game_data_root, "", "Runtime", "Override game data path");
QEL_DEFINE_FLAG(std::string, user_data_root, "", "Runtime", "Override user data path");
QEL_DEFINE_FLAG(std::string, update_data_root, "", "Runtime", "Override update data path");
QEL_DEFINE_FLAG(std::string, cache_root, "", "Runtime", "Override shader cache path");
QEL_DEFINE_FLAG(std::string, metadata_root, "", "Runtime", "Override metadata path");
QEL_DEFINE_FLAG(std::string, gpu_plugin, "", "GPU",
                "GPU plug-in to load, such as xenos (empty = no GPU emulation)");

namespace qel {

QelApp::QelApp(ui::WindowedAppContext& app_context, std::string name,
               const PPCImageInfo& image_info)
    : WindowedApp(app_context, std::move(name)), image_info_(image_info) {}

// Without Stop when a hook has thrown.
QelApp::~QelApp() { EndGame(); }

bool QelApp::Start() {
  OnPostInitLogging();
  PathConfig paths = {
      .game_data_root = to_path(FLAGS_game_data_root_storage_()),
      .user_data_root = to_path(FLAGS_user_data_root_storage_()),
      .update_data_root = to_path(FLAGS_update_data_root_storage_()),
      .cache_root = to_path(FLAGS_cache_root_storage_()),
      .metadata_root = to_path(FLAGS_metadata_root_storage_()),
  };
  OnConfigurePaths(paths);

  RuntimeConfig config = {.kernel_hook = kernel::InitializeKernel};
  if (const std::string& plugin = FLAGS_gpu_plugin_storage_(); !plugin.empty()) {
    config.graphics_system = system::LoadGpuPlugin(plugin);
  }
  runtime_ =
      std::make_unique<Runtime>(paths.game_data_root, paths.user_data_root, paths.update_data_root,
                                paths.cache_root, paths.metadata_root);
  OnPreSetup(config);
  if (status::Failed(runtime_->Setup(image_info_, std::move(config)))) return false;
  // Guest libraries may need the heap although the game does not; only the user can tell.
  const bool needs_heap = image_info_.qelcrt_heap || FLAGS_qelcrt_heap_enable_storage_();
  if (needs_heap &&
      !kernel::crt::InitHeap(FLAGS_qelcrt_heap_size_mb_storage_(), runtime_->memory())) {
    return false;
  }
  if (image_info_.register_modules) image_info_.register_modules(runtime_->kernel_state());

  std::string xex_image = "game:\\default.xex";
  OnLoadXexImage(xex_image);
  if (status::Failed(runtime_->LoadXexImage(xex_image))) return false;
  OnPostLoadXexImage();
  OnPostSetup();

  main_thread_ = runtime_->LaunchModule();
  if (!main_thread_) return false;
  main_thread_watcher_ = thread::Thread::Create({}, [this] {
    main_thread_->Wait(0, 0, 0, nullptr);
    ui::WindowedAppContext& context = app_context();
    context.CallInUIThreadDeferred([&context] { context.QuitFromUIThread(); });
  });
  return main_thread_watcher_ != nullptr;
}

void QelApp::EndGame() {
  if (!main_thread_watcher_) return;
  runtime_->kernel_state()->EndGuestThreads();
  thread::Wait(main_thread_watcher_.get(), false, std::chrono::milliseconds::max());
  main_thread_watcher_.reset();
}

int QelApp::Stop() {
  OnShutdown();
  EndGame();
  const u32 status = main_thread_->exit_status();
  main_thread_.reset();  // before the kernel that it belongs to
  runtime_->Shutdown();
  // The system keeps the lowest byte. A failure must not become a success by that.
  return status != 0 && status % 256 == 0 ? EXIT_FAILURE : static_cast<int>(status);
}

}  // namespace qel
