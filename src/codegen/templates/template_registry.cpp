/*
 * Renders templates by id with inja, from text that is built into the program or from files that
 * replace it. loadOverrides fills one map of parsed templates; render looks there first, and
 * otherwise parses the built-in text once and keeps it in a second map. Includes are looked up in
 * the built-in text only. Exceptions from parsing and rendering pass through Guarded, which turns
 * them into a TemplateError with the template's id and source.
 */
#include "codegen/templates/template_registry.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/hash.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/types.h>

#include <algorithm>
#include <inja/inja.hpp>
#include <optional>
#include <unordered_map>

#include "codegen/log.h"
#include "codegen/templates/embedded_templates.h"

namespace qel::codegen {
namespace {

constexpr std::string_view kExtension = ".inja";
constexpr std::string_view kEmbedded = "embedded";

std::optional<std::string_view> Find(std::span<const EmbeddedTemplate> templates,
                                     std::string_view id) {
  const auto found = std::ranges::find(templates, id, &EmbeddedTemplate::id);
  return found == templates.end() ? std::nullopt : std::optional(found->text);
}

// Runs an operation on a template and converts its exceptions to TemplateError.
template <typename Operation>
auto Guarded(std::string_view id, std::string_view source, Operation operation) {
  // TemplateError is itself a std::runtime_error, so its handler has to stand before the one for
  // std::exception.
  try {
    return operation();
  } catch (const TemplateError& error) {
    // Of an include. Its own name says enough, unless a text from outside asks for it.
    if (source == kEmbedded) throw;
    // The include's message is nested in that of the text which asks for it: "[my.inja] template
    // 'a': [embedded] template 'b': include not found in embedded registry".
    throw TemplateError(id, error.what(), source);
  } catch (const nlohmann::json::exception& error) {
    throw TemplateError(id, fmt::format("JSON parse error: {}", error.what()), source);
  } catch (const std::exception& error) {
    throw TemplateError(id, error.what(), source);
  }
}

}  // namespace

TemplateError::TemplateError(std::string_view template_id, std::string_view message,
                             std::string_view source)
    : std::runtime_error(fmt::format("[{}] template '{}': {}", source, template_id, message)),
      template_id(template_id),
      source(source) {}

struct TemplateRegistry::Impl {
  inja::Environment environment;
  // By id, without the file extension. An override wins even over a built-in template that was
  // already parsed, as Get looks here first.
  std::unordered_map<std::string, inja::Template> overrides;
  std::unordered_map<std::string, inja::Template> parsed;  // Of the built-in ones used so far.

  Impl() {
    // A reference to a CMake variable, whose own syntax would be hard to read among the template's.
    environment.add_callback("cmake_var", 1, [](inja::Arguments& arguments) {
      // Doubled braces in a format string stand for single ones, so "NAME" gives "${NAME}".
      return fmt::format("${{{}}}", arguments[0]->get<std::string>());
    });
    environment.add_callback("hex", 1, [](inja::Arguments& arguments) {
      return fmt::format("0x{:X}", arguments[0]->get<u64>());
    });
    environment.set_search_included_templates_in_files(false);
    environment.set_include_callback(
        [this](const std::filesystem::path&, const std::string& name) { return Include(name); });
  }

  inja::Template Include(std::string_view name) {
    std::string_view id = name;
    // An include may be written with or without the ending: "a/b.inja" and "a/b" are the same.
    // Shared texts are found only here and not by Get, so they cannot be rendered by id.
    if (id.size() > kExtension.size() && id.ends_with(kExtension)) {
      id.remove_suffix(kExtension.size());
    }
    std::optional<std::string_view> text = Find(kEmbeddedTemplates, id);
    if (!text) text = Find(kSharedTexts, id);
    if (!text) throw TemplateError(name, "include not found in embedded registry", kEmbedded);
    return environment.parse(*text);
  }

  const inja::Template& Get(const std::string& id) {
    if (const auto found = overrides.find(id); found != overrides.end()) return found->second;
    if (const auto found = parsed.find(id); found != parsed.end()) return found->second;
    const std::optional<std::string_view> text = Find(kEmbeddedTemplates, id);
    if (!text) throw TemplateError(id, "no template registered with this ID", kEmbedded);
    // Parsing comes before the insertion, so a failure stores nothing. The reference stays valid
    // as the map grows, because an unordered_map does not move its elements.
    return parsed.emplace(id, environment.parse(*text)).first->second;
  }
};

TemplateRegistry::TemplateRegistry() : impl_(std::make_unique<Impl>()) {}
TemplateRegistry::~TemplateRegistry() = default;
// A move hands over the pointer while Impl stays at its address, which the include callback has
// captured. The registry moved from has no Impl and cannot render until it is assigned another.
TemplateRegistry::TemplateRegistry(TemplateRegistry&&) noexcept = default;
TemplateRegistry& TemplateRegistry::operator=(TemplateRegistry&&) noexcept = default;

void TemplateRegistry::loadOverrides(const std::filesystem::path& folder) {
  if (!std::filesystem::exists(folder)) {
    QEL_LOG_WARN(log::codegen, "Override directory does not exist: {}", path_to_utf8(folder));
    return;
  }
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::filesystem::path& path = entry.path();
    if (!entry.is_regular_file() || path.extension() != kExtension) continue;

    std::string id = path_to_utf8(path.lexically_relative(folder));
    // The file "codegen/a.inja" below the folder gets the id "codegen/a". The check above makes
    // sure that there is an ending to cut off.
    id.resize(id.size() - kExtension.size());
    if (!Find(kEmbeddedTemplates, id)) {
      QEL_LOG_WARN(log::codegen, "Override file does not match a known template ID: {} (from {})",
                   id, path_to_utf8(path));
      continue;
    }
    // The right side is evaluated first, so a file that cannot be read or parsed ends the loading
    // without an empty entry for its id. Overrides loaded before it remain.
    impl_->overrides[id] = Guarded(id, path_to_utf8(path), [&] {
      const std::optional<std::string> text = filesystem::ReadFileBytes(path);
      if (!text) throw std::runtime_error("the file cannot be read");
      return impl_->environment.parse(*text);
    });
    QEL_LOG_TRACE(log::codegen, "Loaded template override: {} -> {}", id, path_to_utf8(path));
  }
}

std::string TemplateRegistry::render(std::string_view id, const nlohmann::json& data) {
  return Guarded(id, kEmbedded,
                 [&] { return impl_->environment.render(impl_->Get(std::string(id)), data); });
}

std::string TemplateRegistry::render(std::string_view id, const std::string& data) {
  return render(id, Guarded(id, kEmbedded, [&] { return nlohmann::json::parse(data); }));
}

std::string TemplateRegistry::renderString(std::string_view text, const std::string& data) {
  return Guarded("<inline>", "string",
                 [&] { return impl_->environment.render(text, nlohmann::json::parse(data)); });
}

std::vector<std::string> TemplateRegistry::templateIds() const {
  std::vector<std::string> ids;
  for (const EmbeddedTemplate& embedded : kEmbeddedTemplates) ids.emplace_back(embedded.id);
  return ids;
}

std::string TemplateRegistry::EmbeddedHash() {
  static const std::string hash = [] {
    std::string all;
    // The ids are hashed too, so renaming a template changes the result. Overrides are not part of
    // it.
    for (const auto templates : {kEmbeddedTemplates, kSharedTexts}) {
      for (const auto& [id, text] : templates) all += fmt::format("{}\n{}\n", id, text);
    }
    return hash_bytes(all);
  }();
  return hash;
}

}  // namespace qel::codegen
