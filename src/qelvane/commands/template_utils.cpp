/*
 * Provides the text and file helpers for commands that write project files. A project name is
 * first checked by validate_app_name, then split into its spellings, which go to the templates as
 * JSON. Other helpers make texts fit for folder names and TOML strings, and write_file_atomic puts
 * the finished content on disk. Nothing is kept between calls.
 */
#include "qelvane/commands/template_utils.h"

#include <fmt/chrono.h>
#include <fmt/format.h>
#include <qel/filesystem/replace_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/string/utf8.h>

#include <algorithm>
#include <ctime>
#include <nlohmann/json.hpp>
#include <system_error>

namespace qelvane::cli {
namespace {

// These tests cover ASCII only and don't depend on the locale. Unlike std::isalpha, they are also
// defined for negative char values.
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsSeparator(char c) { return c == ' ' || c == '_' || c == '-'; }
// Without the cast, the bytes of a multibyte UTF-8 character would be negative where char is
// signed, and would count as control characters.
bool IsControl(char c) { return static_cast<u8>(c) < 0x20 || c == 0x7F; }
char Upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }
char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

}  // namespace

// The error is set on failure only and keeps its old content otherwise. Since the first character
// must be a letter, a valid name never consists of separators alone, and its variants are not
// empty.
bool validate_app_name(std::string_view name, std::string& error) {
  if (name.empty()) {
    error = "App name must not be empty";
    return false;
  }
  if (!IsLetter(name.front())) {
    error = "App name must start with a letter";
    return false;
  }
  const auto invalid = std::ranges::find_if_not(
      name, [](char c) { return IsLetter(c) || IsDigit(c) || IsSeparator(c); });
  if (invalid == name.end()) return true;
  error = fmt::format(
      "App name contains invalid character '{}'. Only alphanumeric, space, underscore, and dash "
      "are allowed",
      *invalid);
  return false;
}

// Separators are dropped and only mark the start of a word, so several in a row act as one.
// "my-cool app" gives "mycoolapp", "MyCoolApp" and "MYCOOLAPP". Inside a word, the Pascal form
// lowers capitals: "myApp" becomes "Myapp".
NameVariants make_name_variants(std::string_view name) {
  NameVariants names;
  bool starts_word = true;
  for (const char c : name) {
    if (IsSeparator(c)) {
      starts_word = true;
      continue;
    }
    names.original += c;
    names.pascal_case += starts_word ? Upper(c) : Lower(c);
    names.upper_case += Upper(c);
    starts_word = false;
  }
  return names;
}

// The keys are what the templates refer to, so renaming one means changing the templates too.
nlohmann::json name_variants_json(const NameVariants& names) {
  return {{"original", names.original},
          {"pascal_case", names.pascal_case},
          {"upper_case", names.upper_case}};
}

// Only the last extension is dropped, and other dots become underscores: "Game.Core.dll" gives
// "game_core".
std::string module_out_dir_name(const std::filesystem::path& module) {
  std::string name = qel::string::utf8_lower_ascii(qel::path_to_utf8(module.stem()));
  std::ranges::replace(name, '.', '_');
  std::ranges::replace(name, ' ', '_');
  return replace_special_characters(name);
}

// Works byte by byte and keeps the length: "a;b" becomes "a_b". Bytes of multibyte UTF-8
// characters are left as they are.
std::string replace_special_characters(std::string_view name) {
  std::string result(name);
  std::ranges::replace_if(
      result,
      [](char c) { return std::string_view("\"\\$;'`&|<>?*^[]#").contains(c) || IsControl(c); },
      '_');
  return result;
}

std::string EscapeTomlString(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    switch (c) {
      case '\b':
        escaped += "\\b";
        break;
      case '\t':
        escaped += "\\t";
        break;
      case '\n':
        escaped += "\\n";
        break;
      case '\f':
        escaped += "\\f";
        break;
      case '\r':
        escaped += "\\r";
        break;
      case '"':
        escaped += "\\\"";
        break;
      case '\\':
        escaped += "\\\\";
        break;
      default:
        if (IsControl(c)) {
          escaped += fmt::format("\\u{:04X}", c);
        } else {
          escaped += c;
        }
    }
  }
  return escaped;
}

// Uses UTC, so the text does not depend on the machine's time zone.
std::string utc_timestamp() {
  return fmt::format("{:%Y-%m-%d %H:%M:%S} UTC", fmt::gmtime(std::time(nullptr)));
}

bool write_file_atomic(const std::filesystem::path& path, std::string_view content) {
  qel::filesystem::ReplaceFailure failure;
  const std::error_code error = qel::filesystem::ReplaceFile(path, content, &failure);
  if (!error) return true;
  using enum qel::filesystem::ReplaceFailure::Step;
  const std::string name = qel::path_to_utf8(path);
  const std::string temporary = qel::path_to_utf8(failure.temporary);
  const std::string reason = error.message();
  // The failed step decides which path helps the user: the temporary file's, the target's or, for
  // the rename, both.
  switch (failure.step) {
    case kCheckTarget:
      QEL_LOG_ERROR(qel::log::core, "Failed while writing {}: {}", name, reason);
      break;
    case kOpenTemporary:
      QEL_LOG_ERROR(qel::log::core, "Failed to open tmp file for write: {}: {}", temporary, reason);
      break;
    case kWriteTemporary:
      QEL_LOG_ERROR(qel::log::core, "Failed while writing tmp file: {}: {}", temporary, reason);
      break;
    case kRename:
      QEL_LOG_ERROR(qel::log::core, "Failed to rename {} to {}: {}", temporary, name, reason);
      break;
  }
  return false;
}

}  // namespace qelvane::cli
