/*
 * Builds the emulated console's systems, loads a title into them and takes them down again. One
 * Setup creates memory, function dispatch, file system, kernel, input, audio and graphics in the
 * order of their dependencies; the other also registers the program's recompiled functions. After
 * that, LoadXexImage supplies the executable module and LaunchModule starts its thread. One
 * runtime at a time is the global instance, from the start of Setup until Shutdown, which also
 * cleans up after a Setup that fails midway.
 */
#include <qel/chrono/clock.h>
#include <qel/cvar.h>
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/devices/null_device.h>
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/perf/counter.h>
#include <qel/runtime.h>
#include <qel/status.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/kernel_state.h>
#include <qel/system/module.h>
#include <qel/system/user_module.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>

#include <utility>

namespace qel {

namespace fs = std::filesystem;
using chrono::Clock;
using filesystem::HostPathDevice;

namespace {

constexpr const char* kGamePartition = "\\Device\\Harddisk0\\Partition1";
constexpr const char* kUpdatePartition = "\\Device\\Harddisk0\\PartitionUpdate";

}  // namespace

// Set by Setup and not by the constructor, so a runtime that is merely constructed cannot be found
// here.
Runtime* Runtime::instance_ = nullptr;

Runtime* Runtime::instance() { return instance_; }

// Only stores the paths; nothing is opened or checked before Setup. Without a user folder, the
// user's data goes to the game's folder.
Runtime::Runtime(const fs::path& game_data_root, const fs::path& user_data_root,
                 const fs::path& update_data_root, const fs::path& cache_root,
                 const fs::path& metadata_root)
    : game_data_root_(game_data_root),
      user_data_root_(user_data_root.empty() ? game_data_root : user_data_root),
      update_data_root_(update_data_root),
      cache_root_(cache_root),
      metadata_root_(metadata_root) {}

Runtime::~Runtime() { Shutdown(); }

// Null before Setup and again after Shutdown.
u8* Runtime::virtual_membase() const { return memory_ ? memory_->virtual_membase() : nullptr; }

X_STATUS Runtime::Setup(RuntimeConfig config) {
  // Refuses a second runtime without touching the first. Since Shutdown clears the instance, Setup
  // may be called again after that.
  if (instance_) {
    QEL_LOG_ERROR(log::core, "Runtime::Setup() called but global instance already exists");
    return status::kUnsuccessful;
  }
  // Must precede each step that can fail, because Shutdown does nothing for a runtime that is not
  // the instance.
  instance_ = this;
  constexpr u64 kConsoleTicksPerSecond = 50'000'000;
  // The clock is set before any guest code can read it: 50 million ticks a second, starting at the
  // host's present time and running at the host's speed.
  Clock::set_guest_tick_frequency(kConsoleTicksPerSecond);
  Clock::set_guest_system_time_base(Clock::QueryHostSystemTime());
  Clock::set_guest_time_scalar(1.0);
  thread::EnableAffinityConfiguration();
  filesystem::RaiseOpenFileLimit();
  tool_mode_ = config.tool_mode;

  memory_ = std::make_unique<memory::Memory>();
  if (!memory_->Initialize()) return FailSetup("memory init failed", status::kUnsuccessful);
  export_resolver_ = std::make_unique<runtime::ExportResolver>();
  function_dispatcher_ =
      std::make_unique<runtime::FunctionDispatcher>(memory_.get(), export_resolver_.get());
  file_system_ = std::make_unique<filesystem::VirtualFileSystem>();
  // Created after the memory, dispatcher and file system, which kernel objects reach through it.
  kernel_state_ = std::make_unique<system::KernelState>(this);
  SetupInput(config);
  // The hook finds the kernel state and input ready, but audio, graphics and the mounted folders
  // are still to come.
  if (config.kernel_hook) config.kernel_hook(this, kernel_state_.get());
  SetupAudio(config);
  if (!SetupVfs()) return FailSetup("VFS setup failed", status::kUnsuccessful);
  // Tool mode ends here, so any graphics system in the configuration is left unused and no
  // replaced content is recovered.
  if (tool_mode_) {
    QEL_LOG_DEBUG(log::core, "Runtime initialized in tool mode (no GPU)");
    return status::kSuccess;
  }
  kernel_state_->content_manager()->RecoverReplacedContent();
  const X_STATUS status = SetupGraphics(std::move(config.graphics_system));
  if (status::Failed(status)) return FailSetup("GPU setup failed", status);
  QEL_LOG_DEBUG(log::core, "Runtime initialized successfully");
  return status::kSuccess;
}

// Ends a failed Setup. Shutdown copes with systems that do not exist yet, so this works after any
// step.
X_STATUS Runtime::FailSetup(std::string_view step, X_STATUS status) {
  QEL_LOG_ERROR(log::core, "Runtime::Setup failed: {}", step);
  Shutdown();
  return status;
}

void Runtime::SetupInput(const RuntimeConfig& config) {
  // Input is optional: a missing factory, or one that returns null, is no error.
  if (config.input_factory) input_system_ = config.input_factory(tool_mode_);
  if (!input_system_) return;
  const X_STATUS status = input_system_->Setup();
  if (!status::Failed(status)) {
    QEL_LOG_DEBUG(log::core, "Input system initialized");
    return;
  }
  // A failed setup is treated like having no input at all. The pointer is cleared so that the rest
  // of the runtime sees no half-prepared system.
  QEL_LOG_WARN(log::core, "Failed to initialize input system (status {:08X}) - input disabled",
               status);
  input_system_.reset();
}

// Follows the same rules as input: whatever goes wrong here costs the sound but does not stop
// Setup.
void Runtime::SetupAudio(const RuntimeConfig& config) {
  if (config.audio_factory) audio_system_ = config.audio_factory(function_dispatcher_.get());
  if (!audio_system_) return;
  const X_STATUS status = audio_system_->Setup(kernel_state_.get());
  if (!status::Failed(status)) {
    QEL_LOG_DEBUG(log::core, "Audio system initialized");
    return;
  }
  QEL_LOG_WARN(log::core, "Failed to initialize audio system (status {:08X}) - audio disabled",
               status);
  audio_system_.reset();
}

X_STATUS Runtime::SetupGraphics(std::unique_ptr<system::IGraphicsSystem> graphics_system) {
  // Stored before it is set up, so that Shutdown can end it if one of the steps below fails.
  graphics_system_ = std::move(graphics_system);
  if (!graphics_system_) {
    QEL_LOG_DEBUG(log::core, "Runtime initialized without graphics system (native rendering mode)");
    return status::kSuccess;
  }
  // Presentation needs an app context and is skipped if a presenter exists already. The guest's
  // GPU is set up either way.
  if (app_context_ && !graphics_system_->HasPresenter()) {
    const X_STATUS status = graphics_system_->SetupPresentation(app_context_);
    if (status::Failed(status)) return status;
  }
  const X_STATUS status =
      graphics_system_->SetupGuestGpu(function_dispatcher_.get(), kernel_state_.get());
  if (status::Failed(status)) return status;
  QEL_LOG_DEBUG(log::core, "GPU system initialized (presentation={})", app_context_ != nullptr);
  return status::kSuccess;
}

bool Runtime::SetupVfs() {
  // Having no game folder is allowed, but then the update and the other partitions are not mounted
  // either.
  if (game_data_root_.empty()) {
    QEL_LOG_WARN(log::core, "Runtime::SetupVfs: No game_data_root specified, skipping VFS setup");
    return true;
  }
  if (!MountGameData()) return false;
  // Unlike the game's data, the update is optional, so its failure does not reach the caller.
  if (!update_data_root_.empty()) MountUpdateData();

  // Titles clear and format these.
  auto partitions = std::make_unique<filesystem::NullDevice>(
      "\\Device\\Harddisk0",
      std::initializer_list<std::string>{"\\Partition0", "\\Cache0", "\\Cache1"});
  if (partitions->Initialize()) {
    file_system_->RegisterDevice(std::move(partitions));
    QEL_LOG_DEBUG(log::core,
                  "  Registered NullDevice for \\Device\\Harddisk0\\{{Partition0,Cache0,Cache1}}");
  }
  return true;
}

bool Runtime::MountGameData() {
  // Made absolute so that a later change of the working directory does not move the mount.
  const fs::path root = fs::absolute(game_data_root_);
  if (!fs::exists(root)) {
    QEL_LOG_ERROR(log::core, "Runtime::SetupVfs: game_data_root does not exist: {}",
                  path_to_utf8(root));
    return false;
  }
  // The title can write to its own files only if the setting allows it.
  const bool read_only = !FLAGS_allow_game_relative_writes_storage_();
  auto device = std::make_unique<HostPathDevice>(kGamePartition, root, read_only, false);
  if (!device->Initialize()) {
    QEL_LOG_ERROR(log::core, "Runtime::SetupVfs: Failed to initialize host path device");
    return false;
  }
  if (!file_system_->RegisterDevice(std::move(device))) {
    QEL_LOG_ERROR(log::core, "Runtime::SetupVfs: Failed to register host path device");
    return false;
  }
  QEL_LOG_DEBUG(log::core, "  Mounted {} at {}", path_to_utf8(root), kGamePartition);
  // Both names lead to the same partition, so a title may use either.
  for (const char* link : {"game:", "d:"}) {
    file_system_->RegisterSymbolicLink(link, kGamePartition);
  }
  QEL_LOG_DEBUG(log::core, "  Registered symbolic links: game:, d:");
  return true;
}

void Runtime::MountUpdateData() {
  const fs::path root = fs::absolute(update_data_root_);
  if (!fs::exists(root)) {
    QEL_LOG_WARN(log::core, "There is no folder {}, so the title runs without its update's files",
                 path_to_utf8(root));
    return;
  }
  // Always mounted read-only, whatever the setting for the game's folder says.
  auto device = std::make_unique<HostPathDevice>(kUpdatePartition, root, true, false);
  // The device must be initialised before it is moved into the file system, and the link follows
  // only when its target is there.
  if (!device->Initialize() || !file_system_->RegisterDevice(std::move(device))) return;
  file_system_->RegisterSymbolicLink("update:", kUpdatePartition);
  QEL_LOG_DEBUG(log::core, "  Mounted {} at update:", path_to_utf8(root));
}

// Sets up the runtime for a particular recompiled program. The inner Setup cleans up after its own
// failures, so only the steps below call Shutdown themselves.
X_STATUS Runtime::Setup(const PPCImageInfo& image_info, RuntimeConfig config) {
  const X_STATUS status = Setup(std::move(config));
  if (status != status::kSuccess) return status;
  // Kept so that LoadXexImage can compare the file with the image this program was built from.
  image_info_ = image_info;
  const u32 code_end = image_info.code_base + image_info.code_size;
  const u32 image_end = image_info.image_base + image_info.image_size;
  // The table must cover the code range before RegisterFunctions can put entries into it.
  if (!function_dispatcher_->InitializeFunctionTable(image_info.code_base, image_info.code_size,
                                                     image_info.image_base, image_info.image_size,
                                                     true)) {
    QEL_LOG_ERROR(log::core, "Failed to initialize function table");
    Shutdown();
    return status::kUnsuccessful;
  }
  if (image_info.func_mappings && !RegisterFunctions(image_info.func_mappings)) {
    Shutdown();
    return status::kUnsuccessful;
  }
  QEL_LOG_DEBUG(log::core, "Runtime setup complete (code: {:08X}-{:08X}, image: {:08X}-{:08X})",
                image_info.code_base, code_end, image_info.image_base, image_end);
  const PPCCodegenFlags& flags = image_info.codegen_flags;
  QEL_LOG_DEBUG(log::core,
                "Codegen config: skip_lr={} skip_msr={} ctr={} xer={} cr={} reserved={} "
                "non_argument={} non_volatile={}",
                flags.skip_lr, flags.skip_msr, flags.ctr_as_local, flags.xer_as_local,
                flags.cr_as_local, flags.reserved_as_local, flags.non_argument_as_local,
                flags.non_volatile_as_local);
  return status::kSuccess;
}

bool Runtime::RegisterFunctions(const PPCFuncMapping* mappings) {
  u32 registered = 0;
  u32 duplicates = 0;
  u32 rejected = 0;
  // The list has no count; an entry with the guest address 0 ends it.
  for (const PPCFuncMapping* mapping = mappings; mapping->guest_address; ++mapping) {
    // Entries without a host function are passed over and appear in none of the counts.
    if (!mapping->host_function) continue;
    const u32 address = static_cast<u32>(mapping->guest_address);
    // A duplicate is reported but still passed on, so it is counted twice. Three entries of which
    // one repeats an address, all accepted, give 3 registered, 1 duplicate and 0 rejected.
    if (function_dispatcher_->GetFunction(address)) {
      QEL_LOG_WARN(log::core, "func_mappings: duplicate guest address {:08X}", address);
      ++duplicates;
    }
    ++(function_dispatcher_->SetFunction(address, mapping->host_function) ? registered : rejected);
  }
  QEL_LOG_DEBUG(log::core, "Registered {} recompiled functions ({} duplicates, {} rejected)",
                registered, duplicates, rejected);
  if (rejected) {
    QEL_LOG_ERROR(log::core, "PPCImageInfo registration: {} func_mappings entries rejected",
                  rejected);
  }
  // Duplicates alone do not fail the setup, whereas a single rejected entry does.
  return rejected == 0;
}

void Runtime::Shutdown() {
  // Makes repeated calls harmless, such as the destructor's after an explicit Shutdown. It also
  // keeps a runtime that Setup refused from clearing the instance of another.
  if (instance_ != this) return;
  // Guest threads end first, because they use all of the systems below.
  if (kernel_state_) kernel_state_->EndGuestThreads();
  // Cleared only now, so that guest threads could still find the instance while they were ending.
  instance_ = nullptr;

  // Systems that were never created are skipped; the others are shut down before they are
  // destroyed.
  const auto shut_down = [](auto& system) {
    if (!system) return;
    system->Shutdown();
    system.reset();
  };
  shut_down(graphics_system_);
  shut_down(audio_system_);
  shut_down(input_system_);
  // Kernel objects use the other systems in their destructors: symbolic links unregister from the
  // file system, and owned records are freed in guest memory. Both must therefore outlive the
  // kernel state.
  kernel_state_.reset();
  function_dispatcher_.reset();
  export_resolver_.reset();
  file_system_.reset();
  memory_.reset();
  // An image size of 0 turns off the comparison in LoadXexImage, so a later Setup without an image
  // is not held to this one.
  image_info_ = {};
  perf::FlushCsv();
}

// Loads the title's executable and makes it the module that PrepareModuleLaunch will start. If
// Setup was given an image, the file must be the one it came from, since the recompiled functions
// fit no other.
X_STATUS Runtime::LoadXexImage(std::string_view path) {
  QEL_LOG_DEBUG(log::core, "Loading XEX image: {}", path);
  auto module = system::make_object<system::UserModule>(kernel_state_.get());
  X_STATUS status = module->LoadFromFile(path);
  // Also after a failure, because a larger image does not fit into its place.
  const runtime::Module* image = module->module();
  if (image && image_info_.image_size != 0 && !image->IsSourceOf(image_info_)) {
    QEL_LOG_ERROR(log::core,
                  "This program was built from another version of {}, or with another update "
                  "(.xexp) beside it. Start it with those files, or run \"qelvane codegen\" in its "
                  "project and build it again",
                  path);
    status = status::kUnsuccessful;
  }
  if (status::Failed(status)) {
    QEL_LOG_ERROR(log::core, "Runtime::LoadXexImage: Failed to load module, status {:08X}", status);
    // The object table would otherwise keep the module that failed to load.
    module->ReleaseHandle();
    return status;
  }
  kernel_state_->SetExecutableModule(std::move(module));
  QEL_LOG_DEBUG(log::core, "  XEX image loaded successfully");
  return status::kSuccess;
}

// Returns a thread that is ready but not yet running, so the caller can still do its own work
// before resuming it. LaunchModule resumes it at once.
system::object_ref<system::XThread> Runtime::PrepareModuleLaunch() {
  system::object_ref<system::UserModule> module = kernel_state_->GetExecutableModule();
  if (!module) {
    QEL_LOG_ERROR(log::core, "Runtime::PrepareModuleLaunch: No executable module loaded");
    return nullptr;
  }
  system::object_ref<system::XThread> thread =
      kernel_state_->PrepareModuleLaunch(std::move(module));
  if (thread) {
    QEL_LOG_DEBUG(log::core, "  Module prepared on thread '{}'", thread->name());
  } else {
    QEL_LOG_ERROR(log::core, "Runtime::PrepareModuleLaunch: Failed to prepare module");
  }
  return thread;
}

system::object_ref<system::XThread> Runtime::LaunchModule() {
  system::object_ref<system::XThread> thread = PrepareModuleLaunch();
  // The failure has already been logged, so null is simply passed on.
  if (thread) {
    thread->Resume();
    QEL_LOG_DEBUG(log::core, "  Module launched on thread '{}'", thread->name());
  }
  return thread;
}

std::optional<fs::path> Runtime::FindMetadataPath(const fs::path& relative) const {
  // With an error code, exists does not throw; a folder that cannot be read counts as one without
  // the file.
  std::error_code ignored;
  // A metadata folder given explicitly is the only place searched, so a file missing there is not
  // taken from the game's folders.
  if (!metadata_root_.empty()) {
    const fs::path path = metadata_root_ / relative;
    return fs::exists(path, ignored) ? std::optional(path) : std::nullopt;
  }
  // The first match wins. For a game in /games/x and the file a.bin, the order is
  // /games/x/metadata/a.bin, /games/metadata/a.bin, /games/x/a.bin.
  for (const fs::path& folder : {game_data_root_ / "metadata",
                                 game_data_root_.parent_path() / "metadata", game_data_root_}) {
    const fs::path path = folder / relative;
    if (fs::exists(path, ignored)) return path;
  }
  return std::nullopt;
}

std::optional<EmbeddedMetadataAsset> Runtime::FindEmbeddedMetadata(const fs::path& relative) const {
  return FindEmbeddedMetadataAsset(relative);
}

}  // namespace qel
