/*
 * Prints each listed flag with its value and the source that set it.
 */
#include <fmt/core.h>
#include <qel/cvar.h>

#include "command.h"

namespace qel::probe {

int cvars(const Arguments&) {
  // Indexed by the source's numeric value, so the order must match that enumeration.
  static constexpr const char* kSources[] = {"default", "configuration file", "environment",
                                             "command line", "run time"};
  for (const std::string& name : cvar::ListFlags()) {
    fmt::print("{} = {} ({})\n", name, cvar::GetFlagByName(name),
               kSources[static_cast<int>(cvar::GetFlagSource(name))]);
  }
  return 0;
}

}  // namespace qel::probe
