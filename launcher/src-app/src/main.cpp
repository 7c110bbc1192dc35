// orrun_launcher takes a player from a disc image to the running game: it extracts the disc,
// recompiles and builds the port, and starts it.

#include <cstdlib>
#include <vector>

#include "command_line.h"
#include "text.h"
#include "window/main_window.h"

namespace orrun {
namespace {

int launcher_main(const std::vector<std::string>& arguments) {
  if (const std::optional<int> exit_code = run_command_line_mode(arguments)) return *exit_code;
  try {
    run_window_mode();
  } catch (const std::exception& error) {
    print_line(stderr, std::string("error while running the launcher: ") + error.what());
    return EXIT_FAILURE;
  }
}

}  // namespace
}  // namespace orrun

int main(int argc, char** argv) { return orrun::launcher_main({argv + 1, argv + argc}); }
