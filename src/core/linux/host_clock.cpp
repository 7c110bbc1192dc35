#include <qel/chrono/clock.h>

#include <ctime>

namespace qel::chrono {
namespace {

constexpr u64 kTicksPerSecond = 10'000'000;
constexpr u64 kNanosecondsPerTick = 100;

u64 Read(clockid_t clock) {
  timespec time;
  if (clock_gettime(clock, &time) != 0) return 0;
  return static_cast<u64>(time.tv_sec) * kTicksPerSecond +
         static_cast<u64>(time.tv_nsec) / kNanosecondsPerTick;
}

}  // namespace

u64 Clock::host_tick_frequency_platform() { return kTicksPerSecond; }
u64 Clock::host_tick_count_platform() { return Read(CLOCK_MONOTONIC); }
u64 Clock::QueryHostSystemTime() { return kUnixEpoch + Read(CLOCK_REALTIME); }

i64 Clock::QueryHostSuspendedTime() {
  // In this order an interruption between the two readings makes the result too small, never too
  // large.
  const u64 since_boot = Read(CLOCK_BOOTTIME);
  return static_cast<i64>(since_boot - Read(CLOCK_MONOTONIC));
}

}  // namespace qel::chrono
