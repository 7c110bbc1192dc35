#pragma once

#include <signal.h>
#include <stdio.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

namespace qel::test {

struct Death {
  // 0 when the code came to an end.
  int signal = 0;
  int exit_status = 0;
  std::string errors;
};

// Runs code that should end the program in a child process, and returns the signal that ended it
// and its standard error.
template <typename Code>
Death RunToDeath(Code code) {
  int pipe[2];
  if (::pipe(pipe) != 0) return {};
  const pid_t child = ::fork();
  if (child == 0) {
    ::dup2(pipe[1], STDERR_FILENO);
    // The death is expected: no core file, and no report of the test program.
    const rlimit no_core = {0, 0};
    ::setrlimit(RLIMIT_CORE, &no_core);
    ::signal(SIGABRT, SIG_DFL);
    code();
    ::_exit(0);
  }
  ::close(pipe[1]);
  Death death;
  char buffer[4096];
  for (ssize_t count; (count = ::read(pipe[0], buffer, sizeof(buffer))) > 0;) {
    death.errors.append(buffer, count);
  }
  ::close(pipe[0]);
  int status = 0;
  ::waitpid(child, &status, 0);
  if (WIFSIGNALED(status)) death.signal = WTERMSIG(status);
  if (WIFEXITED(status)) death.exit_status = WEXITSTATUS(status);
  return death;
}

}  // namespace qel::test
