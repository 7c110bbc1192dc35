#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qel::codegen {

// Written to a module's output folder after a successful run, so that the next run can detect
// changes.
struct OutputStamp {
  static constexpr std::string_view kFileName = "codegen.stamp";

  // Nothing when there is none that can be used.
  static std::optional<OutputStamp> Load(const std::filesystem::path& path);
  std::string Serialize() const;
  // Whether the outputs were made from the same inputs and are all still there.
  bool Matches(std::string_view current_fingerprint, const std::filesystem::path& folder) const;

  std::string fingerprint;
  std::vector<std::string> outputs;  // Names of files in the folder.
};

// One hash of everything that a module's generated code depends on.
std::string ComputeInputFingerprint(std::span<const std::filesystem::path> inputs,
                                    std::string_view version,
                                    std::span<const std::string> settings);

// Tells a build, in the syntax of make, which files a target depends on. All paths become absolute,
// and those that a build would misread become links beside the file.
bool WriteDepFile(const std::filesystem::path& path, const std::filesystem::path& target,
                  std::span<const std::filesystem::path> prerequisites);

}  // namespace qel::codegen
