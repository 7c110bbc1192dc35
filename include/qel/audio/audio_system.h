#pragma once

#include <qel/audio/audio_driver.h>
#include <qel/system/audio_system.h>
#include <qel/system/xobject.h>
#include <qel/thread/fence.h>
#include <qel/thread/wait.h>

#include <array>
#include <atomic>
#include <memory>

namespace qel::runtime {
class FunctionDispatcher;
}
namespace qel::system {
class XHostThread;
}

namespace qel::audio {

class XmaDecoder;

// The guest's render clients and the XMA decoder. Subclasses supply the output drivers.
//
// A client is a guest callback that mixes and submits one frame per call. Its semaphore paces it:
// the "Audio Worker" thread takes a permit for each call, and the driver returns one for each frame
// played, so the client stays `audio_maxqframes` frames ahead of the device. The global critical
// region guards the client table; it is not held during a callback.
class AudioSystem : public system::IAudioSystem {
 public:
  static constexpr size_t kMaximumClientCount = 8;

  ~AudioSystem() override;

  X_STATUS Setup(system::KernelState* kernel_state) override;
  // A subclass's destructor calls this, while DestroyDriver can still be called.
  void Shutdown() override;

  // The callback receives the guest address of a copy of `callback_arg`. `out_index` may be null.
  [[nodiscard]] X_STATUS RegisterClient(u32 callback, u32 callback_arg, size_t* out_index);
  // Both return false if there is no such client.
  bool UnregisterClient(size_t index);
  bool SubmitFrame(size_t index, u32 frame_address);

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

  // Returns once no callback is running. Only one thread may pause, resume and shut down.
  void Pause();
  void Resume();

  memory::Memory* memory() const { return memory_; }
  XmaDecoder* xma_decoder() const { return xma_decoder_.get(); }

 protected:
  explicit AudioSystem(runtime::FunctionDispatcher* dispatcher);

  // Runs on the worker thread, before any callback.
  virtual void Initialize() {}
  virtual X_STATUS CreateDriver(size_t index, thread::Semaphore* semaphore,
                                AudioDriver** out_driver) = 0;
  virtual void DestroyDriver(AudioDriver* driver) = 0;

 private:
  struct Client {
    AudioDriver* driver = nullptr;
    u32 callback = 0;
    u32 callback_arg = 0;
    u32 callback_arg_ptr = 0;
    bool in_use = false;
  };

  void WorkerThreadMain();
  void DispatchCallback(size_t index);
  void StopWorker();

  // These require the global critical region.
  int FindFreeClient() const;
  X_STATUS StartClient(size_t index);
  void ClearClient(size_t index);

  runtime::FunctionDispatcher* const dispatcher_;
  memory::Memory* const memory_;
  const int queued_frames_;
  const std::unique_ptr<XmaDecoder> xma_decoder_;

  std::array<Client, kMaximumClientCount> clients_;
  std::array<std::unique_ptr<thread::Semaphore>, kMaximumClientCount> client_semaphores_;

  system::object_ref<system::XHostThread> worker_thread_;
  u64 dispatched_callbacks_ = 0;  // worker thread only
  std::atomic<bool> running_ = false;
  std::atomic<bool> paused_ = false;
  // Makes the worker look at running_ and paused_.
  const std::unique_ptr<thread::Event> shutdown_event_ = thread::Event::CreateAutoResetEvent(false);
  const std::unique_ptr<thread::Event> resume_event_ = thread::Event::CreateAutoResetEvent(false);
  thread::Fence pause_fence_;
};

}  // namespace qel::audio
