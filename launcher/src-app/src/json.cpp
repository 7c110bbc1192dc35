/*
 * Parses JSON strictly, refusing repeated fields, and writes it back as text.
 */
#include "json.h"

#include <nlohmann/json.hpp>
#include <set>
#include <vector>

#include "error.h"

namespace orrun {

Json parse_json(std::string_view text) {
  std::vector<std::set<std::string>> open_objects;
  const auto refuse_duplicates = [&](int, Json::parse_event_t event, Json& parsed) {
    using enum Json::parse_event_t;
    if (event == object_start) open_objects.emplace_back();
    if (event == object_end) open_objects.pop_back();
    // Each open object has its own set, so {"a":{"a":1}} passes and {"a":1,"a":2} throws.
    if (event == key && !open_objects.back().insert(parsed.get<std::string>()).second) {
      throw Error("duplicate field " + to_json_text(parsed));
    }
    return true;
  };
  try {
    return Json::parse(text, refuse_duplicates);
  } catch (const Json::exception& error) {
    throw Error(error.what());
  }
}

std::string to_json_text(const Json& value, int indent) {
  // Invalid UTF-8 is replaced instead of throwing, so error texts can be built from it.
  return value.dump(indent, ' ', false, Json::error_handler_t::replace);
}

}  // namespace orrun
