#pragma once

#include <fmt/format.h>

#include <stdexcept>

namespace qel::graphics::dxbc {

// Thrown by the reader and the translator; TranslateToSpirv turns it into its error.
struct MalformedShader : std::runtime_error {
  template <typename... Args>
  explicit MalformedShader(fmt::format_string<Args...> format, Args&&... args)
      : std::runtime_error(fmt::format(format, std::forward<Args>(args)...)) {}
};

}  // namespace qel::graphics::dxbc
