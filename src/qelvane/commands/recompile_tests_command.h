#pragma once

#include "qelvane/cli_context.h"

namespace CLI {
class App;
}

namespace qelvane::cli {

// Adds the subcommand "recompile-tests", which turns annotated assembly into the sources of a test
// program. When the user chooses it, parsing stores its work in `action`.
void RegisterRecompileTests(CLI::App& app, const CliContext& context, Action& action);

}  // namespace qelvane::cli
