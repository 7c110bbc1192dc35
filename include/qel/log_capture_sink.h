#pragma once

#include <qel/types.h>
#include <spdlog/sinks/base_sink.h>

#include <array>
#include <mutex>
#include <string>
#include <vector>

namespace qel {

struct LogEntry {
  spdlog::level::level_enum level = spdlog::level::off;
  std::string category;
  std::string message;
};

// Keeps the latest records in memory for a console inside the program's window. Any thread may
// read.
class LogCaptureSink final : public spdlog::sinks::base_sink<std::mutex> {
 public:
  static constexpr std::size_t kCapacity = 2048;

  // Replaces the content of `out`, oldest record first.
  void CopyEntries(std::vector<LogEntry>& out) const;

  // The number of records written so far: a reader copies them only when it has changed.
  u64 generation() const;

 private:
  void sink_it_(const spdlog::details::log_msg& message) override;
  void flush_() override {}

  // Guards everything below. The base class's mutex is held by writers only.
  mutable std::mutex entries_mutex_;
  std::array<LogEntry, kCapacity> entries_;
  // The oldest record once the ring is full.
  u64 head_ = 0;
  u64 count_ = 0;
  u64 generation_ = 0;
};

}  // namespace qel
