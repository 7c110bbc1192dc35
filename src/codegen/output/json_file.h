#pragma once

#include <filesystem>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>

namespace qel::codegen {

// The object in a file that the recompiler wrote for its next run; null when there is none. Such a
// file is never worth a failure: a broken one is named in the log and counts as missing.
nlohmann::json ReadJsonObject(const std::filesystem::path& path, std::string_view description);

// Whether the object was written in that version of its format.
bool HasVersion(const nlohmann::json& object, int version);

// Keys are sorted, so equal content results in equal text.
std::string ToJsonText(const nlohmann::json& object);

}  // namespace qel::codegen
