/*
 * Compares a log call below the level, one that reaches a sink which discards it, and a bare
 * function call.
 */
#include <qel/log_config.h>
#include <spdlog/sinks/null_sink.h>

#include "bench.h"

namespace qel::bench {
namespace {

// The empty asm counts as a side effect, so calls are not optimized away.
[[gnu::noinline]] void EmptyCall() { asm volatile(""); }

}  // namespace

void logging() {
  LogConfig config;
  config.sinks.push_back(std::make_shared<spdlog::sinks::null_sink_mt>());
  InitLogging(config);
  const double call = Measure(EmptyCall);
  const double skipped = Measure([] { QEL_LOG_DEBUG(log::core, "{} of {}", 1, 2); });
  const double written = Measure([] { QEL_LOG_INFO(log::core, "{} of {}", 1, 2); });
  Print("log call below the level", skipped, "an empty function call", call);
  Print("log call that is written nowhere", written, "one below the level", skipped);
}

}  // namespace qel::bench
