/*
 * Drives the parser of a tool's output and both ways to start a child, with real shells in place
 * of the tools. The parser gets single lines without a process. A run to the end is judged by what
 * a recording reporter collected, a detached start by a file that the child leaves in a temporary
 * folder.
 */
#include "child_process.h"

#include <catch2/catch_test_macros.hpp>
#include <sstream>

#include "child_output.h"
#include "fixtures.h"
#include "wait_until.h"

namespace orrun::test {
namespace {

// 12 of 340 is 3.53 percent, recorded as 3.5, and 0 of 0 gives 0.0. A malformed count stays an
// ordinary log line, while a malformed progress line is dropped.
TEST_CASE("a tool's lines become progress and log lines") {
  const struct {
    const char* line;
    Lines progress, logged;
  } cases[] = {
      {"[12/340] Building", {"3.5 Compiling 12 of 340"}, {"[12/340] Building"}},
      {"[0/0]", {"0.0 Compiling 0 of 0"}, {"[0/0]"}},
      {"[nan/1] a", {}, {"[nan/1] a"}},
      {"[1/inf] a", {}, {"[1/inf] a"}},
      {"[1/2 a", {}, {"[1/2 a"}},
      {"[12] a/b", {}, {"[12] a/b"}},
      {"# progress 5 10 media/a.bin", {"50.0 Extracting a.bin"}, {}},
      {"# progress 1 4\r", {"25.0 Extracting "}, {}},
      {"# progress x 10", {}, {}},
      {"  \t", {}, {}},
      {" bad \xFF\r\r", {}, {" bad \uFFFD"}},
  };
  for (const auto& [line, progress, logged] : cases) {
    INFO(line);
    RecordingReporter reporter;
    report_child_line(reporter, line);
    CHECK(reporter.progresses == progress);
    CHECK(reporter.lines == logged);
  }
}

TEST_CASE("a tool runs in its folder and environment, and all of its output is reported") {
  const TempDir dir;
  const ScopedVariable removed("REMOVED", "1");
  RecordingReporter reporter;
  // cat ends only at the end of its input, so an input left open would hang the test. The 50002
  // lines are the command, 50000 numbers and a last line without a newline.
  dir.Write("tool", R"(cat; seq 50000 >&2; printf '%s' "$ADDED ${REMOVED-unset} $1"; exit 1)");
  CHECK_FALSE(
      run_child(reporter, {"sh", {"tool", "a b"}, dir.path(), {{"ADDED", "x"}, {"REMOVED", ""}}}));
  CHECK(reporter.lines.front() == "> sh tool a b");
  CHECK(reporter.lines.size() == 50002);
  CHECK(reporter.Logged("x unset a b"));

  CHECK_FALSE(run_child(reporter, {"sh", {"-c", "kill -9 $$"}}));
  CHECK(ErrorOf([&] {
          run_child(reporter, {"/no/tool"});
        }).starts_with("Could not start /no/tool: "));
}

TEST_CASE("a started game is out of reach of the launcher's terminal") {
  const TempDir dir;
  // The sixth field is the process's session, which has the number of its first process.
  start_detached(
      {"sh", {"-c", "echo $$ $(cut -d' ' -f6 /proc/$$/stat) >new; mv new ids"}, dir.path()},
      ChildOutput::kDiscard);
  // The child renames a finished file to this name, so once it exists it is complete.
  REQUIRE(qel::test::WaitUntil([&] { return fs::exists(dir.path() / "ids"); }));
  int process = 0, session = -1;
  std::istringstream(ReadAll(dir.path() / "ids")) >> process >> session;
  CHECK(session == process);
}

}  // namespace
}  // namespace orrun::test
