#pragma once

#include "qelvane/cli_context.h"

namespace CLI {
class App;
}

namespace qelvane::cli {

// Adds the subcommand "codegen", which recompiles a project. When the user chooses it, parsing
// stores its work in `action`.
void RegisterCodegen(CLI::App& app, const CliContext& context, Action& action);

}  // namespace qelvane::cli
