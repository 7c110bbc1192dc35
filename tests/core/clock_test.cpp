/*
 * Checks how guest time follows host time, in ticks, system time, uptime and scaled durations. The
 * clock's settings are global, so the fixture sets them anew before and after a test, and later
 * steps within a test build on earlier ones. A suspended host is simulated by a replacement for
 * clock_gettime, which adds seconds_suspended to CLOCK_BOOTTIME and passes other clocks through.
 * Real time runs on meanwhile, so readings of running clocks are compared with margins.
 */
#include <qel/chrono/clock.h>
#include <qel/cvar.h>
#include <qel/thread/thread.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <catch2/matchers/catch_matchers_floating_point.hpp>
#include <ctime>
#include <thread>
#include <vector>

namespace qel::chrono {
namespace {

constexpr u32 kEndless = 0xFFFFFFFF;
// In the 100-nanosecond units of file times.
constexpr i64 kSecond = 10'000'000;

// Keeps its last value when a test ends, as the fixture does not reset it.
std::atomic<i64> seconds_suspended = 0;

// The clock as the runtime sets it up.
struct GuestClockFixture {
  GuestClockFixture() { Reset(); }
  ~GuestClockFixture() { Reset(); }

  static void Reset() {
    // Cleared first, because a new scalar is not taken while scaling is off.
    FLAGS_clock_no_scaling_storage_() = false;
    Clock::set_guest_tick_frequency(50'000'000);
    Clock::set_guest_system_time_base(Clock::QueryHostSystemTime());
    Clock::set_guest_time_scalar(1);
  }
};

using Ratio = std::pair<u64, u64>;

TEST_CASE_METHOD(GuestClockFixture, "the time scalar changes the guest's ticks per host tick") {
  const struct {
    double scalar;
    Ratio ratio;
  } cases[] = {{1, {5, 1}}, {2, {10, 1}}, {0.5, {5, 2}}, {0.3, {50, 33}}, {0, {50, 33}}};
  // The order of the cases matters: a scalar of 0 is not taken, so the ratio of 0.3 stays in
  // force. That ratio comes out as 50/33, about 1.515, and not as the exact 3/2.
  for (const auto& [scalar, ratio] : cases) {
    Clock::set_guest_time_scalar(scalar);
    CHECK(Clock::guest_tick_ratio() == ratio);
  }
  FLAGS_clock_no_scaling_storage_() = true;
  Clock::set_guest_time_scalar(2);
  CHECK(Clock::guest_tick_ratio() == Ratio(50, 33));
}

TEST_CASE_METHOD(GuestClockFixture, "durations are scaled, but endless ones stay endless") {
  Clock::set_guest_time_scalar(2);
  const std::pair<u32, u32> durations[] = {
      {0, 0}, {1000, 2000}, {0x90000000, kEndless}, {kEndless, kEndless}};
  // Doubling 0x90000000 overflows 32 bits. The result saturates to endless, where wrapping would
  // give the much shorter 0x20000000.
  for (const auto& [guest, host] : durations) {
    CHECK(Clock::ScaleGuestDurationMillis(guest) == host);
  }
  // Negative file times are relative and double as a whole. Positive ones are dates, of which just
  // the distance from now doubles. INT64_MIN stays as it is, since its double does not fit.
  CHECK(Clock::ScaleGuestDurationFileTime(-kSecond) == -2 * kSecond);
  CHECK(Clock::ScaleGuestDurationFileTime(INT64_MIN) == INT64_MIN);
  const i64 now = static_cast<i64>(Clock::QueryGuestSystemTime());
  const i64 due = Clock::ScaleGuestDurationFileTime(now + kSecond);
  CHECK(std::abs(due - (now + 2 * kSecond)) < kSecond / 10);

  i32 seconds = 1, microseconds = 600'000;
  Clock::ScaleGuestDurationTimeval(&seconds, &microseconds);
  // The fields are scaled separately: 600,000 becomes 1,200,000 without a carry into the seconds.
  CHECK(seconds == 2);
  CHECK(microseconds == 1'200'000);
  microseconds = -1'000'000;  // as the guest's unsigned 4,293,967,296
  Clock::ScaleGuestDurationTimeval(&seconds, &microseconds);
  // Doubled, the microseconds are 8,587,934,592, too many for 32 bits, so 8587 whole seconds move
  // over to the 4 that came from 2.
  CHECK(seconds == 4 + 8587);
  CHECK(microseconds == 934'592);
}

TEST_CASE_METHOD(GuestClockFixture, "the guest's system time can be set and then goes on") {
  constexpr u64 kNewYear2006 = 127'805'472'000'000'000;
  const auto before = HostNtClock::now();
  Clock::SetGuestSystemTime(kNewYear2006);
  const u64 time = Clock::QueryGuestSystemTime();
  const auto due = to_host(GuestNtClock::from_file_time(time + kSecond));
  // However long the calls took, that is the most that the results can be off by.
  const auto margin = HostNtClock::now() - before + std::chrono::milliseconds(100);
  CHECK(time >= kNewYear2006);
  CHECK(std::chrono::microseconds((time - kNewYear2006) / 10) < margin);
  CHECK(std::chrono::abs(due - before - std::chrono::seconds(1)) < margin);
}

TEST_CASE_METHOD(GuestClockFixture, "the guest's clocks go on when their scaling is switched") {
  const auto read = [] {
    // All three are brought to 100-nanosecond units: 50 MHz divided by 5 is 10 MHz, and a
    // millisecond is 10,000 units.
    return std::array{Clock::QueryGuestTickCount() / 5, Clock::QueryGuestSystemTime(),
                      u64{Clock::QueryGuestUptimeMillis()} * 10'000};
  };
  for (const bool starts_unscaled : {false, true}) {
    FLAGS_clock_no_scaling_storage_() = starts_unscaled;
    Clock::set_guest_tick_frequency(50'000'000);
    Clock::set_guest_system_time_base(Clock::QueryHostSystemTime());
    const u64 host_ticks = Clock::QueryHostTickCount();
    const auto before = read();
    // Unscaled ticks follow the host's own count while scaled ones start lower, so a switch
    // without adjustment would show up as a jump.
    CHECK((before[0] >= host_ticks) == starts_unscaled);
    for (const bool is_unscaled : {!starts_unscaled, starts_unscaled}) {
      FLAGS_clock_no_scaling_storage_() = is_unscaled;
      const auto after = read();
      for (std::size_t clock = 0; clock < after.size(); ++clock) {
        CAPTURE(starts_unscaled, is_unscaled, clock);
        const i64 passed = static_cast<i64>(after[clock] - before[clock]);
        // The clocks have different resolutions, and the test may be interrupted.
        CHECK((passed > -kSecond / 100 && passed < 60 * kSecond));
      }
    }
  }
}

TEST_CASE_METHOD(GuestClockFixture, "the guest's date goes on while the host is suspended") {
  const u64 ticks = Clock::QueryGuestTickCount();
  u64 time = Clock::QueryGuestSystemTime();
  const auto expect_passed = [&](i64 seconds) {
    const i64 passed = static_cast<i64>(Clock::QueryGuestSystemTime() - time);
    // Moves the starting point along, so the next call measures from this reading.
    time += static_cast<u64>(passed);
    CHECK(passed >= 0);
    // The test may be interrupted, also while it reads a clock.
    CHECK(std::abs(passed - seconds * kSecond) < 60 * kSecond);
  };
  seconds_suspended = 3600;
  expect_passed(3600);
  // As for a thread that is interrupted between reading the two clocks.
  seconds_suspended = 3000;
  expect_passed(0);
  Clock::SetGuestSystemTime(time);
  // The furthest suspension seen, 3600, still counts although the date was set at 3000, so 500
  // seconds pass and not 1100.
  seconds_suspended = 3600 + 500;
  expect_passed(500);
  CHECK(Clock::QueryGuestTickCount() - ticks < 60 * Clock::guest_tick_frequency());

  // The game was started before the suspension, and its runtime set up after it.
  Reset();
  // The host's date already contains the 4100 suspended seconds. Counted from one second earlier,
  // 1 second must have passed and not 4101.
  time = Clock::QueryHostSystemTime() - kSecond;
  expect_passed(1);
}

// The wall clock and the guest's ticks at the same moment.
std::pair<std::chrono::steady_clock::time_point, u64> ReadBothClocks() {
  using SteadyClock = std::chrono::steady_clock;
  // Tries again if the thread was held up between the readings, so that the ticks match the
  // returned time to within 20 microseconds.
  while (true) {
    const auto before = SteadyClock::now();
    const u64 ticks = Clock::QueryGuestTickCount();
    if (SteadyClock::now() - before < std::chrono::microseconds(20)) return {before, ticks};
  }
}

TEST_CASE_METHOD(GuestClockFixture, "the guest's ticks keep pace and never go back") {
  std::atomic<bool> stop = false, went_back = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (u64 last = 0; !stop;) {
        const u64 ticks = Clock::QueryGuestTickCount();
        if (ticks < last) went_back = true;
        last = ticks;
      }
    });
  }
  const auto [start, first_tick] = ReadBothClocks();
  thread::Sleep(std::chrono::milliseconds(100));
  const auto [end, last_tick] = ReadBothClocks();
  const std::chrono::duration<double> time = end - start;
  // 100 ms are about 5,000,000 ticks. The tolerance of 0.1 % is about 100 microseconds, more than
  // the two paired readings can be off together.
  CHECK_THAT(static_cast<double>(last_tick - first_tick),
             Catch::Matchers::WithinRel(50e6 * time.count(), 0.001));

  // The rates lie a hundredfold apart and change while the threads read, which would expose ticks
  // computed from half-changed settings.
  for (int i = 0; i < 1000; ++i) Clock::set_guest_time_scalar(i % 2 == 0 ? 0.1 : 10);
  stop = true;
  // Joins the threads, so that went_back is final. This would wait for ever if stop were not set
  // before.
  threads.clear();
  CHECK_FALSE(went_back);
}

}  // namespace

// Takes the place of the C library's.
extern "C" int clock_gettime(clockid_t clock, timespec* time) {
  // A direct system call, because calling clock_gettime here would come back to this function.
  const long result = syscall(SYS_clock_gettime, clock, time);
  if (clock == CLOCK_BOOTTIME) time->tv_sec += seconds_suspended;
  return static_cast<int>(result);
}

}  // namespace qel::chrono
