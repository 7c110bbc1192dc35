/*
 * Connects the guest to the XMA contexts. Setup places the table of records in guest memory,
 * starts the worker and maps the registers; a register write then becomes an operation on each
 * context named in its bit mask. A kick runs its passes on the writing thread, while the worker
 * scans the same contexts and sleeps when a scan finds nothing to do. Both sides meet in the
 * Engine, whose contexts, flags and fences also serve Pause, Resume and Shutdown.
 */
#include "audio/xma/xma_decoder.h"

#include <qel/bits.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/fence.h>
#include <qel/thread/host_code.h>
#include <qel/thread/thread.h>

#include "audio/xma/xma_context.h"

namespace qel::audio {
namespace {

using namespace xma_register;

constexpr u32 kRegisterWindowMask = 0xFFFF0000;
constexpr u32 kRecordBytes = sizeof(XMA_CONTEXT_DATA);
// 320 records of 64 bytes make 20480 bytes.
constexpr u32 kContextArrayBytes = XmaDecoder::kContextCount * kRecordBytes;
constexpr u32 kContextArrayAlignment = 256;
constexpr u32 kWorkerStackSize = 128 * 1024;
constexpr std::chrono::seconds kWorkerExitTimeout{2};

// Converts a byte address into a word index in the window: 0x7FEA1804 gives 0x1804 / 4 = 0x601.
u32 RegisterIndex(u32 address) { return (address & ~kRegisterWindowMask) / sizeof(u32); }

}  // namespace

// The contexts live here and not in XmaDecoder, so that an abandoned worker still has valid
// objects to work on.
struct XmaDecoder::Engine {
  std::array<XmaContext, kContextCount> contexts;
  std::atomic<bool> running = false;
  std::atomic<bool> paused = false;
  // Auto-reset keeps a Set that arrives between the worker's scan and its wait, so that wakeup is
  // not lost.
  const std::unique_ptr<thread::Event> work_event = thread::Event::CreateAutoResetEvent(false);
  thread::Fence pause_fence;
  thread::Fence resume_fence;
};

XmaDecoder::XmaDecoder(runtime::FunctionDispatcher* dispatcher)
    : memory_(dispatcher->memory()), engine_(std::make_shared<Engine>()) {}

XmaDecoder::~XmaDecoder() { Shutdown(); }

// The order matters: contexts and registers are ready before the worker starts, and the registers
// are mapped last, so no guest command can arrive earlier.
X_STATUS XmaDecoder::Setup(system::KernelState* kernel_state) {
  context_array_ = memory_->SystemHeapAlloc(kContextArrayBytes, kContextArrayAlignment,
                                            memory::kSystemHeapPhysical);
  if (!context_array_) return status::kNoMemory;
  for (u32 id = 0; id < kContextCount; ++id) {
    engine_->contexts[id].Setup(id, memory_, context_array_ + id * kRecordBytes);
  }
  context_bitmap_.Resize(kContextCount);
  registers_[kContextArrayAddress] = memory_->GetPhysicalAddress(context_array_);
  registers_[kNextContextIndex] = 1;

  engine_->running = true;
  auto worker = system::make_object<system::XHostThread>(kernel_state, kWorkerStackSize, 0,
                                                         [engine = engine_] {
                                                           WorkerThreadMain(*engine);
                                                           return 0;
                                                         });
  worker->set_name("XMA Decoder");
  if (const X_STATUS result = worker->Create(); status::Failed(result)) {
    // With worker_thread_ still null, Shutdown will do nothing, so the table has to be freed here.
    memory_->SystemHeapFree(std::exchange(context_array_, 0));
    return result;
  }
  worker_thread_ = std::move(worker);

  memory_->AddVirtualMappedRange(kRegisterBase, kRegisterWindowMask, ~kRegisterWindowMask, this,
                                 MMIOReadRegisterThunk, MMIOWriteRegisterThunk);
  QEL_LOG_DEBUG(log::apu, "XMA: Registered MMIO handlers at 0x7FEA0000-0x7FEAFFFF");
  return status::kSuccess;
}

void XmaDecoder::Shutdown() {
  if (!worker_thread_) return;
  // The flag must be cleared before the wakeups, or the worker could go back to sleep. It may be
  // waiting for work or parked by a pause, so both waits are ended.
  engine_->running = false;
  engine_->work_event->Set();
  Resume();
  // Emptying the member makes a second Shutdown, such as the destructor's, return at once.
  const auto worker = std::move(worker_thread_);
  if (thread::Wait(worker->thread(), false, kWorkerExitTimeout) != thread::WaitResult::kSuccess) {
    // It may still be using the table.
    QEL_LOG_WARN(log::apu, "XMA: Worker thread did not exit within 2s, abandoning");
    return;
  }
  memory_->SystemHeapFree(std::exchange(context_array_, 0));
}

// The event wakes an idle worker so that it reaches its pause check. Once the fence is signalled,
// the worker is between scans and runs no pass until Resume.
void XmaDecoder::Pause() {
  if (!worker_thread_ || engine_->paused.exchange(true)) return;
  engine_->work_event->Set();
  engine_->pause_fence.Wait();
}

void XmaDecoder::Resume() {
  // The exchange signals only if a pause was in effect, since otherwise no worker is parked to
  // receive it.
  if (engine_->paused.exchange(false)) engine_->resume_fence.Signal();
}

void XmaDecoder::WorkerThreadMain(Engine& engine) {
  while (engine.running) {
    bool worked = false;
    for (XmaContext& context : engine.contexts) {
      // is_enabled is read without the lock and is only a hint; Work decides for itself. Testing
      // `running` before each context means that a shutdown waits for one pass at most, not for a
      // whole scan.
      if (engine.running && context.is_enabled()) worked |= context.Work();
    }
    if (engine.paused) {
      engine.pause_fence.Signal();
      engine.resume_fence.Wait();
    } else if (!worked) {
      // There is no timeout: only a kick, Pause or Shutdown ends this wait.
      thread::Wait(engine.work_event.get(), false, std::chrono::milliseconds::max());
    }
  }
}

u32 XmaDecoder::AllocateContext() {
  const size_t id = context_bitmap_.Acquire();
  if (id == bit::BitMap::kNone) return 0;
  engine_->contexts[id].Allocate();
  return engine_->contexts[id].guest_ptr();
}

bool XmaDecoder::ReleaseContext(u32 guest_ptr) {
  const int id = GetContextId(guest_ptr);
  // The context is released before its bit, so the id cannot be handed out again while its record
  // is being zeroed. A second release of the same context fails here and leaves the bitmap alone.
  if (id < 0 || !engine_->contexts[id].Release()) return false;
  context_bitmap_.Release(id);
  return true;
}

bool XmaDecoder::BlockOnContext(u32 guest_ptr, bool poll) {
  const int id = GetContextId(guest_ptr);
  return id >= 0 && engine_->contexts[id].is_allocated() && engine_->contexts[id].Block(poll);
}

int XmaDecoder::GetContextId(u32 guest_ptr) const {
  if (!context_array_) return -1;
  // A title may name the record through any window onto physical memory.
  const u32 offset =
      memory_->GetPhysicalAddress(guest_ptr) - memory_->GetPhysicalAddress(context_array_);
  // An address below the table wraps to a large unsigned offset, so one comparison checks both
  // ends. An address inside a record counts as that record: offset 130 gives 130 / 64 = 2.
  return offset < kContextArrayBytes ? static_cast<int>(offset / kRecordBytes) : -1;
}

u32 XmaDecoder::MMIOReadRegisterThunk(void*, void* decoder, u32 address) {
  const thread::HostCodeScope host_code;
  return static_cast<XmaDecoder*>(decoder)->ReadRegister(address);
}

void XmaDecoder::MMIOWriteRegisterThunk(void*, void* decoder, u32 address, u32 value) {
  const thread::HostCodeScope host_code;
  static_cast<XmaDecoder*>(decoder)->WriteRegister(address, value);
}

u32 XmaDecoder::ReadRegister(u32 address) {
  const u32 index = RegisterIndex(address);
  if (index == kCurrentContextIndex) {
    // The hardware cycles through the contexts, and a guest may wait for it to move on.
    const u32 current = registers_[kNextContextIndex];
    // Each read moves on by one and wraps: after 319 is returned, the next read gives 0. The first
    // read after Setup gives 1.
    registers_[kCurrentContextIndex] = current;
    registers_[kNextContextIndex] = (current + 1) % kContextCount;
  } else if (index != kContextArrayAddress) {
    if (const auto info = XmaRegisterFile::GetRegisterInfo(index)) {
      QEL_LOG_DEBUG(log::apu, "XMA: Read from unhandled register ({:04X}, {})", index, info->name);
    } else {
      QEL_LOG_DEBUG(log::apu, "XMA: Read from unknown register ({:04X})", index);
    }
  }
  return byte_swap(registers_[index].load());
}

void XmaDecoder::WriteRegister(u32 address, u32 value) {
  const u32 index = RegisterIndex(address);
  // The swap must come first, because the commands test bits of the value: a guest write of
  // 0x01000000 becomes 1, which names the register's first context. The value is stored even if no
  // command handles it, so it can be read back.
  value = byte_swap(value);
  registers_[index] = value;
  if (RunCommand(index, value)) return;
  if (const auto info = XmaRegisterFile::GetRegisterInfo(index)) {
    QEL_LOG_DEBUG(log::apu, "XMA: Write to unhandled register ({:04X}, {}): {:08X}", index,
                  info->name, value);
  } else {
    QEL_LOG_DEBUG(log::apu, "XMA: Write to unknown register ({:04X}): {:08X}", index, value);
  }
}

bool XmaDecoder::RunCommand(u32 index, u32 context_mask) {
  // For an index below the group the unsigned subtraction wraps, so this one test covers both
  // bounds.
  const auto in_group = [&](u32 group) { return index - group < kGroupSize; };
  const auto for_each_context = [&](u32 group, auto operation) {
    const u32 first_id = (index - group) * kContextsPerRegister;
    // Each step clears the lowest set bit: 0x12 visits bit 1, leaves 0x10, visits bit 4 and ends.
    for (u32 mask = context_mask; mask; mask &= mask - 1) {
      (engine_->contexts[first_id + tzcnt(mask)].*operation)();
    }
  };
  if (in_group(kKick)) {
    // Every context is enabled before the first pass runs, so a worker that is awake can take some
    // of them meanwhile.
    for_each_context(kKick, &XmaContext::Enable);
    // If the worker has taken a pass, this waits for it.
    for_each_context(kKick, &XmaContext::Work);
    engine_->work_event->Set();
  } else if (in_group(kLock)) {
    // Disabling takes the context's lock, and so waits for a running pass.
    for_each_context(kLock, &XmaContext::Disable);
  } else if (in_group(kClear)) {
    for_each_context(kClear, &XmaContext::Clear);
  } else {
    return false;
  }
  return true;
}

}  // namespace qel::audio
