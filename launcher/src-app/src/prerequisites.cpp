/*
 * Runs each tool with --version and turns the outcome into an entry: the version text if there is
 * one, else advice on what to install.
 */
#include "prerequisites.h"

#include "child_process.h"

namespace orrun {
namespace {

std::optional<std::string> version_of(const char* program) {
  return run_captured({program, {"--version"}});
}

std::optional<std::string> python_version() {
  // Plain "python" may be Python 2, so its text is checked as well. If only that one is installed,
  // the result is nothing.
  for (const char* program : {"python3", "python"}) {
    const auto version = version_of(program);
    if (version && version->starts_with("Python 3")) return version;
  }
  return std::nullopt;
}

std::optional<std::string> clang_version() {
  // Keeps the first line of clang's longer output. Without a newline, find gives npos and substr
  // takes the whole text; a missing tool stays without a value.
  return version_of("clang++-19").transform([](const std::string& text) {
    return text.substr(0, text.find('\n'));
  });
}

Prereq make_prereq(const std::string& name, const std::string& package,
                   const std::optional<std::string>& version) {
  return {name, version.has_value(),
          version.value_or("Not found. Install " + name + " (the package " + package + ").")};
}

}  // namespace

std::vector<Prereq> check_prereqs() {
  return {make_prereq("Python 3", "python3", python_version()),
          make_prereq("Git", "git", version_of("git")),
          make_prereq("Clang 19", "clang-19", clang_version())};
}

}  // namespace orrun
