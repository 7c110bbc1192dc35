#include "codegen/config/config_loader.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <qel/path.h>

#include <algorithm>
#include <map>
#include <set>
#include <system_error>

#include "codegen/config/config_keys.h"
#include "codegen/log.h"
#include "core/toml_file.h"

namespace qel::codegen {
namespace {

constexpr int kMaxIncludeDepth = 32;

// The guest's heap works only when all of it is replaced.
constexpr std::string_view kHeapFunctions[] = {"RtlAllocateHeap", "RtlFreeHeap", "RtlSizeHeap",
                                               "RtlReAllocateHeap"};

// One load, with all files that it reaches.
class Loader {
 public:
  explicit Loader(RecompilerConfig& config) : config_(config) {}

  bool LoadFile(const std::filesystem::path& path, int depth);
  bool ApplyTable(const toml::table& table, const std::filesystem::path& folder,
                  std::string_view source, int depth);

 private:
  RecompilerConfig& config_;
  std::set<std::filesystem::path> opened_;  // Canonical.
};

bool Loader::LoadFile(const std::filesystem::path& path, int depth) {
  if (depth > kMaxIncludeDepth) {
    QEL_LOG_ERROR(log::codegen, "[config] include depth exceeds maximum ({}) at: {}",
                  kMaxIncludeDepth, path_to_utf8(path));
    return false;
  }
  std::error_code error;
  const std::filesystem::path canonical = std::filesystem::canonical(path, error);
  if (error) {
    QEL_LOG_ERROR(log::codegen, "[config] cannot resolve path '{}': {}", path_to_utf8(path),
                  error.message());
    return false;
  }
  if (!opened_.insert(canonical).second) {
    QEL_LOG_ERROR(log::codegen, "[config] circular include detected: {}", path_to_utf8(canonical));
    return false;
  }
  config_.config_files.push_back(canonical.string());
  const auto table = ReadTomlFile(canonical);
  if (!table) {
    QEL_LOG_ERROR(log::codegen, "Failed to parse config file '{}': {}", path_to_utf8(canonical),
                  table.error());
    return false;
  }
  const std::string name = path_to_utf8(path.filename());
  QEL_LOG_DEBUG(log::codegen, "[config] loaded: {}", name);
  return ApplyTable(*table, canonical.parent_path(), name, depth);
}

bool Loader::ApplyTable(const toml::table& table, const std::filesystem::path& folder,
                        std::string_view source, int depth) {
  if (const toml::array* includes = table["includes"].as_array()) {
    for (const toml::node& node : *includes) {
      const auto name = node.value<std::string>();
      if (!name) continue;
      const std::filesystem::path path = folder / to_path(*name);
      if (!std::filesystem::exists(path)) {
        QEL_LOG_ERROR(log::codegen, "[config] included file not found: {} (resolved from {})",
                      *name, source);
        return false;
      }
      if (!LoadFile(path, depth + 1)) return false;
    }
  }
  ApplyToml(table, config_, source);
  return true;
}

// Completes a load. `place` is the configuration's position, for messages.
bool FinalizeConfig(RecompilerConfig& config, std::string_view place) {
  if (!config.functions.empty()) {
    const auto pieces =
        std::ranges::count_if(config.functions, [](const auto& f) { return f.second.parent != 0; });
    QEL_LOG_TRACE(log::codegen, "Loaded {} function configs ({} standalone, {} chunks)",
                  config.functions.size(), config.functions.size() - pieces, pieces);
  }
  std::vector<u32>& handlers = config.exception_handler_funcs;
  std::ranges::sort(handlers);
  handlers.erase(std::ranges::unique(handlers).begin(), handlers.end());

  if (config.file_path.empty()) {
    QEL_LOG_ERROR(log::codegen, "Missing required field: file_path ({})", place);
  }
  const ConfigValidation validation = ValidateConfig(config);
  for (const std::string& warning : validation.warnings) {
    QEL_LOG_WARN(log::codegen, "[config] {} ({})", warning, place);
  }
  for (const std::string& error : validation.errors) {
    QEL_LOG_ERROR(log::codegen, "[config] {} ({})", error, place);
  }
  return !config.file_path.empty() && validation.valid;
}

bool IsAligned(u32 address) { return address % 4 == 0; }

// Pieces are inside other functions, so only functions without a parent are compared.
void CheckOverlaps(const RecompilerConfig& config, std::vector<std::string>& errors) {
  u32 previous = 0;
  u32 previous_size = 0;
  for (const auto& [address, function] : config.functions) {
    if (function.parent != 0) continue;
    if (address < previous + previous_size) {
      errors.push_back(
          fmt::format("Overlapping boundaries: 0x{:08X}+0x{:X} overlaps 0x{:08X}+0x{:X}", previous,
                      previous_size, address, function.sizeAt(address)));
    }
    previous = address;
    previous_size = function.sizeAt(address);
  }
}

void CheckHeapFunctions(const RecompilerConfig& config, std::vector<std::string>& errors) {
  std::vector<std::string_view> missing;
  for (const std::string_view name : kHeapFunctions) {
    if (!config.qelcrt.contains(std::string(name))) missing.push_back(name);
  }
  const std::size_t count = std::size(kHeapFunctions);
  if (missing.empty() || missing.size() == count) return;
  errors.push_back(fmt::format("[qelcrt] {} group is incomplete ({}/{} specified), missing: {}",
                               "heap", count - missing.size(), count, fmt::join(missing, ", ")));
}

}  // namespace

bool LoadRecompilerConfig(RecompilerConfig& config, const std::filesystem::path& path) {
  return Loader(config).LoadFile(path, 0) && FinalizeConfig(config, path_to_utf8(path));
}

bool LoadRecompilerConfigTable(RecompilerConfig& config, const toml::table& table,
                               const std::filesystem::path& folder, std::string_view source) {
  return Loader(config).ApplyTable(table, folder, source, 0) &&
         FinalizeConfig(config, PlaceOf(table, source));
}

ConfigValidation ValidateConfig(const RecompilerConfig& config) {
  ConfigValidation result;
  const auto check_jump = [&](std::string_view name, u32 address) {
    if (IsAligned(address)) return;
    result.errors.push_back(
        fmt::format("{} address 0x{:08X} is not 4-byte aligned", name, address));
  };
  check_jump("longjmp", config.longjmp_address);
  check_jump("setjmp", config.setjmp_address);
  // An ordered copy, for a stable order of messages.
  for (const auto& [name, address] : std::map(config.qelcrt.begin(), config.qelcrt.end())) {
    if (IsAligned(address)) continue;
    result.errors.push_back(
        fmt::format("qelcrt function '{}' address 0x{:08X} is not 4-byte aligned", name, address));
  }
  for (const auto& [address, function] : config.functions) {
    if (IsAligned(address)) continue;
    result.errors.push_back(
        fmt::format("Function address 0x{:08X} is not 4-byte aligned", address));
  }
  for (const auto& [address, hook] :
       std::map(config.midasm_hooks.begin(), config.midasm_hooks.end())) {
    if (IsAligned(address)) continue;
    result.errors.push_back(
        fmt::format("Hook '{}' address 0x{:08X} is not 4-byte aligned", hook.name, address));
  }
  CheckOverlaps(config, result.errors);
  CheckHeapFunctions(config, result.errors);
  if (config.file_path.empty()) result.warnings.push_back("file_path is empty");
  if (config.out_directory_path.empty()) result.warnings.push_back("out_directory_path is empty");
  result.valid = result.errors.empty();
  return result;
}

}  // namespace qel::codegen
