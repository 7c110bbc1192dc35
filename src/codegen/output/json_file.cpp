#include "codegen/output/json_file.h"

#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>

#include <nlohmann/json.hpp>
#include <optional>

#include "codegen/log.h"

namespace qel::codegen {

using nlohmann::json;

json ReadJsonObject(const std::filesystem::path& path, std::string_view description) {
  const std::optional<std::string> text = filesystem::ReadFileBytes(path);
  if (!text) return nullptr;
  json object = json::parse(*text, nullptr, false);
  if (object.is_object()) return object;
  QEL_LOG_WARN(log::codegen, "Ignoring malformed {}: {}", description, path_to_utf8(path));
  return nullptr;
}

bool HasVersion(const json& object, int version) {
  const auto found = object.find("version");
  return found != object.end() && found->is_number_integer() && *found == version;
}

std::string ToJsonText(const json& object) {
  return object.dump(2, ' ', false, json::error_handler_t::replace) + "\n";
}

}  // namespace qel::codegen
