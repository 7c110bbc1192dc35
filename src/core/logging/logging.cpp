/*
 * Keeps one spdlog logger per named category and lets log statements find it by id without taking
 * a lock. Names become rows of a fixed table, written under one mutex, and atomics publish the
 * rows and loggers to readers. The first log statement that finds no logger starts an early stage,
 * which writes to standard error and to a ring buffer. InitLogging then opens the configured
 * sinks, replays the buffer into the log file and exchanges the sinks inside the existing loggers.
 * ShutdownLogging withdraws the published pointers, then flushes the loggers and detaches their
 * sinks.
 */
#include <fmt/format.h>
#include <qel/log_config.h>
#include <qel/platform/debug.h>
#include <qel/thread/host_code.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/sinks/dist_sink.h>
#include <spdlog/sinks/ringbuffer_sink.h>
#include <spdlog/sinks/stdout_color_sinks.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

#include <atomic>
#include <limits>
#include <mutex>

#include "core/logging/limited_file_sink.h"
#include "core/logging/numbered_files.h"

namespace qel {
namespace {

using Sinks = std::vector<spdlog::sink_ptr>;

// An id is a u16, so 65536 slots cover each possible index and `loggers` needs no range check.
constexpr std::size_t kMaxCategories = std::numeric_limits<u16>::max() + 1;
// The ring buffer keeps the latest records, so with 1030 early ones the first 6 are lost to the
// log file.
constexpr std::size_t kEarlyRecords = 1024;

// What log statements read without the mutex: the logger of each id, null where there is none. A
// logger lives as long as the process, since another thread may be about to use it.
constinit std::atomic<spdlog::logger*> loggers[kMaxCategories] = {};
// Set only after the registered rows have their loggers: GetLoggerRaw skips the early stage when
// it reads true, and then expects to find them.
constinit std::atomic<bool> started = false;

// The table of categories for readers without the mutex. Rows are complete before they are counted,
// and do not move.
constinit std::atomic<const LogCategoryEntry*> first_row = nullptr;
constinit std::atomic<std::size_t> row_count = 0;

struct Logging {
  // Guards everything below, and writes to the table.
  std::mutex mutex;
  std::vector<LogCategoryEntry> rows;
  LogConfig config;
  // InitLogging has run.
  bool configured = false;

  // Standard error, and the records that the log file receives when it opens.
  spdlog::sink_ptr error_sink;
  std::shared_ptr<spdlog::sinks::ringbuffer_sink_mt> early_records;
  spdlog::sink_ptr console_sink;
  spdlog::sink_ptr file_sink;
  // Kept beside the loggers so that ChooseSinks can give them to categories registered later.
  Sinks extra_sinks;

  // Loggers from before ShutdownLogging, without sinks.
  std::vector<std::shared_ptr<spdlog::logger>> retired;
};

// Created by the first log call or category registration, often from a static initialiser, and
// never destroyed, because static destructors log as well.
Logging& State() {
  static Logging& state = *[] {
    auto* logging = new Logging;
    // With room for all ids from the start, push_back does not reallocate, and `first_row` can be
    // published once.
    logging->rows.reserve(kMaxCategories);
    first_row = logging->rows.data();
    return logging;
  }();
  return state;
}

// Each logger has a single distributing sink, whose list of sinks can change while other threads
// write.
spdlog::sinks::dist_sink_mt& SinksOf(const LogCategoryEntry& row) {
  return static_cast<spdlog::sinks::dist_sink_mt&>(*row.logger->sinks().front());
}

// Lists the sinks that exist at the present stage. With `category_sinks_only`, a category that has
// sinks of its own gets just those, while a category without any still gets the common ones.
Sinks ChooseSinks(const Logging& state, const std::string& name) {
  const auto own = state.config.category_sinks.find(name);
  const bool has_own = own != state.config.category_sinks.end();
  Sinks sinks;
  if (!has_own || !state.config.category_sinks_only) {
    for (const spdlog::sink_ptr& sink : {state.error_sink, spdlog::sink_ptr(state.early_records),
                                         state.console_sink, state.file_sink}) {
      if (sink) sinks.push_back(sink);
    }
    sinks.insert(sinks.end(), state.extra_sinks.begin(), state.extra_sinks.end());
  }
  if (has_own) sinks.insert(sinks.end(), own->second.begin(), own->second.end());
  return sinks;
}

// A level configured for the category wins over the general one. Running this again also replaces
// levels set by SetCategoryLevel in the meantime.
void ApplyLevels(const LogConfig& config, LogCategoryEntry& row) {
  const auto level = config.category_levels.find(row.name);
  const bool has_own = level != config.category_levels.end();
  row.logger->set_level(has_own ? level->second : config.level);
  row.logger->flush_on(config.flush_level);
  // SetRootLevel leaves such a row alone.
  if (has_own) row.explicit_level = true;
}

// The caller holds the mutex and passes the index that the row has or is about to get.
void MakeLogger(const Logging& state, LogCategoryEntry& row, std::size_t index) {
  row.logger = std::make_shared<spdlog::logger>(
      row.name, std::make_shared<spdlog::sinks::dist_sink_mt>(ChooseSinks(state, row.name)));
  ApplyLevels(state.config, row);
  spdlog::register_logger(row.logger);
  if (row.name == "core") spdlog::set_default_logger(row.logger);
  // Published last, because from here on other threads write through the logger without the mutex.
  // Its sinks and level have to be in place.
  loggers[index] = row.logger.get();
}

// Registering a name twice gives the id of the first row, whose parent stays as it was. The caller
// holds the mutex.
LogCategoryId RegisterRow(Logging& state, std::string name, std::optional<LogCategoryId> parent) {
  for (std::size_t i = 0; i < state.rows.size(); ++i) {
    if (state.rows[i].name == name) return {static_cast<u16>(i)};
  }
  LogCategoryEntry row{.name = std::move(name), .parent = parent};
  // Before logging starts the row stays without a logger; InitLoggingEarly or InitLogging makes it
  // later.
  if (started) MakeLogger(state, row, state.rows.size());
  state.rows.push_back(std::move(row));
  // Counting the row makes it visible to GetAllCategories, so this has to follow push_back.
  row_count = state.rows.size();
  return {static_cast<u16>(state.rows.size() - 1)};
}

// An explicit `log_file` wins over a numbered file made from `app_name`. With neither, there is no
// file sink.
spdlog::sink_ptr OpenFileSink(const LogConfig& config) {
  std::filesystem::path file = config.log_file;
  if (file.empty() && !config.app_name.empty()) {
    const std::filesystem::path folder =
        config.log_dir.empty() ? std::filesystem::current_path() / "logs" : config.log_dir;
    // Pruning comes before the new file exists, so the limit applies to the logs of earlier runs.
    if (config.max_total_log_bytes != 0) {
      PruneNumberedLogs(folder, config.app_name, config.max_total_log_bytes);
    }
    file = NextNumberedLog(folder, config.app_name);
  }
  if (file.empty()) return nullptr;
  spdlog::sink_ptr sink;
  if (config.max_log_bytes != 0) {
    sink = std::make_shared<LimitedFileSink>(file, config.max_log_bytes);
  } else {
    sink = std::make_shared<spdlog::sinks::basic_file_sink_mt>(file.string());
  }
  sink->set_pattern(config.file_pattern);
  return sink;
}

// Ends the early stage: what the file missed is written to it, and standard error stays for a
// debugger alone.
void LeaveEarlyStage(Logging& state) {
  if (state.early_records && state.file_sink) {
    for (const auto& record : state.early_records->last_raw()) {
      // Writing straight to the sink bypasses the level check of the loggers, so it is made here.
      // With a configured level of warn, the info records of the early stage are left out.
      if (record.level >= state.config.level) state.file_sink->log(record);
    }
  }
  state.early_records = nullptr;
  if (state.config.console || !debug::IsDebuggerAttached()) state.error_sink = nullptr;
}

// Needs no mutex, so it can be called with or without it. A row that has no logger yet counts as
// not found.
const LogCategoryEntry* FindRow(LogCategoryId id) {
  const auto rows = GetAllCategories();
  return id.index < rows.size() && rows[id.index].logger ? &rows[id.index] : nullptr;
}

}  // namespace

namespace log {

// Registration on first use makes the id available to static initialisers in any order. Later
// calls only read the static and do not search the table.
LogCategoryId core() {
  static const LogCategoryId id = RegisterLogCategory("core");
  return id;
}

LogCategoryId cpu() {
  static const LogCategoryId id = RegisterLogCategory("cpu");
  return id;
}

LogCategoryId apu() {
  static const LogCategoryId id = RegisterLogCategory("apu");
  return id;
}

LogCategoryId gpu() {
  static const LogCategoryId id = RegisterLogCategory("gpu");
  return id;
}

LogCategoryId fs() {
  static const LogCategoryId id = RegisterLogCategory("fs");
  return id;
}

LogCategoryId krnl() {
  static const LogCategoryId id = RegisterLogCategory("krnl");
  return id;
}

LogCategoryId sys() {
  static const LogCategoryId id = RegisterLogCategory("sys");
  return id;
}

}  // namespace log

// The scope is declared before the lock and therefore ends after the mutex is released. A thread
// stopped in guest code would otherwise keep the mutex.
LogCategoryId RegisterLogCategory(const char* name) {
  const thread::HostCodeScope host_code;
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  return RegisterRow(state, name, {});
}

// The row is named after its parent: "shader" under "gpu" becomes "gpu.shader". That full name is
// what FindCategory and the configured levels and sinks are matched against.
LogCategoryId RegisterLogSubcategory(const char* name, LogCategoryId parent) {
  const thread::HostCodeScope host_code;
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  const std::string parent_name =
      parent.index < state.rows.size() ? state.rows[parent.index].name : "";
  return RegisterRow(state, parent_name + "." + name, parent);
}

std::optional<LogCategoryId> FindCategory(const std::string& name) {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  for (std::size_t i = 0; i < state.rows.size(); ++i) {
    if (state.rows[i].name == name) return LogCategoryId{static_cast<u16>(i)};
  }
  return {};
}

// Rows from before the start of logging are included, and their logger is null.
std::span<const LogCategoryEntry> GetAllCategories() {
  // The count is read first, with acquire: whoever sees a row counted also sees its contents and
  // `first_row`.
  const std::size_t count = row_count.load(std::memory_order_acquire);
  return {first_row.load(std::memory_order_relaxed), count};
}

// The usual path is a single atomic load. The slow path takes the mutex inside InitLoggingEarly,
// so a caller must not hold it. The result is null for an id without a row.
spdlog::logger* GetLoggerRaw(LogCategoryId id) {
  if (spdlog::logger* logger = loggers[id.index].load(std::memory_order_acquire)) return logger;
  if (!started) InitLoggingEarly();
  return loggers[id.index];
}

std::shared_ptr<spdlog::logger> GetLogger(LogCategoryId id) {
  // Called for its effect as well: it starts the early stage if needed, which puts the logger into
  // the row read below.
  if (!GetLoggerRaw(id)) return nullptr;
  const auto rows = GetAllCategories();
  return id.index < rows.size() ? rows[id.index].logger : nullptr;
}

std::shared_ptr<spdlog::logger> GetLogger() { return GetLogger(log::core()); }

void InitLoggingEarly() {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  // Two threads can both find logging not started. The second one gets the mutex later and has
  // nothing left to do.
  if (started) return;
  state.error_sink = std::make_shared<spdlog::sinks::stderr_sink_mt>();
  state.error_sink->set_pattern("[%l] [%n] %v");
  // The sink filters for itself, below the info level of the loggers. Without a debugger, an info
  // record goes only to the ring buffer, while a warning goes to both.
  state.error_sink->set_level(debug::IsDebuggerAttached() ? spdlog::level::trace
                                                          : spdlog::level::warn);
  state.early_records = std::make_shared<spdlog::sinks::ringbuffer_sink_mt>(kEarlyRecords);
  state.config.level = spdlog::level::info;
  for (std::size_t i = 0; i < state.rows.size(); ++i) MakeLogger(state, state.rows[i], i);
  started = true;
}

// The first call sets up everything. Later calls, until ShutdownLogging, change only levels and
// the flush level; they open no files and exchange no sinks.
void InitLogging(const LogConfig& config) {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  state.config = config;
  if (state.configured) {
    for (LogCategoryEntry& row : state.rows) ApplyLevels(config, row);
    return;
  }
  if (config.console) {
    state.console_sink = std::make_shared<spdlog::sinks::stdout_color_sink_mt>();
    state.console_sink->set_pattern(config.console_pattern);
  }
  // Opening can throw. The early sinks are still attached at this point, so logging goes on as
  // before.
  state.file_sink = OpenFileSink(config);
  state.extra_sinks = config.sinks;
  // Has to come after the file is open, which receives the early records, and before ChooseSinks,
  // which would otherwise pick the early sinks again.
  LeaveEarlyStage(state);
  for (std::size_t i = 0; i < state.rows.size(); ++i) {
    LogCategoryEntry& row = state.rows[i];
    if (row.logger) {
      // The logger itself stays, because other threads may hold the pointer from GetLoggerRaw.
      SinksOf(row).set_sinks(ChooseSinks(state, row.name));
      ApplyLevels(config, row);
    } else {
      MakeLogger(state, row, i);
    }
  }
  state.configured = true;
  started = true;
  if (config.flush_interval > 0) {
    spdlog::flush_every(std::chrono::seconds(config.flush_interval));
  }
}

void InitLogging(std::filesystem::path log_file, spdlog::level::level_enum level) {
  LogConfig config;
  config.log_file = std::move(log_file);
  config.level = level;
  InitLogging(config);
}

// Does nothing unless logging has started, which also guarantees that each row below has a logger.
void ShutdownLogging() {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  if (!started) return;
  started = false;
  row_count = 0;
  // Withdrawn before the sinks go, so that new log statements no longer find these loggers.
  for (auto& logger : std::span(loggers, state.rows.size())) logger = nullptr;
  for (LogCategoryEntry& row : state.rows) {
    row.logger->flush();
    // A thread that still holds the logger now writes to nowhere. This also drops the references
    // that would keep the log file open.
    SinksOf(row).set_sinks({});
    // The registry of spdlog and the rows both let go of the logger below, so this reference is
    // what keeps it alive.
    state.retired.push_back(row.logger);
  }
  spdlog::shutdown();
  state.rows.clear();
  state.configured = false;
  state.error_sink = state.console_sink = state.file_sink = nullptr;
  state.early_records = nullptr;
  state.extra_sinks.clear();
}

void FlushLogging() {
  const thread::HostCodeScope host_code;
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  for (const LogCategoryEntry& row : state.rows) {
    if (row.logger) row.logger->flush();
  }
}

// Does not mark the level as explicit, so a later SetRootLevel on the parent overrides it. An id
// without a logger is ignored.
void SetCategoryLevel(LogCategoryId id, spdlog::level::level_enum level) {
  if (const LogCategoryEntry* row = FindRow(id)) row->logger->set_level(level);
}

// Unlike SetRootLevel, this also overrides explicitly configured levels.
void SetAllLevels(spdlog::level::level_enum level) {
  for (const LogCategoryEntry& row : GetAllCategories()) {
    if (row.logger) row.logger->set_level(level);
  }
}

// Reaches the category and its direct children only: a change to "gpu" applies to "gpu.shader",
// but not to a child of that one.
void SetRootLevel(LogCategoryId id, spdlog::level::level_enum level) {
  SetCategoryLevel(id, level);
  for (const LogCategoryEntry& row : GetAllCategories()) {
    if (row.parent == id && !row.explicit_level && row.logger) row.logger->set_level(level);
  }
}

void AddSink(spdlog::sink_ptr sink) {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  state.extra_sinks.push_back(sink);
  for (const LogCategoryEntry& row : state.rows) {
    if (row.logger) SinksOf(row).add_sink(sink);
  }
}

// The sink goes to this logger alone and is not remembered in `extra_sinks`. Before the category
// has a logger, the call has no effect.
void AddSink(LogCategoryId id, spdlog::sink_ptr sink) {
  std::lock_guard lock(State().mutex);
  if (const LogCategoryEntry* row = FindRow(id)) SinksOf(*row).add_sink(std::move(sink));
}

void RemoveSink(const spdlog::sink_ptr& sink) {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  std::erase(state.extra_sinks, sink);
  for (const LogCategoryEntry& row : state.rows) {
    if (row.logger) SinksOf(row).remove_sink(sink);
  }
}

void RemoveSink(LogCategoryId id, const spdlog::sink_ptr& sink) {
  std::lock_guard lock(State().mutex);
  if (const LogCategoryEntry* row = FindRow(id)) SinksOf(*row).remove_sink(sink);
}

// Null just removes the console. The new sink is stored so that categories registered later and
// SetConsolePattern use it.
void ReplaceConsoleSink(spdlog::sink_ptr sink) {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  for (const LogCategoryEntry& row : state.rows) {
    if (!row.logger) continue;
    if (state.console_sink) SinksOf(row).remove_sink(state.console_sink);
    if (sink) SinksOf(row).add_sink(sink);
  }
  state.console_sink = std::move(sink);
}

void SetConsolePattern(const std::string& pattern) {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  if (state.console_sink) state.console_sink->set_pattern(pattern);
}

void SetFilePattern(const std::string& pattern) {
  Logging& state = State();
  std::lock_guard lock(state.mutex);
  if (state.file_sink) state.file_sink->set_pattern(pattern);
}

// Refers to the live configuration, so a later InitLogging changes what the caller sees.
const LogConfig& LoggingConfig() { return State().config; }

namespace detail {

// Null means either no logger or a level that is switched off, so one test before WriteLog is
// enough.
spdlog::logger* EnabledLogger(LogCategoryId id, int level) {
  spdlog::logger* logger = GetLoggerRaw(id);
  return logger && logger->should_log(static_cast<spdlog::level::level_enum>(level)) ? logger
                                                                                     : nullptr;
}

void WriteLog(spdlog::logger& logger, int level, const LogSite& site, fmt::string_view format,
              fmt::format_args args) {
  // Hooks log in guest code, where a thread can be stopped. It would keep the sinks' locks.
  const thread::HostCodeScope host_code;
  // The text is finished before it reaches spdlog, which takes it as a plain string. Braces in it
  // are not read as a format again.
  fmt::memory_buffer text;
  fmt::vformat_to(fmt::appender(text), format, args);
  logger.log(spdlog::source_loc{site.file, site.line, site.function},
             static_cast<spdlog::level::level_enum>(level),
             spdlog::string_view_t(text.data(), text.size()));
}

void WriteFatal(const LogSite& site, fmt::string_view format, fmt::format_args args) {
  const thread::HostCodeScope host_code;
  const std::string message = fmt::vformat(format, args);
  if (const auto logger = GetLogger()) {
    // The message is passed as an argument, since braces in it would be taken for placeholders if
    // it were the format.
    WriteLog(*logger, spdlog::level::critical, site, "[FATAL] {}", fmt::make_format_args(message));
    // Flushed before FatalError is called, so that the record does not wait in a file buffer.
    logger->flush();
  }
  FatalError(message.c_str());
}

}  // namespace detail
}  // namespace qel
