#pragma once

#include <optional>
#include <string>
#include <string_view>

// The process's environment variables, as UTF-8.
namespace qel::platform::env {

// Empty when the variable is unset or holds no text.
std::optional<std::string> get(std::string_view name);
bool set(std::string_view name, std::string_view value);
bool unset(std::string_view name);

}  // namespace qel::platform::env
