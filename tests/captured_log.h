/*
 * Adds a sink to the log for an object's lifetime and gives back the messages captured so far, as
 * a copy that later logging does not change.
 */
#pragma once

#include <qel/log_capture_sink.h>
#include <qel/log_config.h>

#include <memory>
#include <string>
#include <vector>

namespace qel::test {

// Collects what is logged while it exists.
class CapturedLog {
 public:
  CapturedLog() { AddSink(sink_); }
  ~CapturedLog() { RemoveSink(sink_); }
  // A copy would remove the same sink a second time.
  CapturedLog(const CapturedLog&) = delete;
  CapturedLog& operator=(const CapturedLog&) = delete;

  std::vector<std::string> Messages() const {
    std::vector<LogEntry> entries;
    sink_->CopyEntries(entries);
    std::vector<std::string> messages;
    for (LogEntry& entry : entries) messages.push_back(std::move(entry.message));
    return messages;
  }

 private:
  const std::shared_ptr<LogCaptureSink> sink_ = std::make_shared<LogCaptureSink>();
};

}  // namespace qel::test
