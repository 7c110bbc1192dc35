#include "codegen/project/manifest.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <qel/filesystem/host_file.h>
#include <qel/filesystem/replace_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/string/utf8.h>
#include <qel/system/user_module.h>

#include <algorithm>
#include <sstream>
#include <system_error>

#include "codegen/config/config_keys.h"
#include "codegen/config/config_loader.h"
#include "codegen/output/escape.h"
#include "core/toml_file.h"

namespace qel::codegen {
namespace {

std::optional<std::string> NonEmptyText(const toml::table& table, std::string_view key) {
  auto text = table[key].value<std::string>();
  return text && !text->empty() ? text : std::nullopt;
}

bool LoadModuleConfig(const ManifestConfig& manifest, const toml::table& table,
                      RecompilerConfig& config) {
  config.project_name = manifest.name;
  return LoadRecompilerConfigTable(config, table, manifest.manifest_dir,
                                   path_to_utf8(manifest.manifest_path.filename()));
}

// Adds one entry of [[modules]].
bool AddModule(ManifestConfig& manifest, const toml::node& node) {
  const std::size_t index = manifest.modules.size();
  const std::string place = PlaceOf(node, path_to_utf8(manifest.manifest_path));
  const toml::table* table = node.as_table();
  if (!table) {
    QEL_LOG_ERROR(log::core, "Manifest [[modules]] entry #{} is not a table ({})", index, place);
    return false;
  }
  ModuleEntry module;
  if (!LoadModuleConfig(manifest, *table, module.config)) return false;
  const auto guest_path = NonEmptyText(*table, "guest_path");
  if (!guest_path) {
    QEL_LOG_ERROR(log::core, "Manifest [[modules]] entry #{} missing guest_path ({})", index,
                  place);
    return false;
  }
  module.guest_path = NormalizeModuleGuestPath(*guest_path, manifest.name);
  if (std::ranges::count(manifest.modules, module.guest_path, &ModuleEntry::guest_path) != 0) {
    QEL_LOG_ERROR(log::core, "Manifest [[modules]] duplicate guest_path '{}' (entry #{}) ({})",
                  module.guest_path, index, place);
    return false;
  }
  manifest.modules.push_back(std::move(module));
  return true;
}

std::string_view TrimLeft(std::string_view line) {
  return line.substr(std::min(line.find_first_not_of(" \t"), line.size()));
}

// The name in a table's header line, or nothing for other lines.
std::optional<std::string_view> HeaderName(std::string_view line) {
  line = TrimLeft(line);
  const std::size_t end = line.find(']');
  if (!line.starts_with('[') || end == line.npos) return {};
  return line.substr(1, end - 1);
}

bool SetsKey(std::string_view line, std::string_view key) {
  line = TrimLeft(line);
  return line.starts_with(key) && TrimLeft(line.substr(key.size())).starts_with('=');
}

// Puts the version into [project], where it replaces an earlier one.
void StampLines(std::vector<std::string>& lines, std::string_view version) {
  std::string stamp = fmt::format("sdk_version = \"{}\"", version);
  std::size_t header = lines.size();
  std::size_t key = lines.size();
  bool in_project = false;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    if (const auto name = HeaderName(lines[i])) {
      in_project = *name == "project";
      if (in_project) {
        header = i;
        key = lines.size();
      }
    } else if (in_project && key == lines.size() && SetsKey(lines[i], "sdk_version")) {
      key = i;
    }
  }
  if (key != lines.size()) {
    lines[key] = std::move(stamp);
  } else if (header != lines.size()) {
    lines.insert(lines.begin() + header + 1, std::move(stamp));
  } else {
    if (!lines.empty() && !lines.back().empty()) lines.emplace_back();
    lines.emplace_back("[project]");
    lines.push_back(std::move(stamp));
  }
}

}  // namespace

std::optional<ManifestConfig> ManifestConfig::Load(const std::filesystem::path& path) {
  const std::string name = path_to_utf8(path);
  const auto root = ReadTomlFile(path);
  if (!root) {
    QEL_LOG_ERROR(log::core, "Failed to parse manifest {}: {}", name, root.error());
    return {};
  }
  const toml::table* project = (*root)["project"].as_table();
  if (!project) {
    QEL_LOG_ERROR(log::core, "Manifest missing [project] section: {}", name);
    return {};
  }
  const auto project_name = NonEmptyText(*project, "name");
  if (!project_name) {
    QEL_LOG_ERROR(log::core, "Manifest missing [project].name: {}", name);
    return {};
  }
  if (!IsIdentifier(*project_name)) {
    QEL_LOG_ERROR(log::core,
                  "Manifest [project].name '{}' is not a valid identifier (letters, digits, "
                  "underscore; must not start with a digit): {}",
                  *project_name, name);
    return {};
  }
  ManifestConfig manifest{
      .name = *project_name,
      .sdk_version = NonEmptyText(*project, "sdk_version"),
      .manifest_path = path,
      .game_root = NonEmptyText(*project, "game_root"),
      .manifest_dir = path.parent_path(),
  };
  const toml::table* entrypoint = (*root)["entrypoint"].as_table();
  if (!entrypoint) {
    QEL_LOG_ERROR(log::core, "Manifest missing [entrypoint] section: {}", name);
    return {};
  }
  if (!LoadModuleConfig(manifest, *entrypoint, manifest.entrypoint.config)) return {};
  if (const toml::array* modules = (*root)["modules"].as_array()) {
    for (const toml::node& node : *modules) {
      if (!AddModule(manifest, node)) return {};
    }
  }
  return manifest;
}

bool ManifestConfig::IsManifest(const std::filesystem::path& path) {
  const auto root = ReadTomlFile(path);
  return root && root->contains("project");
}

bool ManifestConfig::WriteSdkVersionStamp(const std::filesystem::path& path,
                                          std::string_view version) {
  const auto text = filesystem::ReadFileBytes(path);
  if (!text) {
    QEL_LOG_ERROR(log::core, "Failed to open manifest for stamping: {}", path_to_utf8(path));
    return false;
  }
  std::vector<std::string> lines;
  std::istringstream stream(*text);
  for (std::string line; std::getline(stream, line);) {
    if (line.ends_with('\r')) line.pop_back();
    lines.push_back(std::move(line));
  }
  StampLines(lines, version);
  const std::string stamped = fmt::format("{}\n", fmt::join(lines, "\n"));
  if (stamped == *text) return true;
  const auto replaced = ReplaceManifestText(path, stamped);
  if (!replaced) QEL_LOG_ERROR(log::core, "{}", replaced.error());
  return replaced.has_value();
}

std::string NormalizeModuleGuestPath(std::string_view guest_path, std::string_view project_name) {
  std::string path = system::NormalizeGuestPath(guest_path);
  const std::string prefix = string::utf8_lower_ascii(project_name) + "/assets/";
  if (!project_name.empty() && path.starts_with(prefix)) path.erase(0, prefix.size());
  return path;
}

std::expected<void, std::string> ReplaceManifestText(const std::filesystem::path& path,
                                                     std::string_view text) {
  const std::string name = path_to_utf8(path);
  try {
    static_cast<void>(toml::parse(text));
  } catch (const toml::parse_error& error) {
    return std::unexpected(
        fmt::format("Failed while writing manifest {}: {}", name, error.description()));
  }
  filesystem::ReplaceFailure failure;
  const std::error_code error = filesystem::ReplaceFile(path, text, &failure);
  if (!error) return {};
  using enum filesystem::ReplaceFailure::Step;
  const std::string temporary = path_to_utf8(failure.temporary);
  const std::string reason = error.message();
  switch (failure.step) {
    case kCheckTarget:
      break;
    case kOpenTemporary:
      return std::unexpected(
          fmt::format("Failed to open manifest tmp for writing: {}: {}", temporary, reason));
    case kWriteTemporary:
      return std::unexpected(
          fmt::format("Failed while writing manifest tmp: {}: {}", temporary, reason));
    case kRename:
      return std::unexpected(
          fmt::format("Failed to rename manifest tmp into place: {}: {}", name, reason));
  }
  return std::unexpected(fmt::format("Failed while writing manifest {}: {}", name, reason));
}

}  // namespace qel::codegen
