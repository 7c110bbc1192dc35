#include "codegen/host_path.h"

#include <qel/filesystem/host_file.h>
#include <qel/path.h>
#include <qel/string/utf8.h>

#include <optional>
#include <string>
#include <system_error>

namespace qel::codegen {
namespace {

using std::filesystem::path;

// Follows the components from `part` on below the folder. Of several spellings one may lead
// further than another.
std::optional<path> Follow(const path& folder, path::iterator part, path::iterator end) {
  if (part == end) return folder;
  const path exact = folder / *part;
  const path::iterator next = std::next(part);
  std::error_code error;
  if (std::filesystem::exists(exact, error)) {
    if (auto found = Follow(exact, next, end)) return found;
  }
  const std::string name = path_to_utf8(*part);
  for (const auto& entry : filesystem::ListFiles(folder.empty() ? "." : folder)) {
    if (entry.name == *part || !string::utf8_equal_case(path_to_utf8(entry.name), name)) continue;
    if (auto found = Follow(folder / entry.name, next, end)) return found;
  }
  return {};
}

}  // namespace

path ResolveHostPath(const path& path) {
  return Follow({}, path.begin(), path.end()).value_or(path);
}

}  // namespace qel::codegen
