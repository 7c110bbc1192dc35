#pragma once

#include <qel/types.h>

#include <algorithm>

namespace qel::graphics {

// When the next vblank is due, in guest ticks.
class VblankSchedule {
 public:
  VblankSchedule(u64 ticks_per_second, double rate_hz)
      : ticks_per_second_(ticks_per_second), rate_hz_(rate_hz) {}

  u64 deadline() const { return deadline_; }
  double rate_hz() const { return rate_hz_; }
  void set_rate_hz(double rate_hz) { rate_hz_ = rate_hz; }

  // Without vsync a vblank comes every millisecond. Deadlines advance by whole steps so that they
  // do not drift, except after falling a step behind: missed vblanks are not made up for. Nor does
  // a deadline stay that a lower rate has put more than a step ahead.
  void Advance(u64 now, bool vsync) {
    constexpr double kLongestStep = 1e18;
    const double ticks = static_cast<double>(ticks_per_second_) / (vsync ? rate_hz_ : 1000);
    const auto step = static_cast<u64>(std::clamp(ticks, 1.0, kLongestStep));
    const bool is_close = now < deadline_ + step && deadline_ <= now + step;
    deadline_ = (deadline_ != 0 && is_close ? deadline_ : now) + step;
  }

 private:
  const u64 ticks_per_second_;
  double rate_hz_;
  u64 deadline_ = 0;
};

}  // namespace qel::graphics
