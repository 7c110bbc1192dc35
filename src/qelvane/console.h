#pragma once

#include <qel/types.h>

#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

// What the program shows its user, all of it on standard error. Any thread may write; no two pieces
// mix. Between Init and Shutdown only: elsewhere these functions throw std::logic_error.
namespace qelvane::ui {

class PresentationSink;

inline constexpr std::string_view kReset = "\x1b[0m";
inline constexpr std::string_view kBold = "\x1b[1m";
inline constexpr std::string_view kDim = "\x1b[2m";
inline constexpr std::string_view kCyan = "\x1b[36m";
inline constexpr std::string_view kGreen = "\x1b[32m";
inline constexpr std::string_view kBoldGreen = "\x1b[1;32m";
inline constexpr std::string_view kBoldYellow = "\x1b[1;33m";
inline constexpr std::string_view kBoldRed = "\x1b[1;31m";
inline constexpr std::string_view kClearLine = "\r\x1b[K";

struct InitOptions {
  bool tty = false;
  bool color = false;
};

// Takes the console over from the log's own sink. A second call changes nothing.
void Init(const InitOptions& options);
// Leaves the console silent.
void Shutdown();
// Writes to a sink of the caller's, which the log does not know.
void InitWithSink(std::unique_ptr<PresentationSink> sink);

bool IsTty();
void SetStatusLineActive(bool active);

void Title(std::string_view text);

struct KeyValue {
  std::string_view key;
  std::string value;
};
void KeyValues(std::string_view title, std::span<const KeyValue> rows);

struct Warning {
  std::string location;
  std::string message;
  std::string hint;  // May be empty.
};
void Warnings(std::string_view title, std::span<const Warning> items);

// The last line of a run.
void Done(i64 elapsed_ms);
void Failed(std::string_view message, i64 elapsed_ms);

// Has the console to itself while it exists, for output in several pieces. Nothing may be logged
// meanwhile.
class ConsoleLock {
 public:
  ConsoleLock();
  ConsoleLock(const ConsoleLock&) = delete;
  ConsoleLock& operator=(const ConsoleLock&) = delete;

  void Write(std::string_view text);
  void WriteLine(std::string_view text);
  void WriteStyled(std::string_view style, std::string_view text);
  void Flush();

 private:
  PresentationSink& sink_;
  const std::lock_guard<std::mutex> lock_;
};

}  // namespace qelvane::ui
