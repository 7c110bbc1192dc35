#include <CLI/CLI.hpp>
#include <cstdio>
#include <cstdlib>

#include "core/cvar/registry.h"
#include "core/cvar/text_rules.h"

namespace qel::cvar {
namespace {

struct Option {
  std::string flag;
  bool is_switch;
  CLI::Option* given;
};

Option AddOption(CLI::App& app, const FlagEntry& flag) {
  const std::string name = "--" + flag.name;
  if (flag.type == FlagType::Bool) {
    return {flag.name, true, app.add_flag(name + ",!--no-" + flag.name, flag.description)};
  }
  CLI::Option* option = app.add_option(name, CLI::callback_t(), flag.description);
  return {flag.name, false, option->take_last()};
}

// A switch and its opposite given together cancel each other out.
std::string SwitchText(const std::vector<std::string>& given) {
  int count = 0;
  for (const std::string& text : given) {
    bool on = false;
    ParseText(text, on);
    count += on ? 1 : -1;
  }
  return count > 0 ? "true" : "false";
}

// Keeps "name=value", "name" or "no-name" for a flag that registers later.
void DeferArgument(std::string_view argument) {
  const std::size_t equals = argument.find('=');
  std::string_view name = argument.substr(0, equals);
  std::string_view value = "true";
  if (equals != argument.npos) {
    value = argument.substr(equals + 1);
  } else if (name.size() > 3 && name.starts_with("no-")) {
    name.remove_prefix(3);
    value = "false";
  }
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  registry.deferred[std::string(name)].command_line = value;
}

// Logging starts later, configured by the command line.
void ReportError(const std::string& message) {
  std::fprintf(stderr, "cvar: CLI11  parse error: %s\n", message.c_str());
}

}  // namespace

std::vector<std::string> Init(int argc, char** argv) {
  CLI::App app;
  app.allow_extras();
  std::vector<Option> options;
  for (const FlagEntry& flag : GetRegistry()) {
    if (flag.type != FlagType::Command) options.push_back(AddOption(app, flag));
  }
  try {
    app.parse(argc, argv);
  } catch (const CLI::CallForHelp&) {
    std::fputs(app.help().c_str(), stdout);
    std::exit(EXIT_SUCCESS);
  } catch (const CLI::ParseError& error) {
    ReportError(error.what());
  }
  for (const auto& [flag, is_switch, given] : options) {
    if (given->empty()) continue;
    const bool is_repeated_switch = is_switch && given->results().size() > 1;
    const std::string text =
        is_repeated_switch ? SwitchText(given->results()) : given->results().back();
    if (StoreValue(flag, text, Source::CommandLine) == SetResult::Error) {
      ReportError("--" + flag + " cannot be '" + text + "'");
    }
  }
  std::vector<std::string> unused;
  for (const std::string& argument : app.remaining()) {
    if (argument.starts_with("--")) {
      DeferArgument(std::string_view(argument).substr(2));
    } else {
      unused.push_back(argument);
    }
  }
  GetState().initialized = true;
  return unused;
}

}  // namespace qel::cvar
