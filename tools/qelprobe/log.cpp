/*
 * Logs one message at each of six levels, each through a different category, to show which of them
 * the configuration lets through.
 */
#include <qel/logging.h>

#include "command.h"

namespace qel::probe {

int log(const Arguments&) {
  QEL_LOG_TRACE(qel::log::core, "a trace message");
  QEL_LOG_DEBUG(qel::log::cpu, "a debug message");
  QEL_LOG_INFO(qel::log::fs, "an info message");
  QEL_LOG_WARN(qel::log::gpu, "a warning");
  QEL_LOG_ERROR(qel::log::krnl, "an error");
  QEL_LOG_CRITICAL(qel::log::sys, "a critical message");
  return 0;
}

}  // namespace qel::probe
