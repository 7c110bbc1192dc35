#pragma once

#include <expected>
#include <functional>

#include "codegen/error.h"

namespace qelvane::cli {

// The settings that hold for every command. They have their values once the command line is read.
struct CliContext {
  bool verbose = false;
  bool force = false;
  bool codegen_force = false;
};

// The work of the command that the user chose. Parsing the command line stores it; it runs later.
using Action = std::function<std::expected<void, qel::Error>()>;

}  // namespace qelvane::cli
