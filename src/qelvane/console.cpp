/*
 * Gives the log and the program's own messages one shared way to the console, the sink held in
 * `installed`. Init hands that sink to the log and Shutdown takes it back. Log records arrive in
 * sink_it_, while the other functions write through a ConsoleLock, which looks the sink up and
 * holds its mutex for as long as it lives. That mutex is not recursive, so a thread with a
 * ConsoleLock must not call a function here that takes another, nor SetStatusLineActive.
 */
#include "qelvane/console.h"

#include <fmt/format.h>
#include <qel/log_config.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>

#include "qelvane/presentation_sink.h"

namespace qelvane::ui {
namespace {

// Set and cleared by the main thread alone, while no other one writes.
std::shared_ptr<PresentationSink> installed;

PresentationSink& Installed() {
  if (!installed) throw std::logic_error("qelvane::ui not initialised; call ui::Init first");
  return *installed;
}

struct LevelStyle {
  std::string_view letter;
  std::string_view style;
};

// By spdlog's level numbers.
constexpr LevelStyle kLevels[] = {{"T", kDim},        {"D", kCyan},    {"I", kGreen},
                                  {"W", kBoldYellow}, {"E", kBoldRed}, {"C", kBoldRed}};

// Holds one lock over text, line end and flush, so that no log record can come between them.
void Finish(std::string_view style, std::string_view text) {
  ConsoleLock console;
  console.WriteStyled(style, text);
  console.WriteLine("");
  console.Flush();
}

double Seconds(i64 milliseconds) { return static_cast<double>(milliseconds) / 1000.0; }

}  // namespace

void PresentationSink::SetStatusLineActive(bool active) {
  const std::lock_guard lock(mutex_);
  status_line_active_ = active;
}

// The reset follows directly, so a style never reaches beyond its text. Without colour, or with an
// empty style, the text comes back plain.
std::string PresentationSink::Styled(std::string_view style, std::string_view text) const {
  return color_ && !style.empty() ? fmt::format("{}{}{}", style, text, kReset) : std::string(text);
}

// The base class calls this with its mutex locked, which is why the flag can be read here without
// a lock.
void PresentationSink::sink_it_(const spdlog::details::log_msg& message) {
  std::string line;
  if (tty_) {
    if (status_line_active_) line += kClearLine;
    const std::size_t level = static_cast<std::size_t>(message.level);
    // A level beyond the table, such as spdlog's `off` with number 6, is marked "?" without a
    // style.
    const auto [letter, style] = level < std::size(kLevels) ? kLevels[level] : LevelStyle{"?", ""};
    line += fmt::format("[{}] ", Styled(style, letter));
  }
  // The payload need not end in a null character, so its size goes along.
  line.append(message.payload.data(), message.payload.size());
  line += '\n';
  *out_ << line;
}

void Init(const InitOptions& options) {
  if (installed) return;
  installed = std::make_shared<PresentationSink>(&std::cerr, options.tty, options.color);
  qel::ReplaceConsoleSink(installed);
}

void Shutdown() {
  if (!installed) return;
  qel::ReplaceConsoleSink(nullptr);
  installed = nullptr;
}

// Shutdown comes first, to take an earlier sink out of the log. A null `sink` leaves the console
// uninitialised.
void InitWithSink(std::unique_ptr<PresentationSink> sink) {
  Shutdown();
  installed = std::move(sink);
}

bool IsTty() { return Installed().tty(); }
void SetStatusLineActive(bool active) { Installed().SetStatusLineActive(active); }

// Members are initialised in the order of their declaration: the sink is looked up first, which
// may throw, and then its mutex is locked.
ConsoleLock::ConsoleLock() : sink_(Installed()), lock_(sink_.mutex_) {}
void ConsoleLock::Write(std::string_view text) { *sink_.out_ << text; }
void ConsoleLock::WriteLine(std::string_view text) { *sink_.out_ << text << '\n'; }
void ConsoleLock::WriteStyled(std::string_view style, std::string_view text) {
  *sink_.out_ << sink_.Styled(style, text);
}
void ConsoleLock::Flush() { sink_.out_->flush(); }

void Title(std::string_view text) {
  ConsoleLock console;
  console.WriteStyled(kBold, text);
  console.Write("\n\n");
}

void KeyValues(std::string_view title, std::span<const KeyValue> rows) {
  ConsoleLock console;
  if (!title.empty()) {
    console.WriteStyled(kBold, title);
    console.WriteLine("");
  }
  std::size_t width = 0;
  for (const KeyValue& row : rows) width = std::max(width, row.key.size());
  for (const auto& [key, value] : rows) {
    console.Write("  ");
    console.WriteStyled(kCyan, key);
    // Pads after the colon, outside the styled key, so that escape codes do not count. With keys
    // of 8 and 7 bytes the width is 8; the first gets one space and the second two, and the values
    // line up.
    console.WriteLine(fmt::format(":{:{}}{}", "", width - key.size() + 1, value));
  }
  console.WriteLine("");
}

void Warnings(std::string_view title, std::span<const Warning> items) {
  ConsoleLock console;
  if (!title.empty()) {
    console.WriteStyled(kBoldYellow, title);
    console.WriteLine("");
  }
  for (const Warning& item : items) {
    console.Write("  ");
    console.WriteStyled(kCyan, item.location);
    console.WriteLine("  " + item.message);
    if (item.hint.empty()) continue;
    console.Write("    ");
    console.WriteStyled(kDim, item.hint);
    console.WriteLine("");
  }
  console.WriteLine("");
}

void Done(i64 elapsed_ms) {
  Finish(kBoldGreen, fmt::format("Done in {:.1f}s.", Seconds(elapsed_ms)));
}

void Failed(std::string_view message, i64 elapsed_ms) {
  Finish(kBoldRed, fmt::format("Failed: {} (after {:.1f}s)", message, Seconds(elapsed_ms)));
}

}  // namespace qelvane::ui
