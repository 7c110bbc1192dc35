/*
 * Drives the console functions and ProgressView against a sink that writes to a string, and
 * compares the exact text, escape sequences included. Output sets up the console for one
 * combination of terminal and color and shuts it down when it goes out of scope. The console is
 * global, so one Output has to end before the next begins. Take empties the string, so each check
 * sees just what was written since the last one.
 */
#include "qelvane/console.h"

#include <spdlog/logger.h>

#include <catch2/catch_test_macros.hpp>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>

#include "qelvane/presentation_sink.h"
#include "qelvane/progress_view.h"

namespace qelvane::ui {
namespace {

// The console as a string, on a terminal or in a file.
class Output {
 public:
  Output(bool tty, bool color) {
    auto sink = std::make_unique<PresentationSink>(&text_, tty, color);
    // InitWithSink takes over the sink; the plain pointer kept here is for Log and must not be
    // used after Shutdown.
    sink_ = sink.get();
    InitWithSink(std::move(sink));
  }
  // Runs before the members are destroyed, so the console lets go of the sink while text_ still
  // exists.
  ~Output() { Shutdown(); }

  void Log(spdlog::level::level_enum level, const char* text) {
    sink_->log(spdlog::details::log_msg("core", level, text));
  }
  std::string Take() {
    std::string text = text_.str();
    text_.str("");
    return text;
  }

 private:
  std::ostringstream text_;
  PresentationSink* sink_;
};

TEST_CASE("log records show as much as the console can") {
  {
    Output file(false, false);
    file.Log(spdlog::level::warn, "hello");
    CHECK(file.Take() == "hello\n");
  }
  {
    Output plain_terminal(true, false);
    plain_terminal.Log(spdlog::level::info, "hello");
    CHECK(plain_terminal.Take() == "[I] hello\n");
  }
  Output terminal(true, true);
  terminal.Log(spdlog::level::critical, "hello");
  CHECK(terminal.Take() == "[\x1b[1;31mC\x1b[0m] hello\n");
  // With a status line showing, a record must first return to the start of the line and erase it,
  // hence the \r\x1b[K in front.
  SetStatusLineActive(true);
  terminal.Log(spdlog::level::info, "hello");
  CHECK(terminal.Take() == "\r\x1b[K[\x1b[32mI\x1b[0m] hello\n");
}

TEST_CASE("blocks are laid out for reading") {
  Output file(false, false);
  Title("Name");
  CHECK(file.Take() == "Name\n\n");
  const KeyValue rows[] = {{"Title ID", "1"}, {"Version", "2"}};
  KeyValues("Image", rows);
  // A block without title and rows still prints its closing empty line, the last of the three
  // newlines below.
  KeyValues("", {});
  CHECK(file.Take() == "Image\n  Title ID: 1\n  Version:  2\n\n\n");
  const Warning warnings[] = {{"a:1", "bad", "mend it"}, {"b:2", "worse", ""}};
  Warnings("2 lines:", warnings);
  CHECK(file.Take() == "2 lines:\n  a:1  bad\n    mend it\n  b:2  worse\n\n");
  // Times are in milliseconds and rounded to tenths of a second: 49 gives 0.0 and 1260 gives 1.3.
  Done(49);
  Failed("no disk", 1260);
  CHECK(file.Take() == "Done in 0.0s.\nFailed: no disk (after 1.3s)\n");
}

TEST_CASE("the console is used between Init and Shutdown only") {
  // No console is set up at this point, and Shutdown has to bear that.
  Shutdown();
  CHECK_THROWS_AS(Title("Name"), std::logic_error);
  CHECK_THROWS_AS(IsTty(), std::logic_error);
}

void Run(ProgressView& view) {
  // No module has started yet, so this phase must leave no trace in the output.
  view.OnPhase("ignored");
  view.OnModuleStart("game.xex", 3, 4);
  view.OnPhase("Scan");
  view.OnModuleDone(1260);
  view.OnProjectPhaseStart("registry");
  view.OnProjectPhaseDone();
}

TEST_CASE("progress is a line for each event in a file") {
  Output file(false, false);
  {
    ProgressView view("Recompiling game");
    view.OnXexInfo({.name = "game.xex",
                    .title_id = 0xABC,
                    .version_major = 1,
                    .version_qfe = 2,
                    .pe_timestamp = 86400});
    Run(view);
  }
  CHECK(file.Take() ==
        "Recompiling game\n"
        "game.xex\n"
        "  Title ID: 00000ABC\n"
        "  Media ID: 00000000\n"
        "  Version:  1.0.0.2\n"
        "  Filetime: 1970-01-02 00:00:00 UTC\n"
        "\n"
        "  start  game.xex\n"
        "  phase  game.xex: Scan\n"
        "  done   game.xex (1.3s)\n"
        "  start  project::registry\n"
        "  done   project phase\n");
}

TEST_CASE("progress stays on one line of a terminal until something is done") {
  Output terminal(true, false);
  {
    ProgressView view("Recompiling game");
    Run(view);
    // This module never finishes. Its status line must be gone once the view is destroyed, which
    // is why the view has a scope of its own.
    view.OnModuleStart("left.dll", 0, 1);
  }
  const std::string text = terminal.Take();
  // What remains visible of each line.
  std::string visible;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    // Keeps what follows the last erase sequence, which is three bytes long: of "a\r\x1b[Kb" only
    // "b" stays. The text ends in such a sequence, so the last line comes out empty and accounts
    // for the second newline at the end of the expected text.
    visible += line.substr(line.rfind("\x1b[K") == line.npos ? 0 : line.rfind("\x1b[K") + 3) + '\n';
  }
  CHECK(visible ==
        "Recompiling game\n"
        "  ✓ game.xex (1.3s)\n"
        "  ✓ project::registry\n\n");
  CHECK(text.contains("game.xex [start]"));
  CHECK(text.contains("game.xex [Scan]"));
  CHECK(text.ends_with("\r\x1b[K"));
}

}  // namespace
}  // namespace qelvane::ui
