/*
 * Runs the guest's command ring on a host thread. Guest threads set up a ring and move its write
 * pointer; the worker runs queued functions, waits until the read and write pointers differ,
 * executes one batch and publishes the read pointer. The mutex keeps a ring's address, size and
 * pointers together and guards the function queue and the pause flags. New write pointers, queued
 * functions and a shutdown change the state first and set the event afterwards, so that the woken
 * worker finds them.
 */
#include "graphics/command_processor.h"

#include <qel/logging.h>
#include <qel/platform/debug.h>
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>

#include "graphics/flags.h"
#include "graphics/graphics_system.h"
#include "graphics/util/guest_memory.h"

namespace qel::graphics {
namespace {

using namespace std::chrono_literals;
using Clock = CommandStatistics::Clock;

constexpr u32 kStackSize = 128 * 1024;
// What the guest's driver stores while it has no ring.
constexpr u32 kInvalidWritePointer = 0xBAADF00D;

}  // namespace

CommandProcessor::CommandProcessor(GraphicsSystem* graphics_system,
                                   system::KernelState* kernel_state)
    : memory_(graphics_system->memory()),
      kernel_state_(kernel_state),
      graphics_system_(graphics_system),
      register_file_(graphics_system->register_file()),
      write_pointer_event_(thread::Event::CreateAutoResetEvent(false)) {}

CommandProcessor::~CommandProcessor() = default;

bool CommandProcessor::Initialize() {
  worker_running_ = true;
  worker_thread_ = system::make_object<system::XHostThread>(kernel_state_, kStackSize, 0, [this] {
    WorkerThreadMain();
    return 0;
  });
  worker_thread_->set_name("GPU Commands");
  if (!status::Failed(worker_thread_->Create())) return true;
  worker_running_ = false;
  worker_thread_ = nullptr;
  return false;
}

void CommandProcessor::Shutdown() {
  {
    // Without the lock, a thread that has just tested its condition in Pause or StayPaused could
    // go to sleep after the notification and miss it.
    const std::lock_guard lock(mutex_);
    worker_running_ = false;
  }
  pause_changed_.notify_all();
  write_pointer_event_->Set();
  if (!worker_thread_) return;
  worker_thread_->Wait();
  worker_thread_ = nullptr;
}

void CommandProcessor::CallInThread(std::function<void()> function) {
  std::unique_lock lock(mutex_);
  // On the command thread a call runs at once, but if older functions are still queued it joins
  // them, which keeps the order of the calls.
  if (pending_functions_.empty() && system::XThread::IsInThread() &&
      system::XThread::IsInThread(worker_thread_.get())) {
    // The function may take mutex_ itself, for example through another CallInThread, and the mutex
    // is not recursive.
    lock.unlock();
    function();
    return;
  }
  pending_functions_.push(std::move(function));
  lock.unlock();
  write_pointer_event_->Set();
}

// Takes the size as a power of two in units of 8 bytes: 12 gives 8 << 12 = 32768 bytes, or 8192
// words. The clamp to 32 and the 64-bit type keep the shift defined for any argument.
void CommandProcessor::InitializeRingBuffer(u32 guest_address, u32 size_log2) {
  const u64 size = u64{8} << std::min(size_log2, 32u);
  const bool fits = TranslatePhysicalRange<u8>(*memory_, guest_address, size, "The ring buffer");
  {
    const std::lock_guard lock(mutex_);
    primary_buffer_address_ = guest_address;
    // A size of 0 marks a ring that did not fit, and HasCommands then reports no work for it.
    primary_buffer_size_ = fits ? static_cast<u32>(size) : 0;
    read_pointer_index_ = write_pointer_index_ = 0;
    ring_replaced_ = true;
  }
  if (fits) QEL_LOG_INFO(log::gpu, "CP ring: {} KB at {:08X}", size / 1024, guest_address);
}

void CommandProcessor::EnableReadPointerWriteBack(u32 guest_address, u32 block_size_log2) {
  const bool fits = TranslatePhysicalRange<u32>(*memory_, guest_address, 1, "The read pointer");
  read_pointer_write_back_address_ = fits ? guest_address : 0;
  // Only recorded: the pointer is written back after every packet.
  read_pointer_update_frequency_ = (1u << std::min(block_size_log2, 31u)) / 4;
  QEL_LOG_INFO(log::gpu, "CP ring read pointer write-back at {:08X}, every {} bytes", guest_address,
               8u << std::min(block_size_log2, 24u));
}

void CommandProcessor::UpdateWritePointer(u32 value) {
  write_pointer_index_ = value;
  write_pointer_event_->Set();
}

void CommandProcessor::SetDesiredSwapPostEffect(SwapPostEffect effect) {
  if (desired_swap_post_effect_.exchange(effect) == effect) return;
  CallInThread([this, effect] { swap_post_effect_ = effect; });
}

bool CommandProcessor::ResolveBackendFlagOverride(bool backend_value) const {
  const bool overridden =
      backend_memexport_flag_name_ && cvar::HasNonDefaultValue(backend_memexport_flag_name_);
  return overridden ? backend_value : FLAGS_readback_memexport_storage_();
}

// Queues StayPaused and waits until the worker has entered it. Not for the command thread, which
// would wait here for itself to park.
void CommandProcessor::Pause() {
  std::unique_lock lock(mutex_);
  if (std::exchange(pause_requested_, true)) return;
  // After a quick Resume the thread may not have left the previous pause yet, and stays in it.
  if (!parked_) pending_functions_.push([this] { StayPaused(); });
  write_pointer_event_->Set();
  // The wait releases mutex_, which StayPaused needs to set parked_. A Resume or Shutdown from
  // another thread also ends it.
  pause_changed_.wait(lock, [this] { return parked_ || !pause_requested_ || !worker_running_; });
}

// Runs as a queued function, so no batch is in progress while it blocks. If Resume came first, the
// wait condition already holds and it returns at once.
void CommandProcessor::StayPaused() {
  std::unique_lock lock(mutex_);
  parked_ = true;
  pause_changed_.notify_all();
  pause_changed_.wait(lock, [this] { return !pause_requested_ || !worker_running_; });
  parked_ = false;
}

void CommandProcessor::Resume() {
  const std::lock_guard lock(mutex_);
  pause_requested_ = false;
  pause_changed_.notify_all();
}

bool CommandProcessor::is_paused() const {
  const std::lock_guard lock(mutex_);
  return pause_requested_;
}

// The order of the fields is the format of the stream, so Restore must list the same fields in the
// same order.
bool CommandProcessor::Save(stream::ByteStream* stream) {
  for (const auto* field : {&primary_buffer_address_, &primary_buffer_size_, &read_pointer_index_,
                            &read_pointer_update_frequency_, &read_pointer_write_back_address_,
                            &write_pointer_index_}) {
    stream->Write(field->load());
  }
  return true;
}

bool CommandProcessor::Restore(stream::ByteStream* stream) {
  for (auto* field : {&primary_buffer_address_, &primary_buffer_size_, &read_pointer_index_,
                      &read_pointer_update_frequency_, &read_pointer_write_back_address_,
                      &write_pointer_index_}) {
    *field = stream->Read<u32>();
  }
  return true;
}

void CommandProcessor::WorkerThreadMain() {
  if (!SetupContext()) FatalError("Unable to setup command processor internal state");
  while (worker_running_) {
    RunPendingFunctions();
    if (!HasCommands()) WaitForWork();
    // The wait also ends for a shutdown or a queued function. Going round again runs such
    // functions before the next packets.
    if (!worker_running_ || HasPendingFunctions()) continue;
    ExecutePrimaryBuffer();
    statistics_.LogStats(Clock::now());
  }
  ShutdownContext();
}

void CommandProcessor::RunPendingFunctions() {
  std::unique_lock lock(mutex_);
  while (!pending_functions_.empty()) {
    // Taken out of the queue before the lock is dropped, so a function that calls CallInThread
    // with nothing else queued has its call run at once.
    const std::function<void()> function = std::move(pending_functions_.front());
    pending_functions_.pop();
    lock.unlock();
    function();
    lock.lock();
  }
}

bool CommandProcessor::HasPendingFunctions() const {
  const std::lock_guard lock(mutex_);
  return !pending_functions_.empty();
}

bool CommandProcessor::HasCommands() const {
  const u32 write_index = write_pointer_index_;
  return primary_buffer_size_ != 0 && write_index != kInvalidWritePointer &&
         write_index != read_pointer_index_;
}

// Spins first, because a game usually sends more within microseconds.
void CommandProcessor::WaitForWork() {
  constexpr u64 kSpinPasses = 500;
  OnWaitBegin();
  const auto start = Clock::now();
  ++statistics_.stalls;
  for (u64 pass = 0; worker_running_ && !HasPendingFunctions() && !HasCommands(); ++pass) {
    // Passes 0 to 500 yield; from pass 501 on the thread sleeps until the event is set or 5 ms
    // have gone by.
    if (pass > kSpinPasses) {
      ++statistics_.stall_waits;
      thread::Wait(write_pointer_event_.get(), true, 5ms);
    } else {
      thread::MaybeYield();
    }
  }
  statistics_.stall_time += Clock::now() - start;
  OnWaitEnd();
}

void CommandProcessor::ExecutePrimaryBuffer() {
  std::unique_lock lock(mutex_);
  // The guest may have set up another ring since the thread saw commands.
  if (!HasCommands()) return;
  // Copied under mutex_, so that all four values come from the same ring. The batch ends at this
  // write index; packets that the guest adds meanwhile are left for the next one.
  const u32 address = primary_buffer_address_, word_count = primary_buffer_size_ / sizeof(u32);
  const u32 read_index = read_pointer_index_, write_index = write_pointer_index_;
  ring_replaced_ = false;
  lock.unlock();
  ExecuteRing(address, word_count, read_index, write_index);
  lock.lock();
  // Also after a failed packet: the guest must see the ring drained.
  if (!ring_replaced_) read_pointer_index_ = write_index;
  lock.unlock();
  // Repeated if the ring was replaced meanwhile, so that its old pointer does not remain.
  u32 written_back;
  do {
    written_back = read_pointer_index_;
    WriteBackReadPointer(written_back);
  } while (written_back != read_pointer_index_);
}

void CommandProcessor::ExecuteRing(u32 address, u32 word_count, u32 read_index, u32 write_index) {
  u32* const ring = TranslatePhysicalRange<u32>(*memory_, address, word_count, "The ring buffer");
  if (!ring) return;
  Reader reader(reinterpret_cast<u8*>(ring), word_count * sizeof(u32));
  // The indices count words and may lie beyond the ring's end: in a ring of 8192 words, index 8200
  // becomes word 8, byte 32. HasCommands has ruled out a size of 0, which the modulo relies on.
  reader.set_read_offset(read_index % word_count * sizeof(u32));
  reader.set_write_offset(write_index % word_count * sizeof(u32));
  do {
    if (!ExecutePacket(reader)) {
      QEL_LOG_ERROR(log::gpu, "**** PRIMARY RINGBUFFER: Failed to execute packet.");
      break;
    }
    // The guest would take progress in the old ring for progress in its new one.
    if (!ring_replaced_) {
      statistics_.write_backs += WriteBackReadPointer(reader.read_offset() / sizeof(u32));
    }
  } while (reader.read_count() != 0);
  OnPrimaryBufferEnd();
}

bool CommandProcessor::WriteBackReadPointer(u32 read_index) {
  const u32 address = read_pointer_write_back_address_;
  if (!address) return false;
  u32* const pointer = TranslatePhysicalRange<u32>(*memory_, address, 1, "The read pointer");
  if (!pointer) return false;
  // A guest that sees the pointer must also see what the packets before it stored.
  std::atomic_ref(*pointer).store(byte_swap(read_index), std::memory_order_release);
  return true;
}

}  // namespace qel::graphics
