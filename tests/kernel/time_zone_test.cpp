/*
 * Compares two clocks for every hour of 2026 in four host time zones: the text that
 * XamFormatTimeString shows, and a model of a title's C library working from the console's bias
 * and change-date settings. TZ is set before the thread starts, and the settings are read once in
 * January and once in July, as they must describe the whole year whenever a title asks.
 */
#include <qel/chrono/clock.h>

#include <array>
#include <chrono>
#include <cstdlib>
#include <ctime>

#include "kernel/export_fixture.h"

namespace {

using namespace qel;
using namespace std::chrono;

using Time = sys_time<minutes>;
using Date = std::array<u8, 4>;  // month, week (5: the last), weekday, hour

u64 ToFileTime(Time time) {
  return static_cast<u64>((time - sys_days(year(1601) / 1 / 1)) /
                          qel::chrono::HundredNanoseconds(1));
}

// The console's settings, and what a title's C library makes of them.
struct TitleClock {
  static Time Find(Date date, year in) {
    const auto [month, week, day, hour] = date;
    const weekday weekday(day);
    // Week 5 has a form of its own because some months have no fifth such weekday. {10, 5, 0, 3}
    // in 2026 gives Sunday 25 October, 03:00.
    const sys_days found =
        week == 5 ? sys_days(in / month / weekday[last]) : sys_days(in / month / weekday[week]);
    return found + hours(hour);
  }
  Time ToLocal(Time time) const {
    const Time local = time - bias - standard_bias;
    if (standard[0] == 0) return local;
    const year in = year_month_day(floor<days>(local)).year();
    const minutes change = other_bias - standard_bias;
    // The end is written in summer time but compared with standard time: 03:00 with a change of
    // -60 becomes 02:00.
    const Time begin = Find(other, in), end = Find(standard, in) + change;
    // South of the equator the period runs over New Year, so begin is after end and either
    // condition is enough.
    const bool is_other =
        begin < end ? begin <= local && local < end : begin <= local || local < end;
    return is_other ? local - change : local;
  }

  minutes bias, standard_bias, other_bias;
  Date standard, other;
};

TEST_CASE_METHOD(test::ExportFixture, "a title's own clock agrees with the system's all year") {
  for (const char* const zone : {"CET-1CEST,M3.5.0,M10.5.0/3", "EST5EDT,M3.2.0,M11.1.0",
                                 "ACST-9:30ACDT,M10.1.0,M4.1.0/3", "IST-5:30"}) {
    CAPTURE(zone);
    setenv("TZ", zone, 1);
    tzset();
    OnThread([&] {
      const auto read = [&]<typename T>(u32 id, T) {
        const auto value = New<T>();
        CHECK(Call("ExGetXConfigSetting", 3, id, value, 4, 0) == 0);
        return *value;
      };
      const auto read_bias = [&](u32 id) { return minutes(i32(u32(read(id, be_u32())))); };
      const auto text = NewArray<be_u16>(6);
      for (const month now : {January, July}) {
        qel::chrono::Clock::SetGuestSystemTime(ToFileTime(sys_days(2026y / now / 15)));
        const TitleClock clock = {read_bias(1), read_bias(6), read_bias(7), read(4, Date()),
                                  read(5, Date())};
        int differences = 0;
        for (Time time = sys_days(2026y / 1 / 1); time < sys_days(2027y / 1 / 1); time += 1h) {
          Call("XamFormatTimeString", 0, ToFileTime(time), text, 6);
          const auto digit = [&](int i) { return text.host_address()[i] - u'0'; };
          const minutes shown = hours(digit(0) * 10 + digit(1)) + minutes(digit(3) * 10 + digit(4));
          const Time local = clock.ToLocal(time);
          // Only the time of day is compared, since the text has no date.
          differences += local - floor<days>(local) != shown;
        }
        CHECK(differences == 0);
      }
    });
  }
  unsetenv("TZ");
  tzset();
}

}  // namespace
