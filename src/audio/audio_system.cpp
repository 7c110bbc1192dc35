/*
 * Asks registered clients for audio frames and hands what they submit to their drivers. Each slot
 * has a semaphore, whose permits the worker turns into a count of missing frames; CallNextClient
 * picks a client and runs its guest callback, and SubmitFrame lowers the count. The global
 * critical region guards the slots, but is released during a callback and while a driver is
 * destroyed, so a slot can change meanwhile. Shutdown stops the worker before it clears the slots.
 * Save records who is registered, while Restore creates drivers and counts afresh through
 * StartClient.
 */
#include <qel/audio/audio_system.h>
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/mutex.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <limits>

#include "audio/log_limit.h"
#include "audio/xma/xma_decoder.h"

QEL_DEFINE_FLAG(int32_t, audio_maxqframes, 8, "Audio",
                "Max buffered audio frames (range 4-64). Lower reduces latency but may cause "
                "stuttering.")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);

namespace qel::audio {
namespace {

using namespace std::chrono_literals;
using thread::global_critical_region;
using thread::WaitResult;

constexpr u32 kWorkerStackSize = 128 * 1024;
constexpr auto kWorkerWaitTimeout = 500ms;
constexpr auto kWorkerExitTimeout = 500ms;
// In whole microseconds, with the fraction dropped: 256 samples at 48,000 per second would give
// 5333.
constexpr std::chrono::microseconds kFrameTime{1'000'000 * kFrameSamplesPerChannel / kSampleRate};
// A call that brings no frame is repeated after half a frame's time, and then after twice as long
// each time, up to 8 frames. Not at once, because the frame may be on its way from another thread.
constexpr auto kFirstRepeatDelay = kFrameTime / 2;
constexpr auto kLongestRepeatDelay = kFrameTime * 8;
constexpr u32 kSaveMagic = 0x58415544;  // "XAUD"

// Goes into the save as one block of 16 bytes, so another order or size of the fields would make
// existing saves unreadable.
struct SavedClient {
  u32 index;
  u32 callback;
  u32 callback_arg;
  u32 callback_arg_ptr;
};

// Checks the length first, so a stream that ends early leaves the value and the position as they
// were: with 10 bytes left, a record of 16 is not read.
template <typename T>
bool TryRead(stream::ByteStream& stream, T& value) {
  if (stream.offset() + sizeof(T) > stream.data_length()) return false;
  value = stream.Read<T>();
  return true;
}

// A negative value counts as a large one.
int ConfiguredQueuedFrames() {
  // For example, -1 turns into 4,294,967,295 and is cut to 64, while 2 is raised to 4.
  return static_cast<int>(std::clamp<u32>(FLAGS_audio_maxqframes_storage_(), 4, 64));
}

}  // namespace

AudioSystem::AudioSystem(runtime::FunctionDispatcher* dispatcher)
    : dispatcher_(dispatcher),
      memory_(dispatcher->memory()),
      queued_frames_(ConfiguredQueuedFrames()),
      xma_decoder_(std::make_unique<XmaDecoder>(dispatcher)) {
  // A semaphore belongs to the slot and serves one client after another; ClearClient empties it in
  // between.
  for (auto& semaphore : client_semaphores_) {
    semaphore = thread::Semaphore::Create(0, std::numeric_limits<int>::max());
  }
}

AudioSystem::~AudioSystem() = default;

X_STATUS AudioSystem::Setup(system::KernelState* kernel_state) {
  if (const X_STATUS result = xma_decoder_->Setup(kernel_state); status::Failed(result)) {
    return result;
  }
  // Set before the thread starts, or the worker could find it false and leave its loop at once.
  running_ = true;
  worker_thread_ =
      system::make_object<system::XHostThread>(kernel_state, kWorkerStackSize, 0, [this] {
        WorkerThreadMain();
        return 0;
      });
  worker_thread_->set_name("Audio Worker");
  const X_STATUS result = worker_thread_->Create();
  if (status::Failed(result)) running_ = false;
  return result;
}

void AudioSystem::Shutdown() {
  // The exchange lets one call through; later ones find false and return.
  if (!running_.exchange(false)) return;
  // The worker goes first, because a callback may be using XMA contexts.
  StopWorker();
  xma_decoder_->Shutdown();
  auto lock = global_critical_region::Acquire();
  for (size_t index = 0; index < kMaximumClientCount; ++index) ClearClient(index, lock);
}

void AudioSystem::StopWorker() {
  // The worker may be in either of two waits: for the resume event while paused, or for its
  // handles. Both are ended, and it then sees that running_ is false.
  if (paused_.exchange(false)) resume_event_->Set();
  worker_event_->Set();
  // A guest callback may take long or not return, so the wait has a limit.
  if (thread::Wait(worker_thread_->thread(), false, kWorkerExitTimeout) != WaitResult::kSuccess) {
    QEL_LOG_WARN(log::apu, "Audio worker did not exit within {} ms; terminating",
                 kWorkerExitTimeout.count());
    worker_thread_->Terminate(0);
  }
  worker_thread_.reset();
}

// Returns once the worker has reached the top of its loop, where no callback is running; only then
// is the decoder paused. The caller must not hold the global critical region, which the worker may
// need to get there, nor be a callback, which would wait for its own thread.
void AudioSystem::Pause() {
  if (!running_ || paused_.exchange(true)) return;
  worker_event_->Set();
  pause_fence_.Wait();
  xma_decoder_->Pause();
}

void AudioSystem::Resume() {
  // The flag is cleared before the event is set. The other way round, the worker could wake, find
  // itself still paused and go back to waiting.
  if (!paused_.exchange(false)) return;
  resume_event_->Set();
  xma_decoder_->Resume();
}

void AudioSystem::WorkerThreadMain() {
  Initialize();
  // The semaphores come first, so that an index from WaitAny is also the client's index. The last
  // handle only wakes the worker and counts for no client.
  std::array<thread::WaitHandle*, kMaximumClientCount + 1> handles;
  std::ranges::transform(client_semaphores_, handles.begin(), [](auto& s) { return s.get(); });
  handles.back() = worker_event_.get();

  // Zero means "collect what is there": the loop takes permits without waiting until none is left,
  // and only then calls a client. A new client with 8 queued frames thus has 8 missing frames
  // before its first call.
  auto timeout = 0ms;
  while (running_) {
    if (paused_) {
      pause_fence_.Signal();
      thread::Wait(resume_event_.get(), false, std::chrono::milliseconds::max());
      continue;
    }
    const auto [result, index] = thread::WaitAny(handles.data(), handles.size(), true, timeout);
    if (result == WaitResult::kSuccess) {
      // Take all permits before the next call, which may be a long one.
      if (index < kMaximumClientCount) {
        const auto lock = global_critical_region::Acquire();
        ++clients_[index].missing_frames;
      }
      timeout = 0ms;
      continue;
    }
    if (result == WaitResult::kFailed) {
      QEL_LOG_WARN(log::apu, "AudioWorker: WaitAny failed");
    } else if (result == WaitResult::kTimeout && timeout == kWorkerWaitTimeout &&
               dispatched_callbacks_ < 5) {
      QEL_LOG_NOISY_DEBUG(log::apu, "AudioWorker: WaitAny timed out (no semaphore signals)");
    }
    timeout = CallNextClient();
  }
}

// Calls at most one client and returns how long the worker may wait for permits afterwards: 0
// after a call, otherwise the time to the nearest repeat, but no more than 500 ms.
std::chrono::milliseconds AudioSystem::CallNextClient() {
  auto lock = global_critical_region::Acquire();
  const auto start = Clock::now();
  auto timeout = kWorkerWaitTimeout;
  Client* next = nullptr;
  for (Client& client : clients_) {
    if (!client.callback || client.missing_frames <= 0) continue;
    // True when every missing frame has been asked for. With 8 missing and 3 requested, five first
    // requests are still open, and these need not wait for next_repeat.
    const bool is_repeat = client.requested_frames >= client.missing_frames;
    // Rounded down, so less than a millisecond counts as due. With 2.7 ms left the worker waits 2
    // ms and then calls, instead of spinning through the rest.
    const auto delay = std::chrono::floor<std::chrono::milliseconds>(client.next_repeat - start);
    if (is_repeat && delay > 0ms) {
      timeout = std::min(timeout, delay);
    } else if (!next || client.turn < next->turn) {
      next = &client;
    }
  }
  // Nobody is due.
  if (!next) return timeout;

  // A first request keeps the delay; a repeat doubles it before it is used. Unanswered calls
  // therefore follow each other after 0.5, 1, 2, 4 and then 8 frames.
  if (next->requested_frames < next->missing_frames) {
    ++next->requested_frames;
  } else {
    next->repeat_delay = std::min<Clock::duration>(next->repeat_delay * 2, kLongestRepeatDelay);
  }
  next->next_repeat = start + next->repeat_delay;
  // A copy, because the client may be unregistered, and its slot given to another, while the lock
  // is released.
  const Client called = *next;
  // Tells ClearClient to leave this argument block alone until the callback has returned.
  called_argument_ = called.callback_arg_ptr;
  lock.unlock();
  DispatchCallback(next - clients_.data(), called);
  lock.lock();
  called_argument_ = 0;
  // The slot has been cleared or reused during the call, so freeing the block was left to this
  // thread. A new client cannot have the same address, since the block was still allocated.
  if (next->callback_arg_ptr != called.callback_arg_ptr) {
    memory_->SystemHeapFree(called.callback_arg_ptr);
  }
  // The turn only ranks clients that are due and delays nobody who is alone. After a call of 2 ms
  // it lies 2 ms times the number of slots past the end.
  const auto end = Clock::now();
  // While others wait, it gets no more than its share of the thread's time.
  next->turn = end + kMaximumClientCount * (end - start);
  // A client that submits during its calls does not answer earlier ones any more.
  if (next->missing_frames < called.missing_frames) next->requested_frames = 0;
  // Frames may have been played during the call, so their permits are collected before the next
  // choice.
  return 0ms;
}

void AudioSystem::DispatchCallback(size_t index, const Client& client) {
  const bool logged = dispatched_callbacks_++ < 10;
  if (logged) {
    QEL_LOG_DEBUG(log::apu,
                  "AudioWorker: dispatching callback {:08X} with arg {:08X} for client {}",
                  client.callback, client.callback_arg_ptr, index);
  }
  // The guest receives the address of the block that holds its argument, not the argument itself.
  const u64 argument = client.callback_arg_ptr;
  dispatcher_->Execute(worker_thread_->thread_state(), client.callback, &argument, 1);
  if (logged) QEL_LOG_DEBUG(log::apu, "AudioWorker: callback returned for client {}", index);
}

// Fills a free slot, then starts it. The index given out is the slot's number, by which the client
// later submits frames and unregisters.
X_STATUS AudioSystem::RegisterClient(u32 callback, u32 callback_arg, size_t* out_index) {
  QEL_LOG_DEBUG(log::apu, "AudioSystem::RegisterClient: callback={:08X} callback_arg={:08X}",
                callback, callback_arg);
  auto lock = global_critical_region::Acquire();
  const int index = FindFreeClient();
  if (index < 0) {
    QEL_LOG_ERROR(log::apu, "AudioSystem::RegisterClient: all {} client slots are in use",
                  kMaximumClientCount);
    return status::kInsufficientResources;
  }
  QEL_LOG_DEBUG(log::apu, "AudioSystem::RegisterClient: using client index={} queued_frames={}",
                index, queued_frames_);

  const u32 callback_arg_ptr = memory_->SystemHeapAlloc(sizeof(u32));
  if (!callback_arg_ptr) return status::kNoMemory;
  // Stored in the guest's byte order, as guest code reads it.
  memory::store_and_swap<u32>(memory_->TranslateVirtual(callback_arg_ptr), callback_arg);
  // Filled before StartClient, which adds the driver and the delay to this entry.
  clients_[index] = {nullptr, callback, callback_arg, callback_arg_ptr, true};
  if (const X_STATUS result = StartClient(index); status::Failed(result)) {
    // Also frees the argument block; the driver is still null and is skipped.
    ClearClient(index, lock);
    return result;
  }
  if (out_index) *out_index = index;
  return status::kSuccess;
}

bool AudioSystem::UnregisterClient(size_t index) {
  auto lock = global_critical_region::Acquire();
  // A slot that is free or being closed has no driver, so unregistering twice returns false the
  // second time.
  if (index >= kMaximumClientCount || !clients_[index].driver) return false;
  ClearClient(index, lock);
  return true;
}

bool AudioSystem::SubmitFrame(size_t index, u32 frame_address) {
  QEL_LOG_AUDIO_FIRST_TEN("AudioSystem::SubmitFrame called: index={} samples_ptr={:08X}", index,
                          frame_address);
  const auto lock = global_critical_region::Acquire();
  if (index >= kMaximumClientCount || !clients_[index].driver) return false;
  Client& client = clients_[index];
  client.driver->SubmitFrame(frame_address);
  // May fall below 0 when a client submits more than it was asked for. From -1, the next permit
  // only leads to 0, and no call is made.
  --client.missing_frames;
  // Unrequested frames must not push this below 0, or later requests would be miscounted.
  client.requested_frames = std::max(client.requested_frames - 1, 0);
  client.repeat_delay = kFirstRepeatDelay;
  client.next_repeat = Clock::now() + kFirstRepeatDelay;
  // The next call may be due earlier than the worker expects.
  if (client.requested_frames > 0) worker_event_->Set();
  return true;
}

// Returns -1 if there is none. A closing slot does not qualify: ClearClient resets it once the
// driver is gone and would wipe out a new client. The caller must hold the lock.
int AudioSystem::FindFreeClient() const {
  const auto free = std::ranges::find_if(
      clients_, [](const Client& client) { return !client.in_use && !client.is_closing; });
  return free == clients_.end() ? -1 : static_cast<int>(free - clients_.begin());
}

// Expects a filled slot and a semaphore at 0. The driver shares the semaphore with the worker,
// which counts each permit as a missing frame. On failure the slot's driver stays null.
X_STATUS AudioSystem::StartClient(size_t index) {
  thread::Semaphore* semaphore = client_semaphores_[index].get();
  AudioDriver* driver = nullptr;
  const X_STATUS result = CreateDriver(index, semaphore, &driver);
  if (status::Failed(result)) return result;
  clients_[index].driver = driver;
  // It may be registered long before it plays.
  clients_[index].repeat_delay = kLongestRepeatDelay;
  // The worker calls back this often at once, which fills the output queue.
  semaphore->Release(queued_frames_, nullptr);
  return status::kSuccess;
}

// The lock must be held on entry and is held again on return, but not throughout, so callers must
// not rely on what they read from the slots before.
void AudioSystem::ClearClient(size_t index, Lock& lock) {
  // The emptied entry shuts everybody out while the lock is released: without a callback the
  // worker passes it over, without a driver SubmitFrame refuses it, and is_closing keeps it from
  // being reused.
  const Client client = std::exchange(clients_[index], {.is_closing = true});
  // A callback may still be about to read its argument, which is then freed when it has returned.
  if (client.callback_arg_ptr && client.callback_arg_ptr != called_argument_) {
    memory_->SystemHeapFree(client.callback_arg_ptr);
  }
  if (client.driver) {
    // This waits for the sound device's thread, and the game goes on meanwhile.
    lock.unlock();
    DestroyDriver(client.driver);
    lock.lock();
  }
  // The slot's next client must start from a count of 0.
  while (thread::Wait(client_semaphores_[index].get(), false, 0ms) == WaitResult::kSuccess) {
  }
  clients_[index] = {};
}

// Writes the magic number, the count and one record per used slot. With slots 0 and 2 in use, that
// is a count of 2 and records with the indices 0 and 2.
bool AudioSystem::Save(stream::ByteStream* stream) {
  const auto lock = global_critical_region::Acquire();
  stream->Write(kSaveMagic);
  stream->Write(static_cast<u32>(std::ranges::count(clients_, true, &Client::in_use)));
  for (u32 index = 0; index < kMaximumClientCount; ++index) {
    const Client& client = clients_[index];
    if (!client.in_use) continue;
    stream->Write(
        SavedClient{index, client.callback, client.callback_arg, client.callback_arg_ptr});
  }
  return true;
}

bool AudioSystem::Restore(stream::ByteStream* stream) {
  u32 magic, count;
  // The count is read only after the magic number has matched.
  if (!TryRead(*stream, magic) || magic != kSaveMagic || !TryRead(*stream, count)) {
    QEL_LOG_ERROR(log::apu, "AudioSystem::Restore - Invalid magic value!");
    return false;
  }
  auto lock = global_critical_region::Acquire();
  for (u32 i = 0; i < count; ++i) {
    SavedClient saved;
    if (!TryRead(*stream, saved) || saved.index >= kMaximumClientCount) {
      QEL_LOG_ERROR(log::apu, "AudioSystem::Restore - Client record {} is damaged", i);
      return false;
    }
    Client& client = clients_[saved.index];
    // The restored client goes on using its argument block, so that must not be freed.
    if (client.callback_arg_ptr == saved.callback_arg_ptr) client.callback_arg_ptr = 0;
    // Needed even for an unused slot, since StartClient relies on an empty semaphore.
    ClearClient(saved.index, lock);
    // Takes over the saved address instead of allocating a block, and the saved index, so that
    // what the guest remembers of both stays valid.
    client = {nullptr, saved.callback, saved.callback_arg, saved.callback_arg_ptr, true};
    if (const X_STATUS result = StartClient(saved.index); status::Failed(result)) {
      QEL_LOG_ERROR(log::apu,
                    "AudioSystem::Restore - Call to CreateDriver failed with status {:08X}",
                    result);
      return false;
    }
  }
  return true;
}

}  // namespace qel::audio
