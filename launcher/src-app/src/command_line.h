#pragma once

#include <optional>
#include <span>
#include <string>

namespace orrun {

// Runs the mode that the arguments select and returns its exit code. Returns nothing if they select
// none, which means window mode.
//
//   --prepare [--dir ROOT] --game IMAGE|FOLDER [--accept-msvc-license]
//   --extract IMAGE FOLDER
//   --check-generated FOLDER
std::optional<int> run_command_line_mode(std::span<const std::string> arguments);

}  // namespace orrun
