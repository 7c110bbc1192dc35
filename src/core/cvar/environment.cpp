#include <qel/logging.h>
#include <qel/platform/env.h>
#include <qel/string/utf8.h>

#include "core/cvar/registry.h"

namespace qel::cvar {

std::string EnvironmentName(std::string_view flag) {
  return "QEL_" + string::utf8_upper_ascii(flag);
}

void ApplyEnvironment() {
  int applied = 0;
  for (const std::string& flag : ListFlags()) {
    const std::string variable = EnvironmentName(flag);
    const auto value = platform::env::get(variable);
    if (!value) continue;
    switch (StoreValue(flag, *value, Source::Environment)) {
      case SetResult::Applied:
        QEL_LOG_DEBUG(log::core, "Env: {} = {} (from {})", flag, *value, variable);
        ++applied;
        break;
      case SetResult::Ignored:
        QEL_LOG_DEBUG(log::core, "Env: {} ignored, already set on the command line", flag);
        break;
      case SetResult::Error:
        QEL_LOG_WARN(log::core, "Env: failed to parse {} = {}", variable, *value);
        break;
    }
  }
  if (applied > 0) {
    QEL_LOG_INFO(log::core, "Applied {} environment variable override(s)", applied);
  }
}

}  // namespace qel::cvar
