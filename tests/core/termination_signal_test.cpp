/*
 * Checks how a program is told to end by signals, by running a small program to its death and
 * looking at how it died. The program counts the requests it gets, goes on working for a moment,
 * and leaves with a known status only if nothing interrupted it.
 */
#include <qel/platform/termination_signal.h>

#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <initializer_list>

#include "death.h"
#include "wait_until.h"

namespace {

using namespace qel::test;

constexpr int kFinished = 7;

// A program that finishes its work when it is asked to end. Its output has no reader.
Death End(std::initializer_list<int> signals, bool is_started_by_nohup = false) {
  return RunToDeath([&] {
    // This must come before the TerminationSignal is created, which then leaves the signal
    // ignored: no request arrives.
    if (is_started_by_nohup) ::signal(SIGHUP, SIG_IGN);
    const int expected_requests = is_started_by_nohup ? 0 : 1;
    std::atomic<int> requests = 0;
    {
      const qel::platform::TerminationSignal termination([&] { ++requests; });
      for (const int signal : signals) ::raise(signal);
      WaitUntil([&] { return requests == expected_requests; });
      // With the reading end closed, the write must fail with an error; by default SIGPIPE would
      // kill the program here.
      int output[2];
      if (::pipe(output) != 0 || ::close(output[0]) != 0 || ::write(output[1], "", 1) != -1) return;
    }
    // The handler object is gone by now, but a late hangup must neither kill the program nor count
    // as another request.
    for (const int signal : signals) ::raise(signal);
    if (requests == expected_requests) ::_exit(kFinished);
  });
}

TEST_CASE("a closed terminal asks a program to end, and does not interrupt that") {
  CHECK(End({SIGHUP, SIGHUP}).exit_status == kFinished);
  CHECK(End({SIGHUP, SIGHUP}, /*is_started_by_nohup=*/true).exit_status == kFinished);
}

TEST_CASE("a program that does not end when it is asked to ends at the second request") {
  for (const int signal : {SIGINT, SIGTERM}) CHECK(End({signal, signal}).signal == signal);
}

}  // namespace
