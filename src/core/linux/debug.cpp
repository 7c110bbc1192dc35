/*
 * Ends the program with a message, detects a debugger and breaks into it.
 */
#include <qel/platform/debug.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

namespace qel {

void FatalError(const char* message) {
  std::fprintf(stderr, "FATAL ERROR: %s\n", message);
  std::fflush(stderr);
  std::abort();
}

namespace debug {

bool IsDebuggerAttached() {
  std::ifstream status("/proc/self/status");
  for (std::string field; status >> field;) {
    // The kernel gives the tracing process's id after this field, and 0 if there is none.
    if (field == "TracerPid:") {
      int tracer = 0;
      status >> tracer;
      return tracer != 0;
    }
  }
  return false;
}

void Break() { __builtin_debugtrap(); }

}  // namespace debug
}  // namespace qel
