#pragma once

#include <spdlog/sinks/base_sink.h>

#include <mutex>
#include <ostream>
#include <string>
#include <string_view>

namespace qelvane::ui {

// The only writer to the console: log records are written here in a short form, and everything else
// through a ConsoleLock, which holds this sink's mutex.
class PresentationSink final : public spdlog::sinks::base_sink<std::mutex> {
 public:
  // On a terminal records are marked with their level; `color` allows escape codes for colours.
  PresentationSink(std::ostream* out, bool tty, bool color) : out_(out), tty_(tty), color_(color) {}

  // While the last line of the output is a status line, every record first overwrites it.
  void SetStatusLineActive(bool active);
  bool tty() const { return tty_; }
  bool color() const { return color_; }

 private:
  friend class ConsoleLock;

  void sink_it_(const spdlog::details::log_msg& message) override;
  void flush_() override { out_->flush(); }
  std::string Styled(std::string_view style, std::string_view text) const;

  std::ostream* const out_;
  const bool tty_;
  const bool color_;
  bool status_line_active_ = false;  // Guarded by the base's mutex.
};

}  // namespace qelvane::ui
