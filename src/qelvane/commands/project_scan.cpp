/*
 * Keeps a project in step with what is generated for it. One function renders the project's CMake
 * glue and writes it if the text on disk differs; the other walks a source folder and reports each
 * line that includes a deleted header. The two don't call each other: the first changes the
 * project, while the second only reads it and leaves the reaction to its caller.
 */
#include "qelvane/commands/project_scan.h"

#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/string/utf8.h>

#include <algorithm>
#include <fstream>
#include <nlohmann/json.hpp>
#include <regex>
#include <system_error>
#include <tuple>

#include "codegen/output/escape.h"
#include "codegen/templates/template_registry.h"
#include "qelvane/commands/template_utils.h"

namespace qelvane::cli {
namespace {

namespace fs = std::filesystem;

// No include is longer, and std::regex overflows the stack on lines of some 80,000 characters.
constexpr std::size_t kMaxLineLength = 4096;

// The extension is lowered first, so "Main.CPP" counts as well. A file without an extension gives
// an empty string, which is not in the list.
bool IsCppSource(const fs::path& file) {
  const std::string extension = qel::string::utf8_lower_ascii(qel::path_to_utf8(file.extension()));
  constexpr const char* kExtensions[] = {".cpp", ".cc",  ".cxx", ".c",  ".h",
                                         ".hh",  ".hpp", ".hxx", ".inl"};
  return std::ranges::find(kExtensions, extension) != std::end(kExtensions);
}

}  // namespace

bool RefreshGeneratedGlue(const fs::path& project_root, std::string_view name,
                          std::string_view sdk_version, std::string_view entrypoint_out_dir) {
  // The variants drop separators: "my-app" gives the original "myapp", which would not match the
  // project's files. Hence the original is set again below.
  NameVariants names = make_name_variants(name);
  // A manifest's name may hold characters that new projects do not get, and its files have it so.
  names.original = name;
  const std::string text = qel::codegen::TemplateRegistry().render(
      "init/qelvane_cmake",
      nlohmann::json{{"names", name_variants_json(names)},
                     {"sdk_version", sdk_version},
                     {"entrypoint_out_dir", qel::codegen::EscapeForCMake(entrypoint_out_dir)}});
  const fs::path path = project_root / "generated/qelvane.cmake";
  // A missing file compares unequal to any text and is thus written. Equal text leaves the file
  // and its timestamp alone, so that a build sees no change.
  if (qel::filesystem::ReadFileBytes(path) == text) return false;
  std::error_code ignored;  // Writing the file reports it.
  fs::create_directories(path.parent_path(), ignored);
  if (write_file_atomic(path, text)) return true;
  QEL_LOG_ERROR(qel::log::core, "Failed to regenerate {}", qel::path_to_utf8(path));
  return false;
}

std::vector<StaleInclude> FindStaleIncludes(const fs::path& folder,
                                            const std::set<std::string>& deleted_headers) {
  if (!fs::is_directory(folder)) return {};
  std::set<std::string> deleted;
  for (const std::string& name : deleted_headers) {
    deleted.insert(qel::string::utf8_lower_ascii(name));
  }
  static const std::regex include(R"(^\s*#\s*include\s*[<"]([^>"]+)[>"])");
  std::vector<StaleInclude> found;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file() || !IsCppSource(entry.path())) continue;
    std::ifstream file(entry.path());
    std::string line;
    for (std::size_t number = 1; std::getline(file, line); ++number) {
      std::smatch match;
      if (line.size() > kMaxLineLength || !std::regex_search(line, match, include)) continue;
      const std::string target = match[1];
      // Without a slash, find_last_of gives npos, and npos + 1 wraps to 0, which keeps the whole
      // target. "gen/init.h" becomes "init.h".
      const std::string name = target.substr(target.find_last_of("/\\") + 1);
      if (deleted.contains(qel::string::utf8_lower_ascii(name))) {
        found.push_back({entry.path(), number, target});
      }
    }
  }
  // A directory iterator promises no order, so sorting is what makes the result the same on each
  // run.
  std::ranges::sort(found, {},
                    [](const StaleInclude& hit) { return std::tie(hit.file, hit.line); });
  return found;
}

}  // namespace qelvane::cli
