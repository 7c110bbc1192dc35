/*
 * Carries a guest thread's priority, processor, suspend and delay requests over to the host thread
 * behind it. Priority and processor are written to the records that the guest can read even when a
 * flag, or too small a host, keeps them from the host thread. Suspend and Resume first change a
 * count in the thread's record by compare-and-swap, and touch the host thread only when that count
 * has moved.
 */
#include <qel/chrono/clock.h>
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/system/xmemory.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <atomic>
#include <bit>

QEL_DEFINE_FLAG(bool, ignore_thread_priorities, true, "Kernel",
                "Ignores game-specified thread priorities");
QEL_DEFINE_FLAG(bool, ignore_thread_affinities, true, "Kernel",
                "Ignores game-specified thread affinities");

namespace qel::system {
namespace {

using std::chrono::microseconds;
using std::chrono::milliseconds;

constexpr u32 kProcessorCount = 6;
constexpr u8 kMaximumSuspendCount = 0xFF;

// Spreads the threads that may run anywhere. The title's are counted apart, so that they get the
// same processors in every configuration, and its second thread does not get the first one's.
u8 NextProcessor(bool is_guest_thread) {
  // The increment comes before the division, so the first thread gets processor 1 and the sixth
  // gets processor 0.
  static std::atomic<u32> last[2];
  return static_cast<u8>(++last[is_guest_thread] % kProcessorCount);
}

int ToHostPriority(i32 priority) {
  if (priority > 34) return 2;
  if (priority > 17) return 1;
  if (priority < -34) return -2;
  if (priority < -17) return -1;
  return 0;
}

// Adds to a suspend count, which stops at both ends. False when it did not change.
bool ChangeCount(u8* count, int change, u32* previous_out) {
  const std::atomic_ref<u8> shared(*count);
  const u8 end = change > 0 ? kMaximumSuspendCount : 0;
  u8 previous = shared;
  // A failed exchange loads the current value into previous, so the end is tested again for every
  // attempt.
  while (previous != end &&
         !shared.compare_exchange_weak(previous, static_cast<u8>(previous + change))) {
  }
  if (previous_out) *previous_out = previous;
  return previous != end;
}

}  // namespace

void XThread::SetPriority(i32 priority) {
  priority_ = priority;
  // The record holds 0 to 31 only, while priority_ keeps the sign that Delay tests.
  record()->priority = static_cast<u8>(std::clamp(priority, 0, 31));
  if (!FLAGS_ignore_thread_priorities_storage_()) thread_->set_priority(ToHostPriority(priority));
}

i32 XThread::QueryPriority() const { return thread_->priority(); }

void XThread::SetAffinity(u32 affinity) {
  // Only the low eight bits count, and the highest one set wins: 0x06 has a bit width of 3, which
  // selects processor 2. Zero leaves the choice to NextProcessor.
  const u8 processors = static_cast<u8>(affinity);
  SetActiveCpu(processors ? static_cast<u8>(std::bit_width(processors) - 1)
                          : NextProcessor(is_guest_thread()));
}

void XThread::SetActiveCpu(u8 cpu) {
  if (is_guest_thread()) record()->active_cpu = cpu;
  if (pcr_address_) memory()->TranslateVirtual<X_KPCR*>(pcr_address_)->active_cpu = cpu;
  // With fewer than six processors the mask could name one that the host does not have, so the
  // affinity is not passed on.
  if (thread::logical_processor_count() < kProcessorCount) {
    static std::atomic_flag logged;
    if (!logged.test_and_set()) {
      QEL_LOG_WARN(log::sys, "Too few processor cores - scheduling will be wonky");
    }
  } else if (!FLAGS_ignore_thread_affinities_storage_()) {
    thread_->set_affinity_mask(u64{1} << cpu);
  }
}

u8 XThread::active_cpu() const {
  if (is_guest_thread()) return record()->active_cpu;
  return pcr_address_ ? memory()->TranslateVirtual<X_KPCR*>(pcr_address_)->active_cpu : 0;
}

X_STATUS XThread::Suspend(u32* previous_count) {
  // At a count of 0xFF the host thread is left alone, because one more suspension could not be
  // counted and so could not be matched by a Resume.
  const bool suspended =
      ChangeCount(&record()->suspend_count, 1, previous_count) && thread_->Suspend();
  return suspended ? status::kSuccess : status::kUnsuccessful;
}

X_STATUS XThread::Resume(u32* previous_count) {
  if (!ChangeCount(&record()->suspend_count, -1, previous_count)) return status::kSuccess;
  // Suspend counts first, so the suspension itself may be yet to come.
  u32 host_count;
  while (thread_->Resume(&host_count)) {
    if (host_count > 0) return status::kSuccess;
    thread::MaybeYield();
  }
  return status::kUnsuccessful;
}

X_STATUS XThread::Delay(u32, u32 alertable, i64 interval) {
  constexpr u64 kUnitsPerMillisecond = 10000;
  constexpr u64 kEndless = 0xFFFFFFFF;
  // A negative interval is relative, in units of 100 ns: -10000000 gives 1000 ms and -5000 gives
  // 0. Negating it as unsigned is defined even for the lowest i64, and the cap keeps the cast to
  // u32 from wrapping.
  const u64 guest_time = interval < 0 ? -u64(interval) / kUnitsPerMillisecond : 0;
  const milliseconds time(
      chrono::Clock::ScaleGuestDurationMillis(static_cast<u32>(std::min(guest_time, kEndless))));
  CheckTitleTermination();
  bool alerted = false;
  if (alertable) {
    alerted = thread::AlertableSleep(time) == thread::SleepResult::kAlerted;
  } else if (time.count() != 0) {
    thread::Sleep(time);
  } else if (priority_ < 0) {
    thread::Sleep(microseconds(100));
  } else {
    thread::MaybeYield();
  }
  // The title may have begun to terminate during the sleep, and the thread must not return to its
  // code then.
  CheckTitleTermination();
  return alerted ? status::kUserApc : status::kSuccess;
}

}  // namespace qel::system
