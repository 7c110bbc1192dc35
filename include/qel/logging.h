#pragma once

#include <fmt/core.h>
#include <qel/types.h>

// Writing log messages. Every source file and all generated code include this header, so it only
// forward-declares spdlog. Levels, sinks and files are set up through qel/log_config.h.

namespace spdlog {
class logger;
}

bool& FLAGS_log_noisy_storage_();

namespace qel {

// A named source of log messages: an index into the process-wide table of categories.
struct LogCategoryId {
  u16 index = 0;
  friend bool operator==(LogCategoryId, LogCategoryId) = default;
};

// Gives the category of that name, adding it on first use. Names are compared byte for byte.
LogCategoryId RegisterLogCategory(const char* name);

// The same for "parent.name".
LogCategoryId RegisterLogSubcategory(const char* name, LogCategoryId parent);

// The category's logger, or null for an unknown id. The first call of the process starts logging.
spdlog::logger* GetLoggerRaw(LogCategoryId id);

void FlushLogging();

// What a log statement takes as its category. Further categories are functions of the same form,
// which keep their id in a static.
namespace log {
LogCategoryId core();
LogCategoryId cpu();
LogCategoryId apu();
LogCategoryId gpu();
LogCategoryId fs();
LogCategoryId krnl();
LogCategoryId sys();
}  // namespace log

namespace detail {

struct LogSite {
  const char* file;
  int line;
  const char* function;
};

// The logger for a record of that level, or null when the level is disabled.
spdlog::logger* EnabledLogger(LogCategoryId id, int level);

void WriteLog(spdlog::logger& logger, int level, const LogSite& site, fmt::string_view format,
              fmt::format_args args);
[[noreturn]] void WriteFatal(const LogSite& site, fmt::string_view format, fmt::format_args args);

template <typename... Args>
[[gnu::cold]] void Log(spdlog::logger& logger, int level, const LogSite& site,
                       fmt::format_string<Args...> format, Args&&... args) {
  WriteLog(logger, level, site, format, fmt::make_format_args(args...));
}

template <typename... Args>
[[noreturn, gnu::cold]] void Fatal(const LogSite& site, fmt::format_string<Args...> format,
                                   Args&&... args) {
  WriteFatal(site, format, fmt::make_format_args(args...));
}

}  // namespace detail
}  // namespace qel

#define QEL_LOG_SITE_ \
  ::qel::detail::LogSite { __FILE__, __LINE__, __func__ }

// The arguments are evaluated only when the message is written. Levels have spdlog's numbers.
#define QEL_LOG_AT_(level, category, ...)                                                  \
  do {                                                                                     \
    if (::spdlog::logger* qel_logger_ = ::qel::detail::EnabledLogger(category(), level)) { \
      ::qel::detail::Log(*qel_logger_, level, QEL_LOG_SITE_, __VA_ARGS__);                 \
    }                                                                                      \
  } while (false)

// QEL_LOG_WARN(qel::log::krnl, "{} handles are still open", count);
#define QEL_LOG_TRACE(category, ...) QEL_LOG_AT_(0, category, __VA_ARGS__)
#define QEL_LOG_DEBUG(category, ...) QEL_LOG_AT_(1, category, __VA_ARGS__)
#define QEL_LOG_INFO(category, ...) QEL_LOG_AT_(2, category, __VA_ARGS__)
#define QEL_LOG_WARN(category, ...) QEL_LOG_AT_(3, category, __VA_ARGS__)
#define QEL_LOG_ERROR(category, ...) QEL_LOG_AT_(4, category, __VA_ARGS__)
#define QEL_LOG_CRITICAL(category, ...) QEL_LOG_AT_(5, category, __VA_ARGS__)

// For what happens many times a frame: written only when the variable log_noisy is set as well.
#define QEL_LOG_NOISY_TRACE(category, ...)                                \
  do {                                                                    \
    if (FLAGS_log_noisy_storage_()) QEL_LOG_TRACE(category, __VA_ARGS__); \
  } while (false)
#define QEL_LOG_NOISY_DEBUG(category, ...)                                \
  do {                                                                    \
    if (FLAGS_log_noisy_storage_()) QEL_LOG_DEBUG(category, __VA_ARGS__); \
  } while (false)

// The names that generated code uses.
#define QELLOG_WARN(...) QEL_LOG_WARN(::qel::log::core, __VA_ARGS__)
#define QELCPU_DEBUG(...) QEL_LOG_DEBUG(::qel::log::cpu, __VA_ARGS__)
#define QELCPU_WARN(...) QEL_LOG_WARN(::qel::log::cpu, __VA_ARGS__)

// Logs the message at the highest level, flushes the log and ends the process.
#define QEL_FATAL(...) ::qel::detail::Fatal(QEL_LOG_SITE_, __VA_ARGS__)
