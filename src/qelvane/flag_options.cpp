/*
 * Turns the registry of configuration variables into command line options. The options' callbacks
 * run while the program parses its arguments and pass the text on to the registry.
 */
#include "qelvane/flag_options.h"

#include <qel/cvar.h>
#include <qel/types.h>

#include <CLI/CLI.hpp>
#include <string>

namespace qel::cvar {
namespace {

// The exception is one of CLI11's parse errors, so a refused value ends the parse like a misspelt
// option.
void Set(const std::string& name, const std::string& text) {
  if (SetFlagFromCommandLine(name, text)) return;
  throw CLI::ValidationError("--" + name, "invalid value '" + text + "'");
}

}  // namespace

void RegisterCliOptions(CLI::App& app, std::string_view group) {
  for (const FlagEntry& flag : GetRegistry()) {
    if (flag.type == FlagType::Command) continue;
    const std::string option = "--" + flag.name;
    // The callbacks keep a copy of the name because they run after this loop. `--no-` counts as
    // -1, so a positive count means true.
    CLI::Option* added =
        flag.type == FlagType::Bool
            ? app.add_flag_function(
                  option + ",!--no-" + flag.name,
                  [name = flag.name](i64 count) { Set(name, count > 0 ? "true" : "false"); },
                  flag.description)
            : app.add_option_function<std::string>(
                  option, [name = flag.name](const std::string& text) { Set(name, text); },
                  flag.description);
    added->group(std::string(group));
  }
}

}  // namespace qel::cvar
