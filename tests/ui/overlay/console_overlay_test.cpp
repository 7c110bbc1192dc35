/*
 * Types lines into the console overlay and reads the answers from the text that the last frame
 * showed. Run sends the characters and Return without a click, so it relies on the command field
 * having the focus once the constructor has settled. Log messages reach the console through the
 * sink, which the constructor registers and the destructor removes again.
 */
#include <qel/log_config.h>
#include <qel/ui/overlay/console_overlay.h>

#include <catch2/catch_test_macros.hpp>

#include "ui/imgui_fixture.h"

QEL_DEFINE_FLAG(i32, yy_speed_left, 1, "Test", "Left").range(0, 9);
QEL_DEFINE_FLAG(i32, yy_speed_right, 2, "Test", "Right");

namespace {

using namespace qel;
using enum ui::VirtualKey;

struct Fixture : test::ImGuiFixture {
  Fixture() {
    AddSink(sink);
    Settle();
  }
  ~Fixture() { RemoveSink(sink); }

  void Run(std::string_view line) {
    Type(line);
    Press(kReturn);
  }
  std::string CommandLine() { return drawer.GetIO().Ctx->InputTextState.TextA.Data; }

  const std::shared_ptr<LogCaptureSink> sink = std::make_shared<LogCaptureSink>();
  ui::ConsoleDialog console{&drawer, sink};
};

TEST_CASE_METHOD(Fixture, "the console reads and sets variables and runs commands") {
  // The rows build on one another: the 7 set by the second row is what the refusal reports and
  // what the last row lists.
  const std::pair<const char*, const char*> cases[] = {
      {"  yy_speed_left  ", "[console] yy_speed_left = 1"},
      {"yy_speed_left   7", "[console] yy_speed_left = 7"},
      {"yy_speed_left 10", "[console] yy_speed_left stays 7: '10' was refused"},
      {"nothing", "[console] unknown cvar: nothing"},
      {"find yy_speed", "find: 2 match(es) for 'yy_speed'"},
      {"find", "find: usage: find <substr>"},
      {"?", "yy_speed_left = 7  (Left)"},
  };
  for (const auto& [line, reply] : cases) {
    CHECK_FALSE(text.contains(reply));
    Run(line);
    CAPTURE(line, text);
    CHECK(text.contains(reply));
  }
  cvar::ResetToDefault("yy_speed_left");
}

TEST_CASE_METHOD(Fixture, "replies stay in order with the log, also after it has overflowed") {
  for (size_t i = 0; i < LogCaptureSink::kCapacity; ++i) QEL_LOG_INFO(log::core, "filler");
  Run("echo one%s");
  Run("echo two");
  CHECK(text.find("filler") < text.find("> echo one%s"));
  // The echoed command itself contains "one%s" 7 characters after its start. Subtracting 8
  // therefore makes the check fail unless another "one%s", the reply, follows.
  CHECK(text.find("> echo one%s") < text.rfind("one%s") - 8);
  CHECK(text.rfind("one%s") < text.find("> echo two"));
  CHECK(text.rfind("filler") < text.find("> echo"));
}

TEST_CASE_METHOD(Fixture, "Tab completes as far as the names agree, or to the chosen one") {
  Type("yy_");
  CHECK(text.contains("yy_speed_right"));
  Press(kTab);
  CHECK(CommandLine() == "yy_speed_");
  // Catch2 runs the test again from the top for each section, so both start with a fresh console
  // and yy_speed_ on the command line.
  SECTION("one candidate") {
    Type("r");
    Press(kTab);
    CHECK(CommandLine() == "yy_speed_right ");
  }
  SECTION("the arrows wrap around") {
    Press(kUp);
    Press(kDown);
    Press(kTab);
    CHECK(CommandLine() == "yy_speed_left ");
  }
}

TEST_CASE_METHOD(Fixture, "the arrows walk through the last 32 different lines") {
  Press(kUp);
  CHECK(CommandLine() == "");
  for (int i = 0; i < 32; ++i) Run(std::to_string(i));
  Run("yy_speed_left");
  Run("yy_speed_left");
  for (const auto& [key, line] :
       {std::pair(kUp, "yy_speed_left"), {kUp, "31"}, {kDown, "yy_speed_left"}, {kDown, ""}}) {
    Press(key);
    CHECK(CommandLine() == line);
  }
  for (int i = 0; i < 40; ++i) Press(kUp);
  // The 32 numbers and yy_speed_left, stored once, make 33 lines, so "0" has dropped out and "1"
  // is the oldest; further presses of Up stay there.
  CHECK(CommandLine() == "1");
}

TEST_CASE_METHOD(Fixture, "an unchecked category stays hidden") {
  QEL_LOG_INFO(log::core, "before");
  Settle();
  CHECK(text.contains("before"));
  Click({"Console##qel", "core"});
  QEL_LOG_INFO(log::core, "after");
  QEL_LOG_INFO(log::gpu, "elsewhere");
  Settle();
  // Hiding applies to lines already captured as well as to new ones.
  CHECK_FALSE(text.contains("before"));
  CHECK_FALSE(text.contains("after"));
  CHECK(text.contains("elsewhere"));
}

}  // namespace
