#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "codegen/progress_reporter.h"

namespace qelvane::ui {

class ConsoleLock;

// Shows the progress of a run. On a terminal the last line is a status line with a spinner,
// animated by a thread; elsewhere every event is a line.
class ProgressView final : public qel::codegen::ProgressReporter {
 public:
  explicit ProgressView(std::string_view title);
  ~ProgressView() override;
  ProgressView(const ProgressView&) = delete;
  ProgressView& operator=(const ProgressView&) = delete;

  void OnXexInfo(const qel::codegen::XexInfo& info) override;
  void OnModuleStart(std::string_view name, std::size_t index, std::size_t count) override;
  void OnPhase(std::string_view phase) override;
  void OnModuleDone(i64 elapsed_ms) override;
  void OnProjectPhaseStart(std::string_view name) override;
  void OnProjectPhaseDone() override;

 private:
  enum class Status { kNone, kModule, kProjectPhase };

  void Spin(const std::stop_token& stop);
  // These need the mutex.
  void Show(Status status);
  void Redraw();
  // Puts a check mark in place of the status line, for what has been done to follow.
  void WriteCheckMark(ConsoleLock& console);

  const bool tty_;

  // Guards what follows. Taken before the console, never after it.
  std::mutex mutex_;
  Status status_ = Status::kNone;
  std::string module_;  // Empty before the first one starts.
  std::string phase_;
  std::string project_phase_;
  std::size_t frame_ = 0;

  std::condition_variable_any wake_;
  std::jthread spinner_;
};

}  // namespace qelvane::ui
