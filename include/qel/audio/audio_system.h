#pragma once

#include <qel/audio/audio_driver.h>
#include <qel/system/audio_system.h>
#include <qel/system/xobject.h>
#include <qel/thread/fence.h>
#include <qel/thread/wait.h>

#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>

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
// A client is a guest callback that mixes and submits a frame, or wakes a guest thread that does.
// Its semaphore gets a permit for each frame that its queue has room for: `audio_maxqframes` at
// first, and then one for each frame played. The "Audio Worker" thread takes the permits, and calls
// the client once for each. A call may bring no frame, for example in a paused game, and is then
// repeated at growing intervals. The global critical region guards the client table; it is not held
// during a callback, or while a client's device is closed.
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
  // No other thread may be using the clients.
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
  using Clock = std::chrono::steady_clock;
  using Lock = std::unique_lock<std::recursive_mutex>;
  struct Client {
    AudioDriver* driver = nullptr;
    u32 callback = 0;
    u32 callback_arg = 0;
    u32 callback_arg_ptr = 0;
    bool in_use = false;
    bool is_closing = false;  // The slot is not free before the driver is destroyed.

    // Frames that its queue has room for. Below 0 if it submits more than it is called for.
    int missing_frames = 0;
    // How many of them it has been called for. Once that is all, calls are only repeated.
    int requested_frames = 0;
    Clock::time_point next_repeat;
    Clock::duration repeat_delay{};
    // The client with the earliest turn goes first. A long call puts it off for longer, so that
    // clients that are too slow for their own sound do not silence the others.
    Clock::time_point turn;
  };

  void WorkerThreadMain();
  // Returns how long the worker may sleep.
  std::chrono::milliseconds CallNextClient();
  void DispatchCallback(size_t index, const Client& client);
  void StopWorker();

  // These require the global critical region.
  int FindFreeClient() const;
  X_STATUS StartClient(size_t index);
  // Releases the lock while the driver is destroyed.
  void ClearClient(size_t index, Lock& lock);

  runtime::FunctionDispatcher* const dispatcher_;
  memory::Memory* const memory_;
  const int queued_frames_;
  const std::unique_ptr<XmaDecoder> xma_decoder_;

  std::array<Client, kMaximumClientCount> clients_;
  std::array<std::unique_ptr<thread::Semaphore>, kMaximumClientCount> client_semaphores_;
  u32 called_argument_ = 0;  // the callback_arg_ptr of the client that is being called

  system::object_ref<system::XHostThread> worker_thread_;
  u64 dispatched_callbacks_ = 0;  // worker thread only
  std::atomic<bool> running_ = false;
  std::atomic<bool> paused_ = false;
  // Makes the worker look at running_, paused_ and the clients.
  const std::unique_ptr<thread::Event> worker_event_ = thread::Event::CreateAutoResetEvent(false);
  const std::unique_ptr<thread::Event> resume_event_ = thread::Event::CreateAutoResetEvent(false);
  thread::Fence pause_fence_;
};

}  // namespace qel::audio
