/*
 * Exercises the flag registry: which texts a flag accepts, which source wins, when a flag is
 * locked, and what happens when flags register late or leave. The flags defined at the top exist
 * for the whole program, while those that tests build with MakeEntry and FlagRegistrar leave at
 * the end of their scope. Both kinds share one global registry, so a reset surrounds each test.
 * Some tests call the registry from inside its own callbacks, which must neither block nor touch
 * entries that have moved.
 */
#include <qel/cvar.h>
#include <stdlib.h>

#include <catch2/catch_test_macros.hpp>

#include "captured_log.h"
#include "core/cvar/registry.h"

QEL_DEFINE_FLAG(bool, test_switch, false, "Test", "");
QEL_DEFINE_FLAG(int32_t, test_int, 5, "Test", "").range(0, 60);
QEL_DEFINE_FLAG(uint32_t, test_unsigned, 5, "Test/Numbers", "");
QEL_DEFINE_FLAG(int64_t, test_wide, 0, "Test/Numbers", "");
QEL_DEFINE_FLAG(double, test_double, 0.5, "Test/Numbers", "");
QEL_DEFINE_FLAG(std::string, test_choice, "a", "Test", "").allowed({"a", "b"});
QEL_DEFINE_FLAG(std::string, test_text, "", "Test", "");
QEL_DEFINE_FLAG(int32_t, test_init_only, 0, "Test", "").lifecycle(qel::cvar::Lifecycle::InitOnly);
QEL_DEFINE_FLAG(int32_t, test_restart, 0, "Test", "")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);

// Shows that the command ran. The handler also sets a flag, so the registry must not be locked
// while it runs.
static std::string echoed;
QEL_DEFINE_COMMAND(test_echo, "Test", "", [](std::string_view args) {
  echoed = args;
  qel::cvar::SetFlagByName("test_text", args);
});

namespace {

using namespace qel::cvar;
using Messages = std::vector<std::string>;

class CleanRegistry {
 public:
  CleanRegistry() { testing::ResetAllForTesting(); }
  ~CleanRegistry() { testing::ResetAllForTesting(); }
};

// The tests vary the name and the parser; the other functions are fillers without effect.
FlagEntry MakeEntry(const std::string& name, std::function<bool(std::string_view)> parse) {
  return {.name = name,
          .parse = std::move(parse),
          .format = [] { return ""; },
          .invoke = [](std::string_view) {}};
}

TEST_CASE_METHOD(CleanRegistry, "a flag takes the texts that stand for its values") {
  // Integers use the leading number, as 60abc gives 60, and values that are out of range or too
  // wide are refused instead of clamped or wrapped. A double may follow a space but not precede
  // one. An unknown word for a switch still counts as applied, with a warning.
  const struct {
    const char* flag;
    const char* text;
    bool applied;
    const char* result;
    Messages messages = {};
  } kCases[] = {
      {"test_switch", "yes", true, "true"},
      {"test_switch", "maybe", true, "false", {"Flag 'test_switch': 'maybe' counts as false"}},
      {"test_int", "60abc", true, "60"},
      {"test_int", "61", false, "5", {"Flag 'test_int': value 61 exceeds max (60)"}},
      {"test_int", "-1", false, "5", {"Flag 'test_int': value -1 below min (0)"}},
      {"test_int", "x", false, "5"},
      {"test_unsigned", "4294967295", true, "4294967295"},
      {"test_unsigned", "4294967296", false, "5"},
      {"test_unsigned", "-5", false, "5"},
      {"test_wide", "-9223372036854775808", true, "-9223372036854775808"},
      {"test_double", " 1.25e1", true, "12.500000"},
      {"test_double", "0.75 ", false, "0.500000"},
      {"test_choice", "b", true, "b"},
      {"test_choice", "B", false, "a", {"Flag 'test_choice': 'B' not in allowed values"}},
      {"test_echo", "x", false, "<command>"},
      {"unknown", "x", false, ""},
  };
  for (const auto& [flag, text, applied, result, messages] : kCases) {
    INFO(flag << " = " << text);
    const qel::test::CapturedLog log;
    // Restores value and source, so that a refused text must leave the default with
    // Source::Default.
    ResetAllToDefaults();
    CHECK(SetFlagByName(flag, text) == applied);
    CHECK(GetFlagByName(flag) == result);
    CHECK(GetFlagSource(flag) == (applied ? Source::Runtime : Source::Default));
    CHECK(log.Messages() == messages);
  }
}

TEST_CASE_METHOD(CleanRegistry, "a value replaces those of its own and of lower sources") {
  // Listed from the lowest rank to the highest, the order that the >= below expects of the
  // enumerators.
  const Source kSources[] = {Source::Config, Source::Environment, Source::CommandLine,
                             Source::Runtime};
  for (const Source first : kSources) {
    for (const Source second : kSources) {
      // Clears the source too; otherwise a Runtime value from an earlier round would keep the
      // lower sources out.
      ResetToDefault("test_int");
      SetFlagFromSource("test_int", "1", first);
      const SetResult result = SetFlagFromSource("test_int", "2", second);
      CHECK(result == (second >= first ? SetResult::Applied : SetResult::Ignored));
      CHECK(FLAGS_test_int_storage_() == (second >= first ? 2 : 1));
    }
  }
  // The last round left 2 from Runtime. The call returns true although the value is ignored, so
  // its result does not tell whether the flag changed.
  CHECK(SetFlagFromCommandLine("test_int", "3"));
  CHECK(FLAGS_test_int_storage_() == 2);
}

TEST_CASE_METHOD(CleanRegistry, "an init-only flag is locked once initialisation has ended") {
  CHECK(SetFlagByName("test_init_only", "1"));
  FinalizeInit();
  CHECK_FALSE(SetFlagByName("test_init_only", "2"));
  {
    const testing::ScopedLifecycleOverride override;
    CHECK(SetFlagByName("test_init_only", "3"));
  }
  CHECK_FALSE(SetFlagByName("test_init_only", "4"));
  // Works in spite of the lock that has just refused a new value.
  ResetToDefault("test_init_only");
  CHECK(FLAGS_test_init_only_storage_() == 0);
}

TEST_CASE_METHOD(CleanRegistry, "a flag that registers late takes the values that wait for it") {
  const struct {
    bool config, environment, command_line;
    std::string value;
    Source source;
  } kCases[] = {
      {true, true, true, "7", Source::CommandLine},
      {true, true, false, "6", Source::Environment},
      {true, false, false, "5", Source::Config},
      {false, false, false, "", Source::Default},
  };
  for (const auto& [config, environment, command_line, expected, source] : kCases) {
    testing::ResetAllForTesting();
    Registry& registry = GetState();
    // Stands for a program past its initialisation, where a new flag has to pick up waiting values
    // by itself.
    registry.initialized = true;
    if (config) registry.deferred["late"].config = "5";
    if (environment) ::setenv("QEL_LATE", "6", 1);
    if (command_line) registry.deferred["late"].command_line = "7";
    std::string value;
    // The flag's own function makes the registry grow under the flag that is being set.
    std::vector<FlagRegistrar> others;
    // The parser refers to value and others, which are declared earlier and so outlive the flag.
    // Names count on from others.size() and stay unique if the parser runs again. The null parsers
    // are not needed, as no values wait for those names.
    const FlagRegistrar late(MakeEntry("late", [&](std::string_view text) {
      for (int i = 0; i < 50; ++i) {
        others.emplace_back(MakeEntry("late_" + std::to_string(others.size()), nullptr));
      }
      value = text;
      return true;
    }));
    ::unsetenv("QEL_LATE");
    CHECK(value == expected);
    CHECK(GetFlagSource("late") == source);
    // Waiting values that lost to a higher source are dropped as well.
    CHECK(registry.deferred.empty());
  }
}

TEST_CASE_METHOD(CleanRegistry, "a name belongs to its first flag until that unregisters") {
  const auto accept = [](std::string_view) { return true; };
  int calls = 0;
  const auto count = [&](std::string_view, std::string_view) { ++calls; };
  RegisterChangeCallback("b", count);
  {
    std::optional<FlagRegistrar> a(MakeEntry("a", accept));
    const FlagRegistrar b(MakeEntry("b", accept));
    {
      const qel::test::CapturedLog log;
      const FlagRegistrar duplicate(MakeEntry("a", accept));
      CHECK(log.Messages() ==
            Messages{"cvar: duplicate registration of 'a'; second registration ignored"});
    }
    // The duplicate has been destroyed by now, and that must not have removed the first flag.
    CHECK(SetFlagByName("a", ""));
    a.reset();
    CHECK_FALSE(SetFlagByName("a", ""));
    // The removal of a, which registered earlier, must leave b and its callback reachable.
    CHECK(SetFlagByName("b", ""));
    CHECK(calls == 1);
  }
  const FlagRegistrar again(MakeEntry("b", accept));
  CHECK(SetFlagByName("b", ""));
  // The callback left together with the first b, so a new flag of that name does not call it.
  CHECK(calls == 1);
}

TEST_CASE_METHOD(CleanRegistry, "a change callback may use the registry") {
  std::vector<std::string> seen;
  RegisterChangeCallback("test_text", [&](std::string_view name, std::string_view value) {
    seen.push_back(std::string(name) + "=" + std::string(value));
    // Registers another callback and then removes them all, including the one that is running,
    // which has to stay alive until it returns. The second set therefore finds no callback, and
    // seen holds one entry.
    RegisterChangeCallback("test_text", [](std::string_view, std::string_view) {});
    UnregisterChangeCallbacks("test_text");
    SetFlagByName("test_int", "9");
  });
  CHECK(SetFlagByName("test_text", "x"));
  CHECK(SetFlagByName("test_text", "y"));
  CHECK(seen == std::vector<std::string>{"test_text=x"});
  CHECK(FLAGS_test_int_storage_() == 9);
}

TEST_CASE_METHOD(CleanRegistry, "any flag can be read as any type") {
  SetFlagByName("test_text", "12abc");
  // Reading as a number uses the leading digits and ignores the rest. A number that the type
  // cannot hold gives 0, as -1 does for uint32_t.
  CHECK(Query<int32_t>("test_text") == 12);
  CHECK(Query<double>("test_text") == 12.0);
  SetFlagByName("test_text", "-1");
  CHECK(Query<uint32_t>("test_text") == 0);
  CHECK(Query<int64_t>("test_text") == -1);
  CHECK_FALSE(Query<bool>("test_text"));
  CHECK(Query<std::string>("unknown").empty());
}

TEST_CASE_METHOD(CleanRegistry, "flags are listed by category, lifecycle and change") {
  // Sorted by name and not by definition. The lists are compared whole, so another flag in this
  // category or with this lifecycle in the test program would have to be added here.
  CHECK(ListFlagsByCategory("Test/Numbers") ==
        std::vector<std::string>{"test_double", "test_unsigned", "test_wide"});
  CHECK(ListFlagsByLifecycle(Lifecycle::RequiresRestart) ==
        std::vector<std::string>{"test_restart"});

  SetFlagByName("test_text", "x");
  SetFlagByName("test_int", "6");
  SetFlagByName("test_double", "0.50");
  // 0.50 equals the default 0.5, so a change is judged by the value and not by whether the flag
  // was set.
  CHECK(ListModifiedFlags() == std::vector<std::string>{"test_int", "test_text"});
  CHECK_FALSE(HasNonDefaultValue("test_double"));

  SetFlagByName("test_restart", "x");
  CHECK(GetPendingRestartFlags().empty());
  SetFlagByName("test_restart", "1");
  SetFlagByName("test_restart", "2");
  ResetToDefault("test_restart");
  // Two changes make one entry, and the reset does not withdraw it. The refused x before had left
  // nothing pending.
  CHECK(GetPendingRestartFlags() == std::vector<std::string>{"test_restart"});
}

TEST_CASE_METHOD(CleanRegistry, "a command runs by name") {
  CHECK(InvokeCommand("test_echo", "a b"));
  CHECK(echoed == "a b");
  CHECK(FLAGS_test_text_storage_() == "a b");
  CHECK_FALSE(InvokeCommand("test_switch", ""));
  // A command without a handler is refused instead of called. The handler is put back because the
  // storage outlives the test.
  const auto handler = std::exchange(FLAGS_test_echo_storage_(), nullptr);
  CHECK_FALSE(InvokeCommand("test_echo", ""));
  FLAGS_test_echo_storage_() = handler;
}

}  // namespace
