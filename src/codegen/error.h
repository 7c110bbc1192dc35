#pragma once

#include <fmt/format.h>

#include <expected>
#include <string>
#include <utility>

namespace qel {

// Why a step of the recompiler failed.
struct Error {
  // The kinds of failure.
  enum Code {
    kFailed = 1,      // An operation failed, mostly on a file.
    kBadImage = 3,    // An image cannot be loaded or lacks its table of functions.
    kBadInput = 8,    // The user's input is missing, ambiguous or wrong.
    kBadProject = 9,  // The project's parts contradict each other.
    kNoImage = 10,
    kAborted = 12,  // Ends the program with an exit status of its own.
  };

  int code = 0;  // 0 means success and is never returned.
  std::string message;
  int detail = 0;  // A further number for the user; 0 when there is none.

  std::string ToString() const {
    if (code == 0) return "Success";
    return detail == 0 ? message : message + " (code: " + std::to_string(detail) + ")";
  }
};

// A failure to return, its message formatted: return Fail(Error::kFailed, "{} is missing", name);
template <typename... Args>
std::unexpected<Error> Fail(Error::Code code, fmt::format_string<Args...> format, Args&&... args) {
  return std::unexpected(Error{code, fmt::format(format, std::forward<Args>(args)...)});
}

}  // namespace qel
