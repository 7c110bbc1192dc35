#include <fmt/format.h>
#include <qel/filesystem/replace_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/string/utf8.h>

#include <fstream>
#include <set>

#include "core/cvar/registry.h"
#include "core/toml_file.h"

namespace qel::cvar {
namespace {

constexpr std::string_view kHeader = "# Auto-generated cvar configuration";

// Files that LoadConfig could not parse. They hold settings that are not in the registry, so saving
// must not overwrite them. Guarded by the registry's lock.
std::set<std::filesystem::path>& UnreadFiles() {
  static std::set<std::filesystem::path> files;
  return files;
}

std::optional<std::string> ToText(const toml::node& node) {
  if (const auto* value = node.as_boolean()) return value->get() ? "true" : "false";
  if (const auto* value = node.as_integer()) return fmt::format("{}", value->get());
  if (const auto* value = node.as_floating_point()) return fmt::format("{:f}", value->get());
  if (const auto* value = node.as_string()) return value->get();
  return {};
}

void ApplyValue(const std::string& name, const std::string& value) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  if (!registry.Find(name)) {
    registry.deferred[name].config = value;
    QEL_LOG_DEBUG(log::core, "Config: '{}' deferred (cvar not yet registered)", name);
    return;
  }
  switch (SetFlagFromSource(name, value, Source::Config)) {
    case SetResult::Applied:
      QEL_LOG_DEBUG(log::core, "Config: {} = {}", name, value);
      break;
    case SetResult::Ignored:
      QEL_LOG_DEBUG(log::core, "Config: {} ignored, already set by a higher-priority source", name);
      break;
    case SetResult::Error:
      QEL_LOG_WARN(log::core, "Config: invalid value for cvar '{}'", name);
      break;
  }
}

// Tables join their keys with "_": the key `level` of the table `log` sets log_level. The table
// [log.levels] names categories instead, see ParseCategoryLevelsFromConfig.
void ApplyTable(const toml::table& table, const std::string& prefix) {
  for (const auto& [key, node] : table) {
    const std::string name = prefix + std::string(key.str());
    if (const toml::table* inner = node.as_table()) {
      if (name != "log_levels") ApplyTable(*inner, name + "_");
    } else if (const auto value = ToText(node)) {
      ApplyValue(name, *value);
    } else {
      QEL_LOG_WARN(log::core, "Config: unsupported type for key '{}'", name);
    }
  }
}

// A TOML basic string. Text that is not UTF-8 would make the whole file unreadable.
std::string Quote(std::string_view text) {
  static constexpr std::string_view kEscaped = "\b\t\n\f\r\"\\";
  static constexpr std::string_view kLetters = "btnfr\"\\";
  std::string quoted = "\"";
  for (const char c : string::utf8_from_bytes(text)) {
    if (const std::size_t i = kEscaped.find(c); i != kEscaped.npos) {
      quoted += {'\\', kLetters[i]};
    } else if ((c >= 0 && c < 0x20) || c == 0x7F) {
      quoted += fmt::format("\\u{:04X}", static_cast<int>(c));
    } else {
      quoted += c;
    }
  }
  return quoted + '"';
}

template <typename Condition>
std::string SerializeWhere(Condition condition) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  std::string lines;
  for (const FlagEntry& flag : registry.flags) {
    if (!condition(flag)) continue;
    const std::string value = flag.format();
    if (value == flag.default_value) continue;
    // TOML's numbers end where the signed ones do.
    const bool quoted = flag.type == FlagType::String || flag.type == FlagType::UInt64;
    lines += fmt::format("{} = {}\n", flag.name, quoted ? Quote(value) : value);
  }
  return lines;
}

// Whether a save would write every line again, as far as its flag has changed. What the user added,
// such as comments, tables and names that no flag has in this run, is more than that.
bool HoldsOnlyFlags(const std::filesystem::path& path) {
  std::ifstream lines(path);
  for (std::string line; std::getline(lines, line);) {
    if (line != kHeader && !GetFlagInfo(line.substr(0, line.find(" = ")))) return false;
  }
  return true;
}

// Keeps a copy of what the user wrote as NAME.bak.
std::error_code KeepUserFile(const std::filesystem::path& path) {
  std::error_code error;
  if (HoldsOnlyFlags(path)) return error;
  std::filesystem::path kept = path;
  kept += ".bak";
  remove(kept, error);  // It may be write-protected.
  copy_file(path, kept, error);
  if (!error) QEL_LOG_INFO(log::core, "Your configuration is kept in {}", path_to_utf8(kept));
  return error;
}

// Sets a file that was never read aside as NAME.bad.
std::error_code KeepUnreadFile(const std::filesystem::path& path) {
  std::lock_guard lock(GetState().mutex);
  std::error_code error;
  if (!UnreadFiles().contains(path) || !exists(path, error)) return error;
  std::filesystem::path kept = path;
  kept += ".bad";
  rename(path, kept, error);
  if (!error) UnreadFiles().erase(path);
  return error;
}

}  // namespace

void LoadConfig(const std::filesystem::path& path) {
  const std::string name = path_to_utf8(path);
  std::error_code error;
  if (!exists(path, error) && !error) {
    QEL_LOG_DEBUG(log::core, "Config file not found: {}", name);
    return;
  }
  const auto config = ReadTomlFile(path);
  if (!config) {
    QEL_LOG_ERROR(log::core, "Failed to parse config {}: {}", name, config.error());
    std::lock_guard lock(GetState().mutex);
    UnreadFiles().insert(path);
    return;
  }
  ApplyTable(*config, "");
  QEL_LOG_DEBUG(log::core, "Loaded config from {}", name);
}

std::string SerializeToTOML() {
  return SerializeWhere([](const FlagEntry&) { return true; });
}

std::string SerializeToTOML(std::string_view category) {
  return SerializeWhere([&](const FlagEntry& flag) { return flag.category == category; });
}

void SaveConfig(const std::filesystem::path& path) {
  const std::string name = path_to_utf8(path);
  const std::string text = SerializeToTOML();
  std::error_code error;
  if (text.empty() && !exists(path, error)) {
    QEL_LOG_DEBUG(log::core, "SaveConfig: no modified flags to save");
    return;
  }
  error = KeepUnreadFile(path);
  if (!error) error = KeepUserFile(path);
  if (error) {
    QEL_LOG_ERROR(log::core, "SaveConfig: {}: {}", name, error.message());
    return;
  }
  filesystem::ReplaceFailure failure;
  error = filesystem::ReplaceFile(path, fmt::format("{}\n{}", kHeader, text), &failure);
  if (!error) {
    QEL_LOG_INFO(log::core, "Saved config to {}", name);
  } else if (failure.is_open_failure()) {
    QEL_LOG_ERROR(log::core, "SaveConfig: failed to open {}: {}", name, error.message());
  } else {
    QEL_LOG_ERROR(log::core, "SaveConfig: {}: {}", name, error.message());
  }
}

}  // namespace qel::cvar
