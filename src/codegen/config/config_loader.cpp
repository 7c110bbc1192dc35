/*
 * Loads a configuration from a file or a ready table, follows its includes, and then checks the
 * result as a whole. A Loader walks the includes depth first and hands each table to ApplyToml
 * after the tables it includes, so the including file has the last word. FinalizeConfig runs once,
 * after a successful walk, because its checks compare entries that may come from different files.
 * A failed load returns false and leaves in the configuration whatever was merged before the
 * failure.
 */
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

// The first file has depth 0, so a chain may go 32 includes deep and the 33rd is refused.
constexpr int kMaxIncludeDepth = 32;

// The guest's heap works only when all of it is replaced.
constexpr const char* kHeapFunctions[] = {"RtlAllocateHeap", "RtlFreeHeap", "RtlSizeHeap",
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
  // Nothing is removed during a load, so a file can be read once per load, whichever way it is
  // reached. Canonical paths make two spellings of one file, or a link to it, count as the same.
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
  // Recorded before reading, so a file that fails to parse is listed too.
  config_.config_files.push_back(canonical.string());
  const auto table = ReadTomlFile(canonical);
  if (!table) {
    QEL_LOG_ERROR(log::codegen, "Failed to parse config file '{}': {}", path_to_utf8(canonical),
                  table.error());
    return false;
  }
  const std::string name = path_to_utf8(path.filename());
  QEL_LOG_DEBUG(log::codegen, "[config] loaded: {}", name);
  // Includes are resolved from the folder of the canonical path. For a file reached through a
  // link, that is the folder of the real file.
  return ApplyTable(*table, canonical.parent_path(), name, depth);
}

bool Loader::ApplyTable(const toml::table& table, const std::filesystem::path& folder,
                        std::string_view source, int depth) {
  // Includes must be applied before the table itself, since later values win. With includes a and
  // b the order is a, b, then this table: a threshold of 8 in b and 12 here ends as 12.
  if (const toml::array* includes = table["includes"].as_array()) {
    for (const toml::node& node : *includes) {
      const auto name = node.value<std::string>();
      if (!name) continue;
      // An absolute name replaces `folder` altogether, as the path operator does.
      const std::filesystem::path path = folder / to_path(*name);
      if (!std::filesystem::exists(path)) {
        QEL_LOG_ERROR(log::codegen, "[config] included file not found: {} (resolved from {})",
                      *name, source);
        return false;
      }
      // The first include that fails ends the whole load, and this table is then not applied.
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
  // `unique` removes equal neighbours only, so the sort must come first: 8, 4, 8 becomes 4, 8, 8
  // and then 4, 8.
  std::ranges::sort(handlers);
  handlers.erase(std::ranges::unique(handlers).begin(), handlers.end());

  if (config.file_path.empty()) {
    QEL_LOG_ERROR(log::codegen, "Missing required field: file_path ({})", place);
  }
  // Validation runs even without a file path, so that one load reports as many problems as
  // possible.
  const ConfigValidation validation = ValidateConfig(config);
  for (const std::string& warning : validation.warnings) {
    QEL_LOG_WARN(log::codegen, "[config] {} ({})", warning, place);
  }
  for (const std::string& error : validation.errors) {
    QEL_LOG_ERROR(log::codegen, "[config] {}", error);
  }
  // ValidateConfig merely warns about an empty `file_path`, so the test is repeated here to make
  // the load fail.
  return !config.file_path.empty() && validation.valid;
}

// The view points into `config` and holds while `routine_places` is unchanged. It is empty for a
// routine whose place was not recorded.
std::string_view PlaceOfRoutine(const RecompilerConfig& config, const std::string& name) {
  const auto place = config.routine_places.find(name);
  return place == config.routine_places.end() ? "" : std::string_view(place->second);
}

void CheckAlignment(const RecompilerConfig& config, std::vector<std::string>& errors) {
  const auto check = [&](std::string_view owner, u32 address, std::string_view place) {
    // Routines that are not set have address 0 and pass. 0x82000102 leaves a remainder of 2 and is
    // reported.
    if (address % 4 == 0) return;
    errors.push_back(
        fmt::format("{} address 0x{:08X} is not 4-byte aligned ({})", owner, address, place));
  };
  check("longjmp", config.longjmp_address, PlaceOfRoutine(config, "longjmp_address"));
  check("setjmp", config.setjmp_address, PlaceOfRoutine(config, "setjmp_address"));
  // Ordered copies, for a stable order of messages.
  for (const auto& [name, address] : std::map(config.qelcrt.begin(), config.qelcrt.end())) {
    check(fmt::format("qelcrt function '{}'", name), address, PlaceOfRoutine(config, name));
  }
  for (const auto& [address, function] : config.functions) {
    check("Function", address, function.place);
  }
  for (const auto& [address, hook] :
       std::map(config.midasm_hooks.begin(), config.midasm_hooks.end())) {
    check(fmt::format("Hook '{}'", hook.name), address, hook.place);
  }
}

// Pieces are inside other functions, so only functions without a parent are compared.
void CheckOverlaps(const RecompilerConfig& config, std::vector<std::string>& errors) {
  u32 previous = 0;
  u32 previous_size = 0;
  // The map is in ascending order, so comparing neighbours is enough to find out whether there is
  // an overlap: a function that reaches past its neighbour's start also overlaps that neighbour.
  for (const auto& [address, function] : config.functions) {
    if (function.parent != 0) continue;
    // 0x1000 with size 0x20 ends at 0x1020, so a function at 0x1010 is reported and one at 0x1020
    // is not. A function of unknown size counts as 0 bytes and never overlaps the next. The
    // initial zeros keep the first function from being reported.
    if (address < previous + previous_size) {
      errors.push_back(
          fmt::format("Overlapping boundaries: 0x{:08X}+0x{:X} overlaps 0x{:08X}+0x{:X} ({})",
                      previous, previous_size, address, function.sizeAt(address), function.place));
    }
    previous = address;
    previous_size = function.sizeAt(address);
  }
}

void CheckHeapFunctions(const RecompilerConfig& config, std::vector<std::string>& errors) {
  std::vector<std::string_view> missing;
  std::string_view place;
  for (const char* const name : kHeapFunctions) {
    if (config.qelcrt.contains(name)) {
      // Ends as the place of the last routine found, which gives the message a line to point to.
      place = PlaceOfRoutine(config, name);
    } else {
      missing.push_back(name);
    }
  }
  const std::size_t count = std::size(kHeapFunctions);
  // None or all of the group is fine. With two of the four present, the message says "2/4" and
  // names the other two.
  if (missing.empty() || missing.size() == count) return;
  errors.push_back(
      fmt::format("[qelcrt] {} group is incomplete ({}/{} specified), missing: {} ({})", "heap",
                  count - missing.size(), count, fmt::join(missing, ", "), place));
}

}  // namespace

bool LoadRecompilerConfig(RecompilerConfig& config, const std::filesystem::path& path) {
  // `config` is not reset, so values set by the caller act as the earliest layer. Finalizing is
  // skipped when loading fails.
  return Loader(config).LoadFile(path, 0) && FinalizeConfig(config, path_to_utf8(path));
}

bool LoadRecompilerConfigTable(RecompilerConfig& config, const toml::table& table,
                               const std::filesystem::path& folder, std::string_view source) {
  // The table itself is at depth 0 but is not added to `config_files`; the files it includes are.
  return Loader(config).ApplyTable(table, folder, source, 0) &&
         FinalizeConfig(config, PlaceOf(table, source));
}

ConfigValidation ValidateConfig(const RecompilerConfig& config) {
  ConfigValidation result;
  CheckAlignment(config, result.errors);
  CheckOverlaps(config, result.errors);
  CheckHeapFunctions(config, result.errors);
  if (config.file_path.empty()) result.warnings.push_back("file_path is empty");
  if (config.out_directory_path.empty()) result.warnings.push_back("out_directory_path is empty");
  // Warnings do not affect `valid`. Nothing is logged or changed here, so a configuration that was
  // not loaded from a file can be checked as well.
  result.valid = result.errors.empty();
  return result;
}

}  // namespace qel::codegen
