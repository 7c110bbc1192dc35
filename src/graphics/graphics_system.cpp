/*
 * Owns the host side of the emulated GPU and connects it to the guest. SetupPresentation is
 * optional but has to come before SetupGuestGpu, which creates the command processor, maps the
 * registers and starts the vblank thread; Shutdown takes these apart. Guest accesses to the
 * register window arrive in ReadRegister and WriteRegister, which share the register file, and a
 * write to the ring's write pointer goes on to the command processor. Cache and storage work is
 * queued to the command thread.
 */
#include "graphics/graphics_system.h"

#include <qel/kernel/video_mode.h>
#include <qel/logging.h>
#include <qel/platform/debug.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/fence.h>
#include <qel/ui/graphics_provider.h>
#include <qel/ui/windowed_app_context.h>

#include <cctype>

#include "graphics/command_processor.h"
#include "graphics/flags.h"

namespace qel::graphics {
namespace {

constexpr u32 kRegisterWindowMask = 0xFFFF0000;
constexpr u32 kRegisterWindowSize = 0xFFFF;
// Has no name, but the guest's driver reads it while it sets up EDRAM.
constexpr u32 kEdramTimingRegister = 0x0F00;

// Drops the window's base and counts in 32-bit registers: offset 0x3C00 is register 0x0F00.
u32 RegisterIndex(u32 address) { return (address & ~kRegisterWindowMask) / sizeof(u32); }

// Width and height, as far as the display registers can hold them.
std::pair<u32, u32> QueryDisplaySize() {
  constexpr u32 kLargest = 0xFFF;
  system::X_VIDEO_MODE mode;
  kernel::xboxkrnl::VdQueryVideoMode(&mode);
  return {std::min<u32>(mode.display_width, kLargest),
          std::min<u32>(mode.display_height, kLargest)};
}

// Case and hyphens do not matter, so "FXAA-Extreme" is accepted, and an unknown name means no
// effect. The cast is needed because tolower is undefined for negative characters.
CommandProcessor::SwapPostEffect ParseSwapPostEffect(std::string name) {
  using enum CommandProcessor::SwapPostEffect;
  for (char& c : name) c = c == '-' ? '_' : char(std::tolower(static_cast<unsigned char>(c)));
  if (name == "fxaa") return kFxaa;
  return name == "fxaa_extreme" || name == "extreme" ? kFxaaExtreme : kNone;
}

X_STATUS Fail(const char* message) {
  QEL_LOG_ERROR(log::gpu, "{}", message);
  return status::kUnsuccessful;
}

}  // namespace

GraphicsSystem::GraphicsSystem() = default;
GraphicsSystem::~GraphicsSystem() = default;

// The call is synchronous, so functions may capture the caller's locals by reference. Without an
// app context, the calling thread does the work.
void GraphicsSystem::RunInUIThread(const std::function<void()>& function) {
  if (app_context_) {
    app_context_->CallInUIThreadSynchronous(function);
  } else {
    function();
  }
}

// Does nothing if a presenter exists. If creating one fails, the provider is kept, so the call can
// be repeated.
X_STATUS GraphicsSystem::SetupPresentation(ui::WindowedAppContext* app_context) {
  if (presenter_) return status::kSuccess;
  if (!provider_) {
    provider_ = CreateProvider();
    if (!provider_) return Fail("Unable to create graphics provider");
    // Stays false when SetupGuestGpu created the provider, which is how a later call here detects
    // the wrong order.
    provider_for_presentation_ = true;
  }
  if (!provider_for_presentation_) {
    return Fail("SetupPresentation called after headless SetupGuestGpu; call order is reversed");
  }
  app_context_ = app_context;
  RunInUIThread([this] {
    presenter_ = provider_->CreatePresenter([this](bool, bool) { ReportHostGpuLoss(); });
  });
  return presenter_ ? status::kSuccess : Fail("Unable to create presenter");
}

X_STATUS GraphicsSystem::SetupGuestGpu(runtime::FunctionDispatcher* dispatcher,
                                       system::KernelState* kernel_state) {
  memory_ = dispatcher->memory();
  dispatcher_ = dispatcher;
  kernel_state_ = kernel_state;
  if (!provider_) provider_ = CreateProvider();

  command_processor_ = CreateCommandProcessor();
  if (!command_processor_ || !command_processor_->Initialize()) {
    return Fail("Unable to initialize command processor");
  }
  command_processor_->SetDesiredSwapPostEffect(
      ParseSwapPostEffect(FLAGS_swap_post_effect_storage_()));
  // Comes after the command processor is ready, since a guest write to the write pointer is
  // forwarded to it without a null check.
  if (!MapRegisterWindow()) return Fail("Unable to map the GPU's registers into guest memory");
  StartVblankThread();
  return status::kSuccess;
}

void GraphicsSystem::Shutdown() {
  // First, because it counts vblanks in the command processor and runs guest code that may use it.
  StopVblankThread();
  if (command_processor_) {
    // Shut down explicitly while the object still exists, and only then destroyed.
    command_processor_->Shutdown();
    command_processor_.reset();
  }
  // The presenter was created through RunInUIThread, so it is destroyed the same way. If this
  // succeeds, the reset below finds nothing left to do.
  if (presenter_) RunInUIThread([this] { presenter_.reset(); });
  // The UI thread may have stopped taking calls.
  presenter_.reset();
  // Goes after the presenter that was created from it.
  provider_.reset();
}

bool GraphicsSystem::MapRegisterWindow() {
  // The lambdas capture nothing, so this object travels as the context argument and comes back as
  // `self`.
  return memory_->AddVirtualMappedRange(
      kRegisterWindowBase, kRegisterWindowMask, kRegisterWindowSize, this,
      [](void*, void* self, u32 address) {
        return static_cast<GraphicsSystem*>(self)->ReadRegister(address);
      },
      [](void*, void* self, u32 address, u32 value) {
        static_cast<GraphicsSystem*>(self)->WriteRegister(address, value);
      });
}

// An empty result means that the register is not special and its stored value applies.
std::optional<u32> GraphicsSystem::ReadDisplayRegister(u32 index) {
  switch (index) {
    // The display always reports that it is in the vblank, below its last line.
    case reg::kD1MODE_V_COUNTER:
      // Lines count from 0, so for 720 lines the value 720 is just past the last one.
      return QueryDisplaySize().second;
    case reg::kD1MODE_VBLANK_VLINE_STATUS:
      return 1;
    case reg::kAVIVO_D1MODE_VIEWPORT_SIZE: {
      const auto [width, height] = QueryDisplaySize();
      // 1280 by 720 reads as 0x050002D0.
      return width << 16 | height;
    }
    default:
      return std::nullopt;
  }
}

// The fixed and computed values are checked before the register file, so a guest that writes to
// these registers does not read its own value back. Unknown registers are only logged and still
// return what was stored.
u32 GraphicsSystem::ReadRegister(u32 address) {
  const u32 index = RegisterIndex(address);
  if (index == kEdramTimingRegister) return 0x08100748;
  if (index == reg::kRB_BC_CONTROL) return 0x0000200E;
  if (const auto value = ReadDisplayRegister(index)) return *value;
  if (!RegisterFile::GetRegisterInfo(index)) {
    QEL_LOG_DEBUG(log::gpu, "GPU: Read from unknown register ({:04X})", index);
  }
  return register_file_[index];
}

void GraphicsSystem::WriteRegister(u32 address, u32 value) {
  const u32 index = RegisterIndex(address);
  // Every write is stored, even to an unknown register, so a later read can return it.
  register_file_[index] = value;
  if (index == reg::kCP_RB_WPTR) {
    command_processor_->UpdateWritePointer(value);
  } else if (index != reg::kD1GRPH_PRIMARY_SURFACE_ADDRESS) {
    QEL_LOG_WARN(log::gpu, "Unknown GPU register {:04X} write: {:08X}", index, value);
  }
}

void GraphicsSystem::SetInterruptCallback(u32 callback, u32 user_data) {
  // Address and user data are replaced as one value, so a dispatch on another thread cannot
  // combine a new address with old data.
  interrupt_callback_ = {callback, user_data};
  QEL_LOG_INFO(log::gpu, "SetInterruptCallback({:08X}, {:08X})", callback, user_data);
}

// Runs the guest's callback on the calling thread, which must be a guest thread because its state
// is used. A `cpu` of -1 selects processor 2, and without a registered callback nothing happens.
void GraphicsSystem::DispatchInterruptCallback(InterruptSource source, i32 cpu) {
  constexpr u8 kDefaultCpu = 2;
  const InterruptCallback callback = interrupt_callback_;
  if (!callback.address) return;
  system::XThread* const thread = system::XThread::GetCurrentThread();
  thread->SetActiveCpu(cpu == -1 ? kDefaultCpu : static_cast<u8>(cpu));
  const u64 arguments[] = {static_cast<u64>(source), callback.user_data};
  dispatcher_->ExecuteInterrupt(thread->thread_state(), callback.address, arguments,
                                std::size(arguments));
}

void GraphicsSystem::InitializeRingBuffer(u32 guest_address, u32 size_log2) {
  command_processor_->InitializeRingBuffer(guest_address, size_log2);
}

void GraphicsSystem::EnableReadPointerWriteBack(u32 guest_address, u32 block_size_log2) {
  command_processor_->EnableReadPointerWriteBack(guest_address, block_size_log2);
}

void GraphicsSystem::InitializeShaderStorage(const std::filesystem::path& cache_root, u32 title_id,
                                             bool blocking) {
  if (!FLAGS_store_shaders_storage_()) return;
  // Captures copies, because a non-blocking call returns before the command thread gets to run
  // this.
  const auto initialize = [this, cache_root, title_id, blocking] {
    command_processor_->InitializeShaderStorage(cache_root, title_id, blocking);
  };
  if (!blocking) return command_processor_->CallInThread(initialize);
  // A parked command thread would never get to it, and cannot interfere either.
  if (is_paused()) return initialize();
  thread::Fence done;
  // References are fine here, since the wait below keeps this frame alive until the signal.
  command_processor_->CallInThread([&] {
    initialize();
    done.Signal();
  });
  done.Wait();
}

void GraphicsSystem::ClearCaches() {
  // Queued, so the caches are not cleared in the middle of a command; the caller returns without
  // waiting for it.
  command_processor_->CallInThread([this] { command_processor_->ClearCaches(); });
}

void GraphicsSystem::InvalidateGpuMemory() {
  command_processor_->CallInThread([this] { command_processor_->InvalidateGpuMemory(); });
}

void GraphicsSystem::Pause() { command_processor_->Pause(); }
void GraphicsSystem::Resume() { command_processor_->Resume(); }
bool GraphicsSystem::is_paused() const { return command_processor_->is_paused(); }

// Restore reads in this same order, the callback first and then the command processor's state, so
// the two must change together.
bool GraphicsSystem::Save(stream::ByteStream* stream) {
  stream->Write(interrupt_callback_.load());
  return command_processor_->Save(stream);
}

bool GraphicsSystem::Restore(stream::ByteStream* stream) {
  interrupt_callback_ = stream->Read<InterruptCallback>();
  return command_processor_->Restore(stream);
}

void GraphicsSystem::ReportHostGpuLoss(bool is_responsible) {
  // The exchange lets only the first report through, even if several threads notice the loss at
  // once.
  if (host_gpu_lost_.exchange(true)) return;
  FatalError("Graphics device lost (probably due to an internal error)");
}

}  // namespace qel::graphics
