#pragma once

#include <qel/types.h>
#include <spdlog/sinks/base_sink.h>

#include <cstdio>
#include <filesystem>
#include <memory>
#include <mutex>

namespace qel {

// Appends records to a log file, to which one run adds at most `limit` bytes. Beyond that, lines
// from the middle are removed, and a line in their place says so. The file keeps the beginning,
// which describes the system, and the latest lines, which tell how the run ended.
class LimitedFileSink final : public spdlog::sinks::base_sink<std::mutex> {
 public:
  // Throws spdlog::spdlog_ex when the file cannot be opened.
  LimitedFileSink(const std::filesystem::path& path, u64 limit);

 private:
  using File = std::unique_ptr<std::FILE, decltype([](std::FILE* file) { std::fclose(file); })>;

  void sink_it_(const spdlog::details::log_msg& message) override;
  void flush_() override;
  void RemoveMiddle();

  const File file_;
  const u64 limit_;
  // What the file had before this run.
  const u64 start_;
  // The sizes of what this run has written, and of the part of it that always stays.
  u64 size_ = 0;
  u64 beginning_ = 0;
};

}  // namespace qel
