#include <qel/log_capture_sink.h>

namespace qel {

void LogCaptureSink::CopyEntries(std::vector<LogEntry>& out) const {
  std::lock_guard lock(entries_mutex_);
  out.clear();
  out.reserve(count_);
  for (u64 i = 0; i < count_; ++i) out.push_back(entries_[(head_ + i) % kCapacity]);
}

u64 LogCaptureSink::generation() const {
  std::lock_guard lock(entries_mutex_);
  return generation_;
}

void LogCaptureSink::sink_it_(const spdlog::details::log_msg& message) {
  std::lock_guard lock(entries_mutex_);
  LogEntry& entry = entries_[(head_ + count_) % kCapacity];
  entry.level = message.level;
  entry.category.assign(message.logger_name.data(), message.logger_name.size());
  entry.message.assign(message.payload.data(), message.payload.size());
  if (count_ < kCapacity) {
    ++count_;
  } else {
    head_ = (head_ + 1) % kCapacity;
  }
  ++generation_;
}

}  // namespace qel
