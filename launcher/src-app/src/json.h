#pragma once

#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>

namespace orrun {

using Json = nlohmann::ordered_json;

// Throws Error for malformed text, and for an object that has a field twice.
Json parse_json(std::string_view text);
// Compact unless `indent` is given. Bytes that are not UTF-8, as in a file name, become U+FFFD.
std::string to_json_text(const Json& value, int indent = -1);

}  // namespace orrun
