#pragma once

#include <filesystem>
#include <string_view>
#include <system_error>

namespace qel::filesystem {

// Where ReplaceFile failed, for callers that report it.
struct ReplaceFailure {
  enum class Step { kCheckTarget, kOpenTemporary, kWriteTemporary, kRename };

  Step step = Step::kCheckTarget;
  std::filesystem::path temporary;  // In the target's folder.

  // Whether nothing was written, because the target or the temporary file refused to be opened.
  bool is_open_failure() const { return step <= Step::kOpenTemporary; }
};

// Replaces the file's content, or leaves it as it was: the text is written to a temporary file in
// the same folder, which is renamed over the target after a flush to disk. Creates a missing file.
[[nodiscard]] std::error_code ReplaceFile(const std::filesystem::path& path,
                                          std::string_view content,
                                          ReplaceFailure* failure = nullptr);

}  // namespace qel::filesystem
