#pragma once

#include <filesystem>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace qel::codegen {

class TemplateError : public std::runtime_error {
 public:
  TemplateError(std::string_view template_id, std::string_view message, std::string_view source);

  std::string template_id;
  std::string source;  // "embedded", "string" or the path of a user's file.
};

// The texts from which every generated file is made, apart from the guest's functions themselves.
// They are written in inja's language and built into the program; a folder of the user's may
// replace any of them. Rendering caches what it parses, so one thread uses a registry at a time.
class TemplateRegistry {
 public:
  TemplateRegistry();
  ~TemplateRegistry();
  TemplateRegistry(TemplateRegistry&&) noexcept;
  TemplateRegistry& operator=(TemplateRegistry&&) noexcept;

  // Takes every file "ID.inja" below the folder in place of the built-in template of that ID. What
  // templates include stays built in.
  void loadOverrides(const std::filesystem::path& folder);

  // All failures are TemplateErrors and leave the registry usable. The data may be given as JSON.
  std::string render(std::string_view id, const nlohmann::json& data);
  std::string render(std::string_view id, const std::string& data);
  std::string renderString(std::string_view text, const std::string& data);

  std::vector<std::string> templateIds() const;

  // Changes whenever a built-in text does.
  static std::string EmbeddedHash();

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace qel::codegen
