/*
 * Shows progress events as plain lines or, on a terminal, as one status line that is redrawn in
 * place. Event handlers record the state under `mutex_` and draw at once, while the spinner thread
 * redraws the same state between events. A finished step replaces the status line with a permanent
 * one and sets the status to kNone, which keeps the spinner quiet until the next step starts.
 */
#include "qelvane/progress_view.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <chrono>
#include <ctime>
#include <iterator>

#include "qelvane/console.h"

namespace qelvane::ui {
namespace {

// With ten frames, the spinner takes about a second for a turn when no events come in.
constexpr std::chrono::milliseconds kFrameTime{100};
constexpr std::string_view kFrames[] = {"⠋", "⠙", "⠹", "⠸", "⠼", "⠴", "⠦", "⠧", "⠇", "⠏"};

std::string Seconds(i64 milliseconds) {
  return fmt::format("({:.1f}s)", static_cast<double>(milliseconds) / 1000.0);
}

// Seconds since 1970: 86400 gives "1970-01-02 00:00:00 UTC", and 0 counts as no date.
std::string Date(u32 seconds) {
  if (seconds == 0) return "(none)";
  return fmt::format("{:%Y-%m-%d %H:%M:%S} UTC", fmt::gmtime(std::time_t{seconds}));
}

}  // namespace

ProgressView::ProgressView(std::string_view title) : tty_(IsTty()) {
  {
    // The block ends the lock before SetStatusLineActive, which locks the same mutex and would
    // otherwise wait for ever.
    ConsoleLock console;
    console.WriteStyled(kBold, title);
    console.WriteLine("");
  }
  if (!tty_) return;
  SetStatusLineActive(true);
  spinner_ = std::jthread([this](const std::stop_token& stop) { Spin(stop); });
}

ProgressView::~ProgressView() {
  if (!tty_) return;
  // The thread must have ended before the line is cleared, or it could draw it again. After the
  // join, `status_` can be read without the mutex.
  spinner_.request_stop();
  spinner_.join();
  SetStatusLineActive(false);
  if (status_ != Status::kNone) ConsoleLock().Write(kClearLine);
}

void ProgressView::Spin(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  while (!stop.stop_requested()) {
    if (status_ != Status::kNone) Redraw();
    // Releases the mutex while waiting, so that events can get in. The condition is never true, so
    // the wait ends when the frame time is over or at once when a stop is requested.
    wake_.wait_for(lock, stop, kFrameTime, [] { return false; });
  }
}

void ProgressView::Show(Status status) {
  status_ = status;
  Redraw();
}

// Also moves the spinner on by one frame. The line has no line end, so it needs the flush to
// appear.
void ProgressView::Redraw() {
  frame_ = (frame_ + 1) % std::size(kFrames);
  ConsoleLock console;
  console.Write(kClearLine);
  console.WriteStyled(kCyan, kFrames[frame_]);
  console.Write(" ");
  if (status_ == Status::kProjectPhase) {
    console.WriteStyled(kBold, "project::" + project_phase_);
  } else {
    console.WriteStyled(kBold, module_);
    console.Write(" [");
    console.WriteStyled(kDim, phase_.empty() ? "start" : phase_);
    console.Write("]");
  }
  console.Flush();
}

// Uses the caller's lock, as taking a second one would deadlock. The caller also holds `mutex_`,
// so the spinner cannot draw before the rest of the line is written.
void ProgressView::WriteCheckMark(ConsoleLock& console) {
  status_ = Status::kNone;
  console.Write(kClearLine);
  console.Write("  ");
  console.WriteStyled(kGreen, "✓");
  console.Write(" ");
}

void ProgressView::OnXexInfo(const qel::codegen::XexInfo& info) {
  const KeyValue rows[] = {
      {"Title ID", fmt::format("{:08X}", info.title_id)},
      {"Media ID", fmt::format("{:08X}", info.media_id)},
      {"Version", fmt::format("{}.{}.{}.{}", info.version_major, info.version_minor,
                              info.version_build, info.version_qfe)},
      {"Filetime", Date(info.pe_timestamp)},
  };
  KeyValues(info.name, rows);
}

void ProgressView::OnModuleStart(std::string_view name, std::size_t, std::size_t) {
  const std::lock_guard lock(mutex_);
  module_ = name;
  // Otherwise the new module would appear with the last phase of the one before; an empty phase is
  // drawn as "start".
  phase_.clear();
  if (tty_) {
    Show(Status::kModule);
  } else {
    ConsoleLock().WriteLine("  start  " + module_);
  }
}

void ProgressView::OnPhase(std::string_view phase) {
  const std::lock_guard lock(mutex_);
  // A phase reported before the first module has nothing to belong to and is dropped.
  if (module_.empty()) return;
  phase_ = phase;
  if (tty_) {
    Show(Status::kModule);
  } else {
    ConsoleLock().WriteLine(fmt::format("  phase  {}: {}", module_, phase_));
  }
}

void ProgressView::OnModuleDone(i64 elapsed_ms) {
  const std::lock_guard lock(mutex_);
  if (module_.empty()) return;
  ConsoleLock console;
  if (tty_) {
    WriteCheckMark(console);
    console.Write(module_ + " ");
    console.WriteStyled(kDim, Seconds(elapsed_ms));
    console.WriteLine("");
  } else {
    console.WriteLine(fmt::format("  done   {} {}", module_, Seconds(elapsed_ms)));
  }
}

void ProgressView::OnProjectPhaseStart(std::string_view name) {
  const std::lock_guard lock(mutex_);
  project_phase_ = name;
  if (tty_) {
    Show(Status::kProjectPhase);
  } else {
    ConsoleLock().WriteLine("  start  project::" + project_phase_);
  }
}

void ProgressView::OnProjectPhaseDone() {
  const std::lock_guard lock(mutex_);
  ConsoleLock console;
  if (tty_) {
    WriteCheckMark(console);
    console.WriteLine("project::" + project_phase_);
  } else {
    console.WriteLine("  done   project phase");
  }
}

}  // namespace qelvane::ui
