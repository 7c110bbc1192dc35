#pragma once

#include <qel/types.h>

#include <ctime>

// The host's time zone, which is also the console's.
namespace qel::kernel::xboxkrnl {

// The time counts 100 ns since 1601.
std::tm ToLocalTime(u64 file_time);

// Biases count minutes from local time to UTC: -60 in Berlin in winter. Where the clock changes
// with the seasons, the standard one is the present season, be it summer or winter: many titles add
// only the zone's bias.
struct TimeZone {
  // The moment at which a season begins every year, by the clock as it was before.
  struct Date {
    u8 month;  // 0: there are no seasons
    u8 week;   // 1 to 4, or 5 for the last
    u8 weekday;
    u8 hour;
  };
  struct Season {
    char name[4];  // filled up with zeros
    Date begin;
  };

  i32 bias;
  i32 other_bias;  // to be added in the other season
  Season standard, other;
};

// As it is in the present year of the guest's clock.
TimeZone QueryTimeZone();

}  // namespace qel::kernel::xboxkrnl
