/*
 * Tests logging from the first message, sent before main, through configuration, log files and
 * levels to the capture sinks. Loggers, categories and their ids are shared by the whole process,
 * so the cases that change them use the Logging fixture, which restarts logging after each one.
 * Messages are observed either in a file, read back while logging is still on, or through a
 * CapturedLog that must exist before the message is sent. The helpers for numbered files are also
 * called directly, on folders filled by hand.
 */
#include <fmt/format.h>
#include <qel/cvar.h>
#include <spdlog/sinks/null_sink.h>
#include <spdlog/spdlog.h>
#include <stdlib.h>

#include <algorithm>
#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <sstream>
#include <thread>

#include "captured_log.h"
#include "core/logging/numbered_files.h"
#include "temp_dir.h"

namespace {

using qel::test::CapturedLog;
using Names = std::vector<std::string>;

// A static initialiser may be the first to log.
const Names early_messages = [] {
  const CapturedLog log;
  QEL_LOG_INFO(qel::log::core, "early");
  return log.Messages();
}();

// Ends logging and registers the same categories again, so that the ids that log statements keep
// stay true.
void RestartLogging() {
  Names names;
  // The names are copied into strings first, because the shutdown ends the registry that they come
  // from. They go back in the order in which they were listed.
  for (const qel::LogCategoryEntry& row : qel::GetAllCategories()) names.push_back(row.name);
  qel::ShutdownLogging();
  for (const std::string& name : names) qel::RegisterLogCategory(name.c_str());
}

// Catch2 makes a new object for each run of a case. The destructor's body runs before dir_ is
// destroyed, so logging has let go of its files when the folder is removed.
class Logging {
 public:
  ~Logging() { RestartLogging(); }

 protected:
  const qel::test::TempDir dir_;
};

Names FilesIn(const std::filesystem::path& folder) {
  Names names;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    names.push_back(file.path().filename());
  }
  // A directory iterator gives no particular order.
  std::ranges::sort(names);
  return names;
}

TEST_CASE_METHOD(Logging, "the log file has what was logged before it was opened") {
  CHECK(early_messages == Names{"early"});
  // Starts from a state without configuration, in which a message is held until InitLogging opens
  // a file for it.
  RestartLogging();
  QEL_LOG_INFO(qel::log::core, "too early");
  qel::LogConfig config;
  config.app_name = "demo";
  config.log_dir = dir_.path() / "logs";
  // Level, category and text, but no time, so that the whole file can be compared.
  config.file_pattern = "%l %n %v";
  qel::InitLogging(config);
  QEL_LOG_INFO(qel::log::cpu, "{} and {}", 1, "two");
  QEL_LOG_DEBUG(qel::log::cpu, "below the level");
  CHECK(qel::test::ReadAll(config.log_dir / "demo_001.log") ==
        "info core too early\ninfo cpu 1 and two\n");
}

TEST_CASE_METHOD(Logging, "a new log follows the highest number") {
  // In the second case 7 is the highest number that counts: a middle part such as ".old" is
  // allowed, but "x" is no number, ".LOG" is another ending and "other" another name. A negative
  // number is passed over too. Numbers are padded to three digits and may grow beyond them, as
  // 1234 does.
  const struct {
    Names files;
    const char* next;
  } kCases[] = {
      {{}, "demo_001.log"},
      {{"demo_1.log", "demo_007.old.log", "demo_x.log", "demo_9.LOG", "other_9.log"},
       "demo_008.log"},
      {{"demo_1.log", "demo_-5.log"}, "demo_002.log"},
      {{"demo_1233.log"}, "demo_1234.log"},
  };
  for (const auto& [files, next] : kCases) {
    // Each case needs an empty folder, or the files of the case before would count as well.
    const qel::test::TempDir dir;
    for (const std::string& file : files) dir.Write(file, "");
    CHECK(qel::NextNumberedLog(dir.path(), "demo") == dir.path() / next);
  }
}

TEST_CASE_METHOD(Logging, "old logs go by whole numbers until the rest is small enough") {
  dir_.Write("demo_1.log", std::string(300, 'x'));
  dir_.Write("demo_1.b.log", std::string(300, 'x'));
  dir_.Write("demo_2.log", std::string(600, 'x'));
  dir_.Write("demo_3.log", std::string(300, 'x'));
  // The files take 1500 bytes together. Removing one of the two with number 1 would leave 1200,
  // which is within 1300, but both go, since a number is kept or removed as a whole.
  qel::PruneNumberedLogs(dir_.path(), "demo", 1300);
  CHECK(FilesIn(dir_.path()) == Names{"demo_2.log", "demo_3.log"});
  // The newest log is not spared when it alone is over the limit.
  qel::PruneNumberedLogs(dir_.path(), "demo", 1);
  CHECK(FilesIn(dir_.path()).empty());
}

TEST_CASE_METHOD(Logging, "a log that grows too long loses lines from its middle, and says so") {
  // Messages still held from before would otherwise be the first lines in the file.
  RestartLogging();
  const auto file = dir_.Write("log", "an earlier run\n");
  qel::LogConfig config;
  config.log_file = file;
  config.file_pattern = "%v";
  config.max_log_bytes = 4000;
  qel::InitLogging(config);
  // With their line ends the numbers take 23890 bytes, about six times the limit, so lines must be
  // dropped.
  constexpr int kCount = 5000;
  std::uintmax_t largest = 0;
  for (int i = 0; i < kCount; ++i) {
    QEL_LOG_INFO(qel::log::core, "{}", i);
    largest = std::max(largest, std::filesystem::file_size(file));
  }
  // The limit covers what this run writes; the 15 bytes of the earlier run come on top.
  CHECK(largest <= 4000 + 15);
  CHECK(largest > 3900);

  std::istringstream lines(qel::test::ReadAll(file));
  std::string line;
  std::getline(lines, line);
  CHECK(line == "an earlier run");
  int next = 0;
  while (std::getline(lines, line) && line == std::to_string(next)) ++next;
  // The numbers up to 500 take 1894 bytes, so nearly half of the limit goes to the start of the
  // run.
  CHECK(next > 500);
  CHECK(line.starts_with("Lines are missing here"));
  std::getline(lines, line);
  next = std::stoi(line);
  // The lines go on after the gap with a number below 4900, so more than a hundred of the latest
  // are kept. From there none may be missing up to 4999.
  CHECK(next < kCount - 100);
  while (std::getline(lines, line) && line == std::to_string(next + 1)) ++next;
  CHECK(next == kCount - 1);
}

TEST_CASE_METHOD(Logging, "a log file that cannot be opened is the caller's matter") {
  // The path is a folder, which cannot be opened as a log file. The exception must leave logging
  // in a state that still works.
  CHECK_THROWS_AS(qel::InitLogging(dir_.path(), spdlog::level::info), spdlog::spdlog_ex);
  const CapturedLog log;
  QEL_LOG_WARN(qel::log::core, "still here");
  CHECK(log.Messages() == Names{"still here"});
}

TEST_CASE_METHOD(Logging, "levels reach the categories that have none of their own") {
  const qel::LogCategoryId root = qel::RegisterLogCategory("root");
  const qel::LogCategoryId child = qel::RegisterLogSubcategory("child", root);
  const qel::LogCategoryId chosen = qel::RegisterLogSubcategory("chosen", root);
  const qel::LogCategoryId other = qel::RegisterLogCategory("other");
  // Registering a name again gives the id that it already has.
  CHECK(qel::RegisterLogSubcategory("child", root) == child);
  CHECK(qel::FindCategory("root.child") == child);
  // The lookup minds upper and lower case.
  CHECK_FALSE(qel::FindCategory("Root"));

  const auto levels = [&] {
    std::vector<int> levels;
    for (const qel::LogCategoryId id : {root, child, chosen, other}) {
      levels.push_back(qel::GetLoggerRaw(id)->level());
    }
    return levels;
  };
  using enum spdlog::level::level_enum;
  // A category is named by its full path here, and the names of levels may be in upper case.
  qel::InitLogging(qel::BuildLogConfig("warn", {{"root.chosen", "trace"}, {"other", "OFF"}}));
  CHECK(levels() == std::vector<int>{warn, warn, trace, off});

  qel::RegisterLogLevelCallback();
  // The change reaches root and child, which follow the general level, while chosen and other keep
  // the levels given to them.
  qel::cvar::SetFlagByName("log_level", "error");
  CHECK(levels() == std::vector<int>{err, err, trace, off});
  // The callback goes first, so that resetting the flag does not touch the levels again.
  qel::cvar::UnregisterChangeCallbacks("log_level");
  qel::cvar::ResetToDefault("log_level");

  // A new configuration replaces the old one whole: the levels given to single categories are gone
  // too.
  qel::InitLogging(qel::BuildLogConfig("info", {}));
  CHECK(levels() == std::vector<int>{info, info, info, info});
}

TEST_CASE_METHOD(Logging,
                 "a category can have sinks of its own, instead of the others or with them") {
  for (const bool only : {true, false}) {
    const auto shared = std::make_shared<qel::LogCaptureSink>();
    const auto own = std::make_shared<qel::LogCaptureSink>();
    qel::LogConfig config;
    config.sinks = {shared};
    config.category_sinks["gpu"] = {own};
    config.category_sinks_only = only;
    qel::InitLogging(config);
    QEL_LOG_INFO(qel::log::gpu, "x");
    QEL_LOG_INFO(qel::log::cpu, "x");
    CHECK(own->generation() == 1);
    // The message of cpu always arrives here, that of gpu only if its own sink does not replace
    // the shared ones.
    CHECK(shared->generation() == (only ? 1 : 2));
    // The second round must not find the sinks of the first.
    RestartLogging();
  }
}

TEST_CASE("the capture ring keeps the latest records in order") {
  qel::LogCaptureSink sink;
  std::vector<qel::LogEntry> entries;
  // The same sink is filled further in the second round, to two records more than it holds. The
  // generation counts overwritten records too, so the oldest one left is number 2.
  for (const std::size_t count : {std::size_t{5}, qel::LogCaptureSink::kCapacity + 2}) {
    while (sink.generation() < count) {
      const std::string text = std::to_string(sink.generation());
      sink.log({"cpu", spdlog::level::warn, text});
    }
    // The vector still has the entries of the round before, which must be replaced and not added
    // to.
    sink.CopyEntries(entries);
    const std::size_t kept = std::min(count, qel::LogCaptureSink::kCapacity);
    REQUIRE(entries.size() == kept);
    CHECK(entries.front().message == std::to_string(count - kept));
    CHECK(entries.back().message == std::to_string(count - 1));
    CHECK(entries.back().category == "cpu");
  }
}

TEST_CASE_METHOD(Logging, "threads log while categories, sinks and the configuration change") {
  std::atomic<bool> stop = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      while (!stop) QEL_LOG_INFO(qel::log::apu, "{}", 1);
    });
  }
  for (int i = 0; i < 200; ++i) {
    // The first hundred rounds run without a configuration, the others with a log file.
    if (i == 100) qel::InitLogging(dir_.path() / "log", spdlog::level::info);
    const CapturedLog log;
    qel::RegisterLogCategory(fmt::format("category {}", i).c_str());
    QEL_LOG_INFO(qel::log::core, "mine");
    // The capture may also hold messages of the other threads, so its exact content is not
    // checked.
    CHECK_FALSE(log.Messages().empty());
  }
  // The threads are still logging here, so shutting down and registering again are tried against
  // them too. They are stopped only afterwards.
  RestartLogging();
  stop = true;
  for (std::thread& thread : threads) thread.join();
}

TEST_CASE("the level comes from the caller, else from the environment") {
  using enum spdlog::level::level_enum;
  // An argument that names a level wins, then QEL_LOG_LEVEL, then SPDLOG_LEVEL, and info is the
  // last resort. An argument that is no level, like the one with a leading space, gives way to the
  // environment. But "loud" in the first variable leads to info, not on to the second variable.
  const struct {
    const char* argument;
    const char* own_variable;
    const char* spdlog_variable;
    spdlog::level::level_enum level;
  } kCases[] = {
      {"", "", "", info},   {"", "Trace", "err", trace}, {"DEBUG", "trace", "", debug},
      {"", "", "err", err}, {"", "loud", "debug", info}, {" debug", "warning", "", warn},
  };
  for (const auto& [argument, own_variable, spdlog_variable, level] : kCases) {
    ::setenv("QEL_LOG_LEVEL", own_variable, 1);
    ::setenv("SPDLOG_LEVEL", spdlog_variable, 1);
    CHECK(qel::BuildLogConfig(argument, {}).level == level);
  }
  ::unsetenv("QEL_LOG_LEVEL");
  ::unsetenv("SPDLOG_LEVEL");
}

TEST_CASE("a configuration file can give levels to categories") {
  const qel::test::TempDir dir;
  const auto file = dir.Write("levels.toml", "[log.levels]\nkrnl = 'trace'\ncpu = 3\n");
  // The level of cpu is a number and not a string, so that entry is dropped while the other is
  // kept.
  CHECK(qel::ParseCategoryLevelsFromConfig(file) ==
        std::map<std::string, std::string>{{"krnl", "trace"}});
  CHECK(qel::ParseCategoryLevelsFromConfig(dir.path() / "missing").empty());
}

}  // namespace
