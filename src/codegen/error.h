#pragma once

#include <string>

namespace qel {

// Why a step of the recompiler failed.
struct Error {
  int code = 0;  // The kind of failure; 0 stands for none and is never returned.
  std::string message;
  int detail = 0;  // A further number to show to the user; 0 when there is none.

  std::string ToString() const {
    if (code == 0) return "Success";
    return detail == 0 ? message : message + " (code: " + std::to_string(detail) + ")";
  }
};

}  // namespace qel
