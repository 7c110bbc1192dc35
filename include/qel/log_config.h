#pragma once

#include <qel/cvar.h>
#include <qel/logging.h>
#include <spdlog/common.h>

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

QEL_DECLARE_FLAG(bool, log_verbose);
QEL_DECLARE_FLAG(std::string, log_level);

// The configuration of logging. A program calls, in this order: InitLoggingEarly (or just logs),
// the configuration variables' own start-up, BuildLogConfig and ApplyLogCvarOverrides, InitLogging,
// RegisterLogLevelCallback. Until InitLogging, warnings and errors are written to standard error,
// and everything from level info up is buffered for the log file.

namespace qel {

struct LogConfig {
  // The level of every category that category_levels does not name.
  spdlog::level::level_enum level = spdlog::level::info;
  bool console = false;
  // When empty and app_name is set, the next free "APP_NAME_001.log" of log_dir is written.
  std::filesystem::path log_file;
  std::string console_pattern = "[%^%l%$] [%n] [t%t] %v";
  std::string file_pattern = "[%Y-%m-%d %H:%M:%S.%e] [%l] [%n] [t%t] %v";
  // A record of this level or above is flushed to the disk at once.
  spdlog::level::level_enum flush_level = spdlog::level::info;
  std::map<std::string, spdlog::level::level_enum> category_levels;
  std::vector<spdlog::sink_ptr> sinks;
  std::map<std::string, std::vector<spdlog::sink_ptr>> category_sinks;
  // The categories of category_sinks write to nothing else.
  bool category_sinks_only = false;
  std::string app_name;
  // "logs" in the working directory when empty.
  std::filesystem::path log_dir;
  // While the numbered logs exceed this total size, the oldest are deleted; 0 keeps all.
  u64 max_total_log_bytes = 0;
  // Seconds between flushes in the background; 0 or less means none.
  i64 flush_interval = 0;
  // What one run may add to its log file. Lines from the middle are removed beyond that; 0 keeps
  // all.
  u64 max_log_bytes = 0;
};

// A row of the table of categories; its index is the category's id. Rows are only appended, and
// never move.
struct LogCategoryEntry {
  std::string name;
  // Null until logging has started.
  std::shared_ptr<spdlog::logger> logger;
  std::optional<LogCategoryId> parent;
  // The level is set by LogConfig::category_levels, so changes of the general level do not affect
  // it.
  bool explicit_level = false;
};

void InitLoggingEarly();

// Opens the sinks and sets every category's level. Further calls only change levels. Throws
// spdlog::spdlog_ex when the log file cannot be opened.
void InitLogging(const LogConfig& config);
void InitLogging(std::filesystem::path log_file, spdlog::level::level_enum level);

// Flushes and closes all sinks and removes all categories: earlier ids are invalid until their
// names are registered again.
void ShutdownLogging();

std::optional<LogCategoryId> FindCategory(const std::string& name);
std::span<const LogCategoryEntry> GetAllCategories();

std::shared_ptr<spdlog::logger> GetLogger(LogCategoryId id);
std::shared_ptr<spdlog::logger> GetLogger();

void SetCategoryLevel(LogCategoryId id, spdlog::level::level_enum level);
void SetAllLevels(spdlog::level::level_enum level);
// Also sets the direct subcategories that have no explicit level.
void SetRootLevel(LogCategoryId id, spdlog::level::level_enum level);

// Without a category: every category, those of the future included.
void AddSink(spdlog::sink_ptr sink);
void AddSink(LogCategoryId id, spdlog::sink_ptr sink);
void RemoveSink(const spdlog::sink_ptr& sink);
void RemoveSink(LogCategoryId id, const spdlog::sink_ptr& sink);
// Null leaves the console without messages.
void ReplaceConsoleSink(spdlog::sink_ptr sink);
void SetConsolePattern(const std::string& pattern);
void SetFilePattern(const std::string& pattern);

// The active configuration.
const LogConfig& LoggingConfig();

// "trace", "debug", "info", "warn" or "warning", "error" or "err", "critical", "off", in any case.
std::optional<spdlog::level::level_enum> ParseLogLevel(const std::string& text);
spdlog::level::level_enum ParseLogLevelOr(const std::string& text,
                                          spdlog::level::level_enum fallback);

// A valid `level` decides, else QEL_LOG_LEVEL, else SPDLOG_LEVEL. Category levels that are no level
// names are left out.
LogConfig BuildLogConfig(const std::string& level,
                         const std::map<std::string, std::string>& category_levels);

// Takes over the variables log_file and log_flush_interval where they have been changed.
void ApplyLogCvarOverrides(LogConfig& config);

// The table [log.levels] of a TOML file: category to level name. Empty when the file cannot be
// read.
std::map<std::string, std::string> ParseCategoryLevelsFromConfig(const std::filesystem::path& file);

// From now on a change of the variable log_level takes effect at once.
void RegisterLogLevelCallback();

}  // namespace qel
