#pragma once

#include <qel/system/graphics_system.h>
#include <qel/system/xobject.h>

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "graphics/register_file.h"

namespace qel::memory {
class Memory;
}
namespace qel::stream {
class ByteStream;
}
namespace qel::system {
class XHostThread;
}

namespace qel::graphics {

class CommandProcessor;

// The root of the emulated GPU. It owns the host provider and presenter, the register file and the
// command processor, serves the guest's register window, and raises the guest's graphics
// interrupts: vblanks from its own "GPU VSync" thread, the stream's from the command thread.
//
// The register file has no lock. Guest threads and the command thread store whole words into it.
class GraphicsSystem : public system::IGraphicsSystem {
 public:
  static constexpr u32 kRegisterWindowBase = 0x7FC80000;

  enum class InterruptSource : u32 { kVblank, kCommandStream };

  ~GraphicsSystem() override;

  X_STATUS SetupPresentation(ui::WindowedAppContext* app_context) override;
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* dispatcher,
                         system::KernelState* kernel_state) override;
  bool HasPresenter() const override { return presenter_ != nullptr; }
  ui::GraphicsProvider* provider() const override { return provider_.get(); }
  ui::Presenter* presenter() const override { return presenter_.get(); }
  void SetInterruptCallback(u32 callback, u32 user_data) override;
  void InitializeRingBuffer(u32 guest_address, u32 size_log2) override;
  void EnableReadPointerWriteBack(u32 guest_address, u32 block_size_log2) override;
  void InitializeShaderStorage(const std::filesystem::path& cache_root, u32 title_id,
                               bool blocking) override;
  void Shutdown() override;

  virtual std::string GetHostApiName() const = 0;
  // Both are queued for the command thread.
  virtual void ClearCaches();
  virtual void InvalidateGpuMemory();

  // The guest's loads and stores in the register window. Stores have none of the side effects of
  // the command stream's register writes.
  u32 ReadRegister(u32 address);
  void WriteRegister(u32 address, u32 value);

  // What the guest's CPU and its packets read from a register that the display computes.
  static std::optional<u32> ReadDisplayRegister(u32 index);

  // Runs the guest's callback on the calling kernel thread as guest CPU `cpu`; -1 means CPU 2.
  void DispatchInterruptCallback(InterruptSource source, i32 cpu);

  void Pause();
  void Resume();
  bool is_paused() const;

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

  // The first report ends the process.
  void ReportHostGpuLoss(bool is_responsible = false);

  memory::Memory* memory() const { return memory_; }
  system::KernelState* kernel_state() const { return kernel_state_; }
  RegisterFile* register_file() { return &register_file_; }
  CommandProcessor* command_processor() const { return command_processor_.get(); }

 protected:
  GraphicsSystem();

  // Null when the host has no usable device.
  virtual std::unique_ptr<ui::GraphicsProvider> CreateProvider() = 0;
  virtual std::unique_ptr<CommandProcessor> CreateCommandProcessor() = 0;

 private:
  void RunInUIThread(const std::function<void()>& function);
  bool MapRegisterWindow();
  void StartVblankThread();
  void StopVblankThread();
  void VblankThreadMain();

  memory::Memory* memory_ = nullptr;
  runtime::FunctionDispatcher* dispatcher_ = nullptr;
  system::KernelState* kernel_state_ = nullptr;
  ui::WindowedAppContext* app_context_ = nullptr;

  std::unique_ptr<ui::GraphicsProvider> provider_;
  bool provider_for_presentation_ = false;
  std::atomic<bool> host_gpu_lost_{false};

  // One value, so that an interrupt never sees a new callback with the old data.
  struct alignas(8) InterruptCallback {
    u32 address;
    u32 user_data;
  };
  std::atomic<InterruptCallback> interrupt_callback_{};

  std::atomic<bool> vsync_running_{false};
  system::object_ref<system::XHostThread> vsync_thread_;

  RegisterFile register_file_;
  std::unique_ptr<CommandProcessor> command_processor_;
  std::unique_ptr<ui::Presenter> presenter_;
};

}  // namespace qel::graphics
