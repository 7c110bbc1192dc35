#pragma once

#include <qel/image_info.h>
#include <qel/system/audio_system.h>
#include <qel/system/graphics_system.h>
#include <qel/system/input_system.h>
#include <qel/system/xobject.h>
#include <qel/types.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace qel::filesystem {
class VirtualFileSystem;
}
namespace qel::runtime {
class ExportResolver;
class FunctionDispatcher;
}  // namespace qel::runtime
namespace qel::ui {
class ImGuiDrawer;
}

namespace qel {

class Runtime;

namespace system {
class XThread;
}

// A metadata file that is compiled into the game's executable.
struct EmbeddedMetadataAsset {
  const u8* data;
  size_t size;
};

// Registers a file by its relative path; the bytes must live as long as the process. The last
// registration of a path wins. False when there are no bytes or no path.
bool RegisterEmbeddedMetadataAsset(std::string_view relative_path, const u8* data, size_t size);
std::optional<EmbeddedMetadataAsset> FindEmbeddedMetadataAsset(
    const std::filesystem::path& relative_path);

// The subsystems that the application shell supplies.
struct RuntimeConfig {
  std::unique_ptr<system::IGraphicsSystem> graphics_system;  // null: no GPU emulation
  std::string description;                                   // not used by the runtime
  std::function<std::unique_ptr<system::IAudioSystem>(runtime::FunctionDispatcher*)> audio_factory;
  std::function<std::unique_ptr<system::IInputSystem>(bool tool_mode)> input_factory;
  // Registers the console's own modules; normally kernel::InitializeKernel.
  std::function<void(Runtime*, system::KernelState*)> kernel_hook;
  bool tool_mode = false;  // for the recompiler: no graphics
};

// Everything that a recompiled game runs on; one per process. It creates guest memory, the
// dispatcher, the file system, the kernel and the devices in a fixed order, owns them, and destroys
// them in a fixed order. Only the start-up thread calls its methods; other threads may use the
// accessors. Release all references to kernel objects before `Shutdown`.
class Runtime {
 public:
  // An empty user data root defaults to the game data root.
  Runtime(const std::filesystem::path& game_data_root, const std::filesystem::path& user_data_root,
          const std::filesystem::path& update_data_root, const std::filesystem::path& cache_root,
          const std::filesystem::path& metadata_root);
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  // The runtime that is set up, or null.
  static Runtime* instance();

  // A failure shuts down what was already created. Throws if a root folder cannot be queried.
  [[nodiscard]] X_STATUS Setup(RuntimeConfig config);
  // Also registers the functions of a recompiled program.
  [[nodiscard]] X_STATUS Setup(const PPCImageInfo& image_info, RuntimeConfig config);
  // Terminates every guest thread and destroys all subsystems. Safe to call again.
  void Shutdown();

  // Loads the image at a guest path as the executable module.
  [[nodiscard]] X_STATUS LoadXexImage(std::string_view path);
  // Both create the main thread, or return null without an executable. LaunchModule also resumes
  // it.
  system::object_ref<system::XThread> PrepareModuleLaunch();
  system::object_ref<system::XThread> LaunchModule();

  // The host path of a metadata file such as "achievements.toml".
  std::optional<std::filesystem::path> FindMetadataPath(
      const std::filesystem::path& relative) const;
  std::optional<EmbeddedMetadataAsset> FindEmbeddedMetadata(
      const std::filesystem::path& relative) const;

  memory::Memory* memory() const { return memory_.get(); }
  runtime::FunctionDispatcher* function_dispatcher() const { return function_dispatcher_.get(); }
  filesystem::VirtualFileSystem* file_system() const { return file_system_.get(); }
  system::KernelState* kernel_state() const { return kernel_state_.get(); }
  system::IGraphicsSystem* graphics_system() const { return graphics_system_.get(); }
  system::IAudioSystem* audio_system() const { return audio_system_.get(); }
  system::IInputSystem* input_system() const { return input_system_.get(); }
  runtime::ExportResolver* export_resolver() const { return export_resolver_.get(); }
  u8* virtual_membase() const;

  const std::filesystem::path& game_data_root() const { return game_data_root_; }
  const std::filesystem::path& user_data_root() const { return user_data_root_; }
  const std::filesystem::path& cache_root() const { return cache_root_; }
  bool tool_mode() const { return tool_mode_; }

  // The window's objects; the shell owns them and sets them before `Setup`.
  ui::WindowedAppContext* app_context() const { return app_context_; }
  void set_app_context(ui::WindowedAppContext* app_context) { app_context_ = app_context; }
  ui::ImGuiDrawer* imgui_drawer() const { return imgui_drawer_; }
  void set_imgui_drawer(ui::ImGuiDrawer* imgui_drawer) { imgui_drawer_ = imgui_drawer; }

 private:
  X_STATUS FailSetup(std::string_view step, X_STATUS status);
  void SetupInput(const RuntimeConfig& config);
  void SetupAudio(const RuntimeConfig& config);
  [[nodiscard]] X_STATUS SetupGraphics(std::unique_ptr<system::IGraphicsSystem> graphics_system);
  [[nodiscard]] bool SetupVfs();
  bool MountGameData();
  void MountUpdateData();
  bool RegisterFunctions(const PPCFuncMapping* mappings);

  static Runtime* instance_;

  const std::filesystem::path game_data_root_;
  const std::filesystem::path user_data_root_;
  const std::filesystem::path update_data_root_;
  const std::filesystem::path cache_root_;
  const std::filesystem::path metadata_root_;
  ui::WindowedAppContext* app_context_ = nullptr;
  ui::ImGuiDrawer* imgui_drawer_ = nullptr;
  bool tool_mode_ = false;

  std::unique_ptr<memory::Memory> memory_;
  std::unique_ptr<runtime::FunctionDispatcher> function_dispatcher_;
  std::unique_ptr<filesystem::VirtualFileSystem> file_system_;
  std::unique_ptr<system::KernelState> kernel_state_;
  std::unique_ptr<system::IGraphicsSystem> graphics_system_;
  std::unique_ptr<system::IAudioSystem> audio_system_;
  std::unique_ptr<system::IInputSystem> input_system_;
  std::unique_ptr<runtime::ExportResolver> export_resolver_;
  // Of the program that Setup was called with; its size is 0 without one.
  PPCImageInfo image_info_ = {};
};

}  // namespace qel
