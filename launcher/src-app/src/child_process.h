#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform.h"
#include "reporter.h"

namespace orrun {

struct Command {
  std::string program;  // looked up in the launcher's PATH unless it has a slash
  std::vector<std::string> arguments;
  fs::path working_folder;
  // Changes to the launcher's environment. An empty value removes the variable.
  std::vector<std::pair<std::string, std::string>> environment = {};
  int inherited_descriptor = -1;  // the program gets a copy; -1 for none
};

// Runs a tool to its end with its output going to the reporter, and returns whether it exited
// with 0. Throws Error if it cannot be started or waited for.
bool run_child(Reporter& reporter, const Command& command);
// The same, but any other exit code is an Error too.
void run_tool(Reporter& reporter, const Command& command);

// The trimmed standard output of a program that exits with 0 and prints something.
std::optional<std::string> run_captured(const Command& command);

enum class ChildOutput { kDiscard, kInherit };

// Starts a program that may outlive the launcher. Throws Error.
void start_detached(const Command& command, ChildOutput output);

// From now on run_child gives each tool a process group of its own, so that end_running_tools
// reaches the tool's children too. Ctrl+C then no longer does.
void isolate_tools();
// Terminates the tools that run_child is waiting for, and lets it start no more.
void end_running_tools();

}  // namespace orrun
