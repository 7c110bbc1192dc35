#pragma once

namespace qel {

// Writes "FATAL ERROR: <message>" to standard error and ends the process.
[[noreturn]] void FatalError(const char* message);

namespace debug {

bool IsDebuggerAttached();

// Stops in the debugger; without one the process ends.
void Break();

}  // namespace debug
}  // namespace qel
