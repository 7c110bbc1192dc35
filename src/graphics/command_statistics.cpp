/*
 * Writes the command thread's counters to the log as one line and starts over, whenever a call
 * finds that the set interval has passed.
 */
#include "graphics/command_statistics.h"

#include <qel/logging.h>

#include "graphics/flags.h"

namespace qel::graphics {

void CommandStatistics::LogStats(Clock::time_point now) {
  const i32 interval = FLAGS_gpu_cp_stats_seconds_storage_();
  if (interval < 1) return;
  // The first call only starts the period: it has run for 0 seconds, which is below any interval
  // that gets this far.
  if (since == Clock::time_point{}) since = now;
  const double seconds = std::chrono::duration<double>(now - since).count();
  if (seconds < interval) return;

  const auto ms = [](std::chrono::duration<double, std::milli> time) { return time.count(); };
  QEL_LOG_INFO(log::gpu,
               "CP {:.1f}s: packets {} regs {} ibs {} | waits {} {:.1f} ms, memory {} (skipped {}) "
               "{:.1f} ms max {:.2f} ms, polls {} spins {} | stalls {} waits {} {:.1f} ms | "
               "write-backs {}",
               seconds, packets, registers, indirect_buffers, waits, ms(wait_time), memory_waits,
               skipped_waits, ms(memory_wait_time), ms(longest_memory_wait), polls, spins, stalls,
               stall_waits, ms(stall_time), write_backs);
  *this = {.since = now};
}

}  // namespace qel::graphics
