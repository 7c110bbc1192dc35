#include <fmt/format.h>

#include <cstdlib>

#include "codegen/config/config.h"
#include "qelvane/commands/recompile_tests_command.h"
#include "qelvane/console.h"

// recompile_with_locals FLAGS --bin-dir A --asm-dir B --output C
//
// "qelvane recompile-tests" with settings that keep guest registers in local variables: one bit of
// FLAGS for each, in the order below.
int main(int argc, char** argv) {
  if (argc != 8) return EXIT_FAILURE;
  const unsigned long flags = std::strtoul(argv[1], nullptr, 0);
  qel::codegen::RecompilerConfig config;
  bool* const settings[] = {
      &config.skip_lr,
      &config.ctr_as_local,
      &config.xer_as_local,
      &config.reserved_as_local,
      &config.skip_msr,
      &config.cr_as_local,
      &config.non_argument_as_local,
      &config.non_volatile_as_local,
  };
  for (int i = 0; i < 8; ++i) *settings[i] = flags >> i & 1;

  qelvane::ui::Init({});
  const auto result = qelvane::cli::RecompileTests({argv[3], argv[5], argv[7]}, config);
  if (!result) fmt::print(stderr, "{}\n", result.error().ToString());
  return result ? EXIT_SUCCESS : EXIT_FAILURE;
}
