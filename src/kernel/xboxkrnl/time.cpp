/*
 * Answers the title's questions about time from the guest's clock and converts between a count of
 * 100 ns units and calendar fields. Both conversions go through whole milliseconds and a number of
 * days from kFirstDay, so they have to use the same constants. The delay at the end is measured on
 * the host's steady clock instead.
 */
#include <qel/chrono/clock.h>
#include <qel/ppc/export.h>
#include <qel/status.h>

#include <chrono>

#include "kernel/xboxkrnl/guest_types.h"

// Times count 100 ns since 1601.

namespace qel::kernel::xboxkrnl {
namespace {

using chrono::Clock;
using std::chrono::days;
using std::chrono::sys_days;

// Day 0 of the count, a Monday. Time 0 thus gives 1 January 1601 with weekday 1.
constexpr sys_days kFirstDay = std::chrono::year(1601) / 1 / 1;

// The guest's layout of eight big-endian halfwords. RtlTimeFieldsToTime does not read the weekday.
struct X_TIME_FIELDS {
  be_u16 year;
  be_u16 month;
  be_u16 day;
  be_u16 hour;
  be_u16 minute;
  be_u16 second;
  be_u16 milliseconds;
  be_u16 weekday;  // 0: Sunday
};

constexpr u64 kUnitsPerMillisecond = 10'000;
constexpr u64 kMillisecondsPerDay = 86'400'000;

}  // namespace

void KeQuerySystemTime_entry(MappedPtr<be_u64> time) { *time = Clock::QueryGuestSystemTime(); }
QEL_EXPORT(KeQuerySystemTime)

X_STATUS NtSetSystemTime_entry(MappedPtr<be_u64> time, MappedPtr<be_u64> previous_time) {
  // The old time has to be stored before the clock is set.
  StoreResult(previous_time, Clock::QueryGuestSystemTime());
  Clock::SetGuestSystemTime(*time);
  return status::kSuccess;
}
QEL_EXPORT(NtSetSystemTime)

// Since the start.
u64 KeQueryInterruptTime_entry() {
  constexpr u64 kUnitsPerSecond = 10'000'000;
  // Dividing the frequency first avoids multiplying a large tick count, which could overflow. At
  // 50'000'000 ticks a second the divisor is 5. The frequency must be at least kUnitsPerSecond,
  // and a multiple of it for an exact result.
  return Clock::QueryGuestTickCount() / (Clock::guest_tick_frequency() / kUnitsPerSecond);
}
QEL_EXPORT(KeQueryInterruptTime)

u32 KeQueryPerformanceFrequency_entry() { return static_cast<u32>(Clock::guest_tick_frequency()); }
QEL_EXPORT(KeQueryPerformanceFrequency)

void RtlTimeToTimeFields_entry(MappedPtr<be_u64> time, MappedPtr<X_TIME_FIELDS> fields) {
  // Anything below a millisecond is dropped here, so converting there and back may lose up to
  // 9'999 units.
  const u64 milliseconds = *time / kUnitsPerMillisecond;
  const sys_days day = kFirstDay + days(milliseconds / kMillisecondsPerDay);
  const std::chrono::year_month_day date(day);
  // Less than 86'400'000, so it fits into 32 bits. For example, 3'661'001 becomes 1:01:01 and 1
  // ms.
  const u32 time_of_day = static_cast<u32>(milliseconds % kMillisecondsPerDay);
  *fields = {
      .year = static_cast<u16>(static_cast<int>(date.year())),
      .month = static_cast<u16>(static_cast<unsigned>(date.month())),
      .day = static_cast<u16>(static_cast<unsigned>(date.day())),
      .hour = static_cast<u16>(time_of_day / 3'600'000),
      .minute = static_cast<u16>(time_of_day / 60'000 % 60),
      .second = static_cast<u16>(time_of_day / 1'000 % 60),
      .milliseconds = static_cast<u16>(time_of_day % 1'000),
      .weekday = static_cast<u16>(std::chrono::weekday(day).c_encoding()),
  };
}
QEL_EXPORT(RtlTimeToTimeFields)

// 0 for a date that does not exist.
u32 RtlTimeFieldsToTime_entry(MappedPtr<X_TIME_FIELDS> fields, MappedPtr<be_u64> time) {
  const std::chrono::year_month_day date(std::chrono::year(fields->year),
                                         std::chrono::month(fields->month),
                                         std::chrono::day(fields->day));
  // ok() is needed because the conversion to sys_days would carry 30 February over into March.
  // Second 60 is refused, and on every refusal `time` stays unwritten.
  if (!date.ok() || sys_days(date) < kFirstDay || fields->hour > 23 || fields->minute > 59 ||
      fields->second > 59 || fields->milliseconds > 999) {
    return 0;
  }
  const u64 day = static_cast<u64>((sys_days(date) - kFirstDay).count());
  // 23:59:59 gives 86'399. In the sum below, 2 January 1601 at 0:00:01.500 is (86'400'000 + 1'000
  // + 500) * 10'000 = 864'015'000'000.
  const u64 seconds = (fields->hour * 60u + fields->minute) * 60u + fields->second;
  *time =
      (day * kMillisecondsPerDay + seconds * 1'000 + fields->milliseconds) * kUnitsPerMillisecond;
  return 1;
}
QEL_EXPORT(RtlTimeFieldsToTime)

// For delays that are too short to sleep.
void KeStallExecutionProcessor_entry(u32 microseconds) {
  using std::chrono::steady_clock;
  // Fixed once before the loop, so the wait does not stretch with the number of passes. Setting
  // the guest's time has no effect on it.
  const auto end = steady_clock::now() + std::chrono::microseconds(microseconds);
  while (steady_clock::now() < end) __builtin_ia32_pause();
}
QEL_EXPORT(KeStallExecutionProcessor)

}  // namespace qel::kernel::xboxkrnl
