#include "core/linux/thread_services.h"

#include <pthread.h>
#include <qel/thread/thread.h>
#include <sched.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <string>
#include <thread>

#include "core/thread/dispatcher.h"

namespace qel::thread {
namespace {

constexpr u32 kNoId = 0xFFFFFFFF;
thread_local u32 current_id = kNoId;

WaitResult WaitForNothing(std::chrono::microseconds duration, bool is_alertable) {
  const auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(duration);
  ThreadObject& thread = CurrentThread();
  DispatcherLock lock;
  return WaitForObjects(lock, thread, {}, false, is_alertable, static_cast<u32>(ms.count())).result;
}

}  // namespace

void UsePreciseSleeps() { prctl(PR_SET_TIMERSLACK, 1, 0, 0, 0); }

u32 logical_processor_count() {
  static std::atomic<u32> count;
  if (count == 0) count = std::thread::hardware_concurrency();
  return count;
}

u32 current_thread_system_id() {
  thread_local const auto id = static_cast<u32>(gettid());
  return id;
}

u32 current_thread_id() { return current_id == kNoId ? current_thread_system_id() : current_id; }

void set_current_thread_id(u32 id) { current_id = id; }

void set_current_thread_name(std::string_view name) {
  // Cut after 15 bytes by the system.
  prctl(PR_SET_NAME, std::string(name).c_str(), 0, 0, 0);
}

void EnableAffinityConfiguration() {
  cpu_set_t all;
  std::memset(&all, 0xFF, sizeof(all));
  // Threads start with the mask of the thread that creates them.
  sched_setaffinity(0, sizeof(all), &all);
}

void MaybeYield() {
  sched_yield();
  SyncMemory();
}

void SyncMemory() { std::atomic_thread_fence(std::memory_order_seq_cst); }

void Sleep(std::chrono::microseconds duration) {
  if (duration < std::chrono::milliseconds(1)) {
    MaybeYield();
  } else {
    WaitForNothing(duration, false);
  }
}

SleepResult AlertableSleep(std::chrono::microseconds duration) {
  if (WaitForNothing(duration, true) == WaitResult::kUserCallback) return SleepResult::kAlerted;
  if (duration < std::chrono::milliseconds(1)) MaybeYield();
  return SleepResult::kSuccess;
}

void SleepUntil(std::chrono::steady_clock::time_point time) {
  using namespace std::chrono;
  const nanoseconds since_epoch = time.time_since_epoch();
  const timespec deadline = {.tv_sec = floor<seconds>(since_epoch).count(),
                             .tv_nsec = (since_epoch % seconds(1)).count()};
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &deadline, nullptr) == EINTR) {
  }
}

u32 AllocateTlsHandle() {
  pthread_key_t key;
  return pthread_key_create(&key, nullptr) == 0 ? key : kNoId;
}

bool FreeTlsHandle(u32 handle) { return pthread_key_delete(handle) == 0; }

u64 GetTlsValue(u32 handle) { return reinterpret_cast<u64>(pthread_getspecific(handle)); }

bool SetTlsValue(u32 handle, u64 value) {
  return pthread_setspecific(handle, reinterpret_cast<void*>(value)) == 0;
}

}  // namespace qel::thread
