#pragma once

#include <span>
#include <string_view>

namespace qel::codegen {

// A file of the templates folder as the build put it into the program, by its path without ending.
struct EmbeddedTemplate {
  std::string_view id;
  std::string_view text;
};

// In order of their ids.
extern const std::span<const EmbeddedTemplate> kEmbeddedTemplates;
// Text that several templates include and that is no template by itself.
extern const std::span<const EmbeddedTemplate> kSharedTexts;

}  // namespace qel::codegen
