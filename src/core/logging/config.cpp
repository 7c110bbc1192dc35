#include <qel/cvar.h>
#include <qel/log_config.h>
#include <qel/path.h>
#include <qel/platform/env.h>

#include <algorithm>

#include "core/toml_file.h"

using qel::cvar::Lifecycle;

QEL_DEFINE_FLAG(std::string, log_level, "info", "Log",
                "Global log level: trace, debug, info, warn, error, critical, off")
    .allowed({"trace", "debug", "info", "warn", "error", "critical", "off"});
QEL_DEFINE_FLAG(std::string, log_file, "", "Log", "Log file path (empty = auto sequential naming)");
QEL_DEFINE_FLAG(bool, log_verbose, false, "Log", "Enable verbose logging (sets level to trace)")
    .debug_only();
QEL_DEFINE_FLAG(bool, log_noisy, false, "Log", "Enable noisy/high-frequency log macros");
QEL_DEFINE_FLAG(int32_t, log_flush_interval, 0, "Log",
                "Periodic flush interval in seconds (0 = off)")
    .range(0, 60)
    .lifecycle(Lifecycle::InitOnly);

namespace qel {
namespace {

constexpr struct {
  std::string_view name;
  spdlog::level::level_enum level;
} kLevels[] = {
    {"trace", spdlog::level::trace},  {"debug", spdlog::level::debug},
    {"info", spdlog::level::info},    {"warn", spdlog::level::warn},
    {"warning", spdlog::level::warn}, {"error", spdlog::level::err},
    {"err", spdlog::level::err},      {"critical", spdlog::level::critical},
    {"off", spdlog::level::off},
};

// An invalid QEL_LOG_LEVEL still overrides SPDLOG_LEVEL.
std::optional<spdlog::level::level_enum> LevelFromEnvironment() {
  for (const char* variable : {"QEL_LOG_LEVEL", "SPDLOG_LEVEL"}) {
    if (const auto text = platform::env::get(variable)) return ParseLogLevel(*text);
  }
  return {};
}

void ApplyLevelToRoots(std::string_view, std::string_view text) {
  const auto level = ParseLogLevel(std::string(text));
  if (!level) return;
  const auto rows = GetAllCategories();
  for (std::size_t i = 0; i < rows.size(); ++i) {
    if (!rows[i].parent && !rows[i].explicit_level) SetRootLevel({static_cast<u16>(i)}, *level);
  }
}

}  // namespace

std::optional<spdlog::level::level_enum> ParseLogLevel(const std::string& text) {
  const auto equal = [](char a, char b) { return std::tolower(static_cast<u8>(a)) == b; };
  for (const auto& [name, level] : kLevels) {
    if (std::ranges::equal(text, name, equal)) return level;
  }
  return {};
}

spdlog::level::level_enum ParseLogLevelOr(const std::string& text,
                                          spdlog::level::level_enum fallback) {
  return ParseLogLevel(text).value_or(fallback);
}

LogConfig BuildLogConfig(const std::string& level,
                         const std::map<std::string, std::string>& category_levels) {
  LogConfig config;
  config.level = ParseLogLevelOr(level, LevelFromEnvironment().value_or(config.level));
  for (const auto& [category, text] : category_levels) {
    if (const auto parsed = ParseLogLevel(text)) config.category_levels[category] = *parsed;
  }
  return config;
}

void ApplyLogCvarOverrides(LogConfig& config) {
  if (cvar::HasNonDefaultValue("log_file")) {
    config.log_file = to_path(FLAGS_log_file_storage_());
  }
  if (cvar::HasNonDefaultValue("log_flush_interval")) {
    config.flush_interval = FLAGS_log_flush_interval_storage_();
  }
}

std::map<std::string, std::string> ParseCategoryLevelsFromConfig(
    const std::filesystem::path& file) {
  std::map<std::string, std::string> levels;
  const auto config = ReadTomlFile(file);
  if (!config) return levels;
  if (const toml::table* table = config->at_path("log.levels").as_table()) {
    for (const auto& [category, level] : *table) {
      if (const auto text = level.value_exact<std::string>()) {
        levels.emplace(category.str(), *text);
      }
    }
  }
  return levels;
}

void RegisterLogLevelCallback() { cvar::RegisterChangeCallback("log_level", ApplyLevelToRoots); }

}  // namespace qel
