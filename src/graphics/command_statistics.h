#pragma once

#include <qel/types.h>

#include <chrono>

namespace qel::graphics {

// What the command thread has done since the last log line.
struct CommandStatistics {
  using Clock = std::chrono::steady_clock;

  // Logs and clears the counters once every `gpu_cp_stats_seconds`.
  void LogStats(Clock::time_point now);

  u64 packets = 0;
  u64 registers = 0;  // written by type-0 packets
  u64 indirect_buffers = 0;
  u64 write_backs = 0;

  // WAIT_REG_MEM
  u64 waits = 0;
  u64 memory_waits = 0;
  u64 skipped_waits = 0;
  u64 polls = 0;
  u64 spins = 0;
  Clock::duration wait_time{};
  Clock::duration memory_wait_time{};
  Clock::duration longest_memory_wait{};

  // An empty ring
  u64 stalls = 0;
  u64 stall_waits = 0;
  Clock::duration stall_time{};

  Clock::time_point since{};
};

}  // namespace qel::graphics
