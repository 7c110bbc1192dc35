#include <qel/chrono/clock.h>
#include <qel/cvar.h>

#include <atomic>
#include <cmath>
#include <limits>
#include <mutex>
#include <numeric>

QEL_DEFINE_FLAG(bool, clock_no_scaling, false, "Clock",
                "Disable clock scaling (inverted: false = scaling enabled)");
QEL_DEFINE_FLAG(bool, clock_source_raw, false, "Clock", "Use raw clock source without scaling");

namespace qel::chrono {
namespace {

constexpr u64 kFileTimeFrequency = 10'000'000;
constexpr u64 kFileTimePerMillisecond = 10'000;

bool IsScaled() { return !FLAGS_clock_no_scaling_storage_(); }

// value * numerator / denominator, exact for as long as the result fits.
u64 Multiply(u64 value, u64 numerator, u64 denominator) {
  const auto product = static_cast<unsigned __int128>(value) * numerator;
  if (product > std::numeric_limits<u64>::max()) return static_cast<u64>(product / denominator);
  return static_cast<u64>(product) / denominator;
}

template <typename T>
T Saturate(double value) {
  constexpr T kLowest = std::numeric_limits<T>::lowest(), kHighest = std::numeric_limits<T>::max();
  if (value <= static_cast<double>(kLowest)) return kLowest;
  if (value >= static_cast<double>(kHighest)) return kHighest;
  return static_cast<T>(value);
}

// Guest ticks as a linear function of host ticks. The speed hardly ever changes while a game runs;
// a change starts a new segment at the end of the old one. A reading depends only on the host's
// counter, so it accumulates no rounding error, however often games poll it, and needs no lock.
class TickLine {
 public:
  u64 At(u64 host_ticks) const {
    const u64 begin = host_begin_.load(std::memory_order_relaxed);
    const u64 elapsed = host_ticks > begin ? host_ticks - begin : 0;
    return guest_begin_.load(std::memory_order_relaxed) + Scale(elapsed);
  }
  u64 Scale(u64 host_ticks) const {
    return Multiply(host_ticks, numerator_.load(std::memory_order_relaxed),
                    denominator_.load(std::memory_order_relaxed));
  }
  std::pair<u64, u64> ratio() const { return {numerator_, denominator_}; }

  void Begin(u64 host_ticks, u64 guest_ticks) {
    host_begin_ = host_ticks;
    guest_begin_ = guest_ticks;
  }
  void SetRatio(u64 numerator, u64 denominator) {
    const u64 divisor = std::gcd(numerator, denominator);
    numerator_ = numerator / divisor;
    denominator_ = denominator / divisor;
  }

 private:
  std::atomic<u64> host_begin_{0};
  std::atomic<u64> guest_begin_{0};
  std::atomic<u64> numerator_{1};
  std::atomic<u64> denominator_{1};
};

// Writers hold the mutex and keep `line_version` odd meanwhile; readers try again when it moved.
constinit std::mutex line_mutex;
constinit std::atomic<u32> line_version{0};
constinit TickLine line;

template <typename Change>
void ChangeLine(Change change) {
  std::lock_guard lock(line_mutex);
  ++line_version;
  std::atomic_thread_fence(std::memory_order_seq_cst);
  change();
  ++line_version;
}

template <typename Read>
auto ReadLine(Read read) {
  while (true) {
    const u32 version = line_version.load(std::memory_order_acquire);
    const auto result = read();
    std::atomic_thread_fence(std::memory_order_acquire);
    if (version % 2 == 0 && version == line_version.load(std::memory_order_relaxed)) return result;
    __builtin_ia32_pause();
  }
}

constinit std::atomic<u64> tick_frequency{0};
constinit std::atomic<double> time_scalar{1.0};
constinit std::atomic<u64> system_time_base{0};
constinit std::atomic<u64> ticks_before_start{0};
constinit std::atomic<i64> suspended_before_start{0};

// Until the runtime sets the console's frequency, the guest's clock runs like the host's.
[[maybe_unused]] const bool started = [] {
  tick_frequency = Clock::QueryHostTickFrequency();
  line.Begin(Clock::QueryHostTickCount(), 0);
  Clock::set_guest_system_time_base(Clock::QueryHostSystemTime());
  return true;
}();

void UpdateRatio() {
  ChangeLine([] {
    const double scalar = time_scalar;
    const u64 guest = tick_frequency, host = Clock::QueryHostTickFrequency();
    const u64 now = Clock::QueryHostTickCount();
    // Without scaling, the guest's ticks are the host's.
    IsScaled() ? line.Begin(now, line.At(now)) : line.Begin(0, 0);
    if (scalar > 1) {
      line.SetRatio(guest * static_cast<u64>(scalar * 10), host * 10);
    } else {
      line.SetRatio(guest * 10, host * static_cast<u64>(10 / scalar));
    }
  });
}

// The guest's uptime in FILETIME units.
u64 GuestUptime() {
  const u64 frequency = tick_frequency;
  const u64 divisor = std::gcd(kFileTimeFrequency, frequency);
  return Multiply(Clock::QueryGuestTickCount() - ticks_before_start, kFileTimeFrequency / divisor,
                  frequency / divisor);
}

// How much the guest's system time has gained on its uptime, because the host was suspended.
u64 SuspendedTime() {
  // A thread that is interrupted while it reads the host's clocks gets a lower value. The time must
  // not go back for that.
  static constinit std::atomic<i64> highest{std::numeric_limits<i64>::min()};
  const i64 current = Clock::QueryHostSuspendedTime();
  i64 known = highest;
  while (known < current && !highest.compare_exchange_weak(known, current)) {
  }
  return static_cast<u64>(std::max(known, current) - suspended_before_start);
}

// Since the system time's base.
u64 ElapsedSystemTime() {
  // Read first: the host may be suspended in between.
  const u64 uptime = GuestUptime();
  return uptime + SuspendedTime();
}

}  // namespace

u64 Clock::QueryHostUptimeMillis() {
  return Multiply(QueryHostTickCount(), 1000, QueryHostTickFrequency());
}

u64 Clock::guest_tick_frequency() { return tick_frequency; }

void Clock::set_guest_tick_frequency(u64 frequency) {
  tick_frequency = frequency;
  UpdateRatio();
}

double Clock::guest_time_scalar() { return time_scalar; }

void Clock::set_guest_time_scalar(double scalar) {
  // Beyond these the ratio leaves its 64 bits, or is 0.
  constexpr double kSlowest = 0.001, kFastest = 1000;
  if (!IsScaled() || !(scalar >= kSlowest && scalar <= kFastest)) return;
  time_scalar = scalar;
  UpdateRatio();
}

std::pair<u64, u64> Clock::guest_tick_ratio() {
  return ReadLine([] { return line.ratio(); });
}

u64 Clock::guest_system_time_base() { return system_time_base; }
void Clock::set_guest_system_time_base(u64 time_base) {
  system_time_base = time_base;
  ticks_before_start = QueryGuestTickCount();
  suspended_before_start = QueryHostSuspendedTime();
}

// Independent of `clock_no_scaling`, which the user may change during play: a game whose clock
// jumps by the host's uptime waits for days, or calculates days of its world at once.
u64 Clock::QueryGuestTickCount() {
  return ReadLine([] { return line.At(QueryHostTickCount()); });
}

u64 Clock::QueryGuestSystemTime() {
  return IsScaled() ? system_time_base + ElapsedSystemTime() : QueryHostSystemTime();
}

u32 Clock::QueryGuestUptimeMillis() {
  const u64 uptime = IsScaled() ? GuestUptime() : QueryHostSystemTime() - system_time_base;
  return static_cast<u32>(std::min<u64>(uptime / kFileTimePerMillisecond, 0xFFFFFFFF));
}

void Clock::SetGuestSystemTime(u64 system_time) {
  if (IsScaled()) system_time_base = system_time - ElapsedSystemTime();
}

u32 Clock::ScaleGuestDurationMillis(u32 guest_ms) {
  constexpr u32 kEndless = 0xFFFFFFFF;
  if (!IsScaled() || guest_ms == kEndless) return guest_ms;
  return Saturate<u32>(guest_ms * guest_time_scalar());
}

i64 Clock::ScaleGuestDurationFileTime(i64 guest_file_time) {
  if (!IsScaled()) return guest_file_time;
  const double scalar = guest_time_scalar();
  if (guest_file_time <= 0) return Saturate<i64>(static_cast<double>(guest_file_time) * scalar);
  const i64 now = static_cast<i64>(QueryGuestSystemTime());
  return now + Saturate<i64>(static_cast<double>(guest_file_time - now) * scalar);
}

void Clock::ScaleGuestDurationTimeval(i32* seconds, i32* microseconds) {
  if (!IsScaled()) return;
  const double scalar = guest_time_scalar();
  u64 whole = Saturate<u64>(static_cast<u32>(*seconds) * scalar);
  u64 fraction = Saturate<u64>(static_cast<u32>(*microseconds) * scalar);
  if (fraction > 0xFFFFFFFF) {
    whole += fraction / 1'000'000;
    fraction %= 1'000'000;
  }
  *seconds = static_cast<i32>(whole);
  *microseconds = static_cast<i32>(fraction);
}

HostNtClock::time_point to_host(GuestNtClock::time_point point) {
  const HundredNanoseconds ahead = point - GuestNtClock::now();
  const double scalar = IsScaled() ? Clock::guest_time_scalar() : 1;
  return HostNtClock::now() +
         HundredNanoseconds(Saturate<i64>(std::floor(static_cast<double>(ahead.count()) * scalar)));
}

}  // namespace qel::chrono
