/*
 * Reads a whole file into memory and parses it with toml++, turning open, read and parse failures
 * into error text instead of exceptions.
 */
#include "core/toml_file.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>

#include <cerrno>
#include <cstring>
#include <memory>

namespace qel {
namespace {

std::expected<std::string, std::string> ReadText(const std::filesystem::path& path) {
  // Closes the file on each return path; the deleter is not called for a null pointer.
  const std::unique_ptr<FILE, int (*)(FILE*)> file(filesystem::OpenFile(path, "rb"), std::fclose);
  if (!file) return std::unexpected(std::strerror(errno));
  std::string text;
  char block[4096];
  while (const std::size_t count = std::fread(block, 1, sizeof block, file.get())) {
    text.append(block, count);
  }
  // fread returns 0 both at the end and on an error, and only ferror tells them apart. An empty
  // file gives an empty text.
  if (std::ferror(file.get())) return std::unexpected(std::strerror(errno));
  return text;
}

}  // namespace

std::expected<toml::table, std::string> ReadTomlFile(const std::filesystem::path& path) {
  const auto text = ReadText(path);
  if (!text) return std::unexpected(text.error());
  try {
    return toml::parse(*text);
  } catch (const toml::parse_error& error) {
    const toml::source_position place = error.source().begin;
    return std::unexpected(
        fmt::format("line {}, column {}: {}", place.line, place.column, error.description()));
  }
}

}  // namespace qel
