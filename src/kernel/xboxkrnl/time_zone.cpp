#include "kernel/xboxkrnl/time_zone.h"

#include <qel/chrono/clock.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace qel::kernel::xboxkrnl {
namespace {

constexpr u64 kTicksPerSecond = 10'000'000;
constexpr std::time_t kWeek = 7 * 24 * 60 * 60;

std::tm ToLocalTime(std::time_t time) {
  std::tm local = {};
  localtime_r(&time, &local);
  return local;
}

long Difference(std::time_t time) { return ToLocalTime(time).tm_gmtoff; }

std::time_t NewYear(int year) {
  std::tm date = {.tm_mday = 1, .tm_year = year, .tm_isdst = -1};
  return std::mktime(&date);
}

// A change of the difference to UTC.
struct Change {
  std::time_t local_time;  // by the clock as it was before
  std::tm after;
};

std::vector<Change> FindChanges(int year) {
  const std::time_t begin = NewYear(year), end = NewYear(year + 1);
  std::vector<Change> changes;
  for (std::time_t week = begin; week < end; week += kWeek) {
    std::time_t before = week, after = std::min(week + kWeek, end - 1);
    const long difference = Difference(before);
    if (Difference(after) == difference) continue;
    while (after - before > 1) {
      const std::time_t middle = before + (after - before) / 2;
      (Difference(middle) == difference ? before : after) = middle;
    }
    changes.push_back({after + difference, ToLocalTime(after)});
  }
  // After a change for good, the year began with one back.
  if (Difference(end - 1) != Difference(begin)) {
    changes.push_back({begin + Difference(begin), ToLocalTime(begin)});
  }
  return changes;
}

TimeZone::Date ToDate(std::time_t local_time) {
  std::tm date, week_later;
  gmtime_r(&local_time, &date);
  gmtime_r(&(local_time += kWeek), &week_later);
  const bool is_last = week_later.tm_mon != date.tm_mon;
  return {.month = static_cast<u8>(date.tm_mon + 1),
          .week = static_cast<u8>(is_last ? 5 : (date.tm_mday + 6) / 7),
          .weekday = static_cast<u8>(date.tm_wday),
          .hour = static_cast<u8>(date.tm_hour)};
}

TimeZone Describe(const std::tm& now) {
  TimeZone zone = {.bias = static_cast<i32>(-now.tm_gmtoff / 60)};
  std::strncpy(zone.standard.name, now.tm_zone, sizeof(zone.standard.name));
  const std::vector<Change> changes = FindChanges(now.tm_year);
  // The settings cannot describe more. Then the present time holds for the whole year.
  if (changes.size() != 2) return zone;
  for (const Change& change : changes) {
    const bool is_present = change.after.tm_gmtoff == now.tm_gmtoff;
    TimeZone::Season& season = is_present ? zone.standard : zone.other;
    season.begin = ToDate(change.local_time);
    std::strncpy(season.name, change.after.tm_zone, sizeof(season.name));
    if (!is_present) zone.other_bias = static_cast<i32>(-change.after.tm_gmtoff / 60) - zone.bias;
  }
  return zone;
}

}  // namespace

std::tm ToLocalTime(u64 file_time) {
  constexpr std::time_t kSecondsFrom1601To1970 = 11'644'473'600;
  return ToLocalTime(static_cast<std::time_t>(file_time / kTicksPerSecond) -
                     kSecondsFrom1601To1970);
}

TimeZone QueryTimeZone() {
  // Titles ask for one setting after another, some for every time that they show. Clocks change
  // only on a quarter of an hour.
  thread_local u64 known_quarter = 0;
  thread_local TimeZone zone;
  const u64 time = chrono::Clock::QueryGuestSystemTime();
  const u64 quarter = time / (15 * 60 * kTicksPerSecond);
  if (std::exchange(known_quarter, quarter) != quarter) zone = Describe(ToLocalTime(time));
  return zone;
}

}  // namespace qel::kernel::xboxkrnl
