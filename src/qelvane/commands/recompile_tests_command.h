#pragma once

#include <expected>
#include <string>

#include "codegen/error.h"
#include "qelvane/cli_context.h"

namespace CLI {
class App;
}

namespace qel::codegen {
struct RecompilerConfig;
}

namespace qelvane::cli {

struct RecompileTestsArgs {
  std::string bin_dir;
  std::string asm_dir;
  std::string output_dir;
};

// Recompiles every binary of a folder, and generates test cases from the annotations in the
// assembly files.
std::expected<void, qel::Error> RecompileTests(const RecompileTestsArgs& args,
                                               const qel::codegen::RecompilerConfig& config);

// Adds the subcommand "recompile-tests", which turns annotated assembly into the sources of a test
// program. When the user chooses it, parsing stores its work in `action`.
void RegisterRecompileTests(CLI::App& app, const CliContext& context, Action& action);

}  // namespace qelvane::cli
