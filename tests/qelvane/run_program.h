#pragma once

#include <sys/wait.h>

#include <cstdio>
#include <string>

namespace qel::test {

struct ProgramResult {
  int status;
  std::string output;  // Of both streams.
};

// Runs a command of the shell, in which $QELVANE is the program.
inline ProgramResult RunShell(const std::string& command) {
  FILE* pipe = ::popen(("exec 2>&1; QELVANE=" QELVANE "; " + command).c_str(), "r");
  ProgramResult result;
  char block[4096];
  while (const std::size_t count = std::fread(block, 1, sizeof block, pipe)) {
    result.output.append(block, count);
  }
  result.status = WEXITSTATUS(::pclose(pipe));
  return result;
}

}  // namespace qel::test
