/*
 * Reads and changes environment variables; the views are copied because the system needs
 * terminated strings.
 */
#include <qel/platform/env.h>

#include <cstdlib>

namespace qel::platform::env {

std::optional<std::string> get(std::string_view name) {
  const char* value = std::getenv(std::string(name).c_str());
  // An empty variable counts as unset, so callers fall back as if it were missing.
  if (!value || !*value) return std::nullopt;
  return value;
}

bool set(std::string_view name, std::string_view value) {
  return ::setenv(std::string(name).c_str(), std::string(value).c_str(), 1) == 0;
}

bool unset(std::string_view name) { return ::unsetenv(std::string(name).c_str()) == 0; }

}  // namespace qel::platform::env
