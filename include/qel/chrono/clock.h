#pragma once

#include <qel/cvar.h>
#include <qel/types.h>

#include <chrono>
#include <ratio>
#include <utility>

QEL_DECLARE_FLAG(bool, clock_no_scaling);

namespace qel::chrono {

using HundredNanoseconds = std::chrono::duration<i64, std::ratio<1, 10'000'000>>;

inline constexpr u64 kUnixEpoch = 0x019DB1DED53E8000;  // 1970-01-01 UTC as a FILETIME

// The host's clocks, and the guest's, which are derived from them: a tick counter at the console's
// frequency and a system time, both scaled by the time scalar. System times are FILETIMEs: 100 ns
// units since 1601-01-01 UTC.
//
// Any thread may call anything here. Reading a guest clock takes no lock.
class Clock {
 public:
  // A steady counter in 100 ns units, which divides the guest's 50 MHz without a remainder.
  static u64 host_tick_frequency_platform();
  static u64 host_tick_count_platform();
  static u64 QueryHostTickFrequency() { return host_tick_frequency_platform(); }
  static u64 QueryHostTickCount() { return host_tick_count_platform(); }
  static u64 QueryHostSystemTime();
  // Grows by the time that the host spends suspended, during which its tick counter stands still.
  // Only differences have a meaning.
  static i64 QueryHostSuspendedTime();
  static u64 QueryHostUptimeMillis();

  // Guest ticks per second.
  static u64 guest_tick_frequency();
  static void set_guest_tick_frequency(u64 frequency);
  // 2.0: the guest's time runs twice as fast as the host's. Takes effect with one decimal.
  static double guest_time_scalar();
  static void set_guest_time_scalar(double scalar);
  // Guest ticks per host tick, as a reduced fraction.
  static std::pair<u64, u64> guest_tick_ratio();
  // The guest's system time at its start. Setting it starts the guest's uptime anew.
  static u64 guest_system_time_base();
  static void set_guest_system_time_base(u64 time_base);

  // Never decreases or jumps, also when `clock_no_scaling` changes.
  static u64 QueryGuestTickCount();
  static u64 QueryGuestSystemTime();
  // Stays at 0xFFFFFFFF once it is there.
  static u32 QueryGuestUptimeMillis();
  static void SetGuestSystemTime(u64 system_time);

  // Guest time-outs as host time-outs. An endless one (0xFFFFFFFF) stays endless.
  static u32 ScaleGuestDurationMillis(u32 guest_ms);
  // Positive: a point in time; negative: a duration.
  static i64 ScaleGuestDurationFileTime(i64 guest_file_time);
  static void ScaleGuestDurationTimeval(i32* seconds, i32* microseconds);
};

namespace detail {

enum class Domain : u8 { kHost = 0, kGuest = 1 };

// The system time of host or guest as a standard clock.
template <Domain domain>
struct NtSystemClock {
  using duration = HundredNanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<NtSystemClock>;
  static constexpr bool is_steady = false;

  static time_point now() noexcept {
    return from_file_time(domain == Domain::kHost ? Clock::QueryHostSystemTime()
                                                  : Clock::QueryGuestSystemTime());
  }
  static constexpr time_point from_file_time(u64 file_time) {
    return time_point(duration(static_cast<i64>(file_time)));
  }
};

}  // namespace detail

using HostNtClock = detail::NtSystemClock<detail::Domain::kHost>;
using GuestNtClock = detail::NtSystemClock<detail::Domain::kGuest>;

// The host time at which the guest's clock will reach `point`.
HostNtClock::time_point to_host(GuestNtClock::time_point point);

}  // namespace qel::chrono
