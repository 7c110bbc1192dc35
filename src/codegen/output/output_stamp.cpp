#include "codegen/output/output_stamp.h"

#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/hash.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/types.h>

#include <algorithm>
#include <nlohmann/json.hpp>
#include <system_error>

#include "codegen/log.h"
#include "codegen/output/json_file.h"
#include "codegen/output/whole_file.h"

namespace qel::codegen {
namespace {

namespace fs = std::filesystem;
using nlohmann::json;

constexpr int kVersion = 1;

// Where a file cannot be read, its size and time must do.
std::string HashInput(const fs::path& path) {
  filesystem::FileInfo info;
  if (!filesystem::GetInfo(path, &info)) return "<missing>";
  if (std::string hash = hash_file(path); !hash.empty()) return hash;
  QEL_LOG_WARN(log::codegen, "Could not read {} for fingerprinting", path_to_utf8(path));
  return fmt::format("<unreadable:{}:{}>", info.total_size, info.write_timestamp);
}

std::string EscapeForMake(const fs::path& path) {
  std::string escaped;
  for (const char c : path.generic_string()) {
    if (c == ' ' || c == '#') escaped += '\\';
    if (c == '$') escaped += '$';
    escaped += c;
  }
  return escaped;
}

// CMake and Ninja misread some characters even if they are escaped. The target would then always
// count as out of date, so a link stands in for such a path.
fs::path MakeReadable(const fs::path& path, const fs::path& link) {
  if (path.native().find_first_of("\"#$&'*;<>?\\^`|") == path.native().npos) return path;
  std::error_code error;
  fs::remove(link, error);
  fs::create_symlink(path, link, error);
  return error ? path : link;
}

}  // namespace

std::optional<OutputStamp> OutputStamp::Load(const fs::path& path) {
  const json object = ReadJsonObject(path, "codegen stamp");
  if (object.is_null() || !HasVersion(object, kVersion)) return {};
  OutputStamp stamp;
  const auto fingerprint = object.find("fingerprint");
  if (fingerprint == object.end() || !fingerprint->is_string()) return {};
  stamp.fingerprint = fingerprint->get<std::string>();
  if (stamp.fingerprint.empty()) return {};
  const auto outputs = object.find("outputs");
  if (outputs == object.end() || !outputs->is_array()) return stamp;
  for (const json& output : *outputs) {
    if (output.is_string()) stamp.outputs.push_back(output.get<std::string>());
  }
  return stamp;
}

std::string OutputStamp::Serialize() const {
  return ToJsonText({{"fingerprint", fingerprint}, {"outputs", outputs}, {"version", kVersion}});
}

bool OutputStamp::Matches(std::string_view current_fingerprint, const fs::path& folder) const {
  return fingerprint == current_fingerprint && !outputs.empty() &&
         std::ranges::all_of(outputs, [&](const std::string& output) {
           std::error_code error;
           return fs::exists(folder / to_path(output), error);
         });
}

std::string ComputeInputFingerprint(std::span<const fs::path> inputs, std::string_view version,
                                    std::span<const std::string> settings) {
  std::string text = fmt::format("sdk={}\n", version);
  for (const std::string& setting : settings) text += fmt::format("flag={}\n", setting);
  for (const fs::path& input : inputs) {
    text += fmt::format("file={} {}\n", path_to_utf8(input.filename()), HashInput(input));
  }
  return hash_bytes(text);
}

bool WriteDepFile(const fs::path& path, const fs::path& target,
                  std::span<const fs::path> prerequisites) {
  std::string text = EscapeForMake(fs::absolute(target)) + ":";
  int number = 0;
  for (const fs::path& prerequisite : prerequisites) {
    const fs::path link = fs::absolute(path) += fmt::format(".{}", number++);
    text += " \\\n  " + EscapeForMake(MakeReadable(fs::absolute(prerequisite), link));
  }
  return WriteFile(path, text + "\n");
}

}  // namespace qel::codegen
