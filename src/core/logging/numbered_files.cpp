/*
 * Finds, deletes and names the numbered logs of a program. Both public functions list the folder
 * afresh into a map sorted by number: pruning walks it from the lowest number, and naming takes
 * the highest.
 */
#include "core/logging/numbered_files.h"

#include <fmt/format.h>
#include <qel/path.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <vector>

namespace qel {
namespace {

namespace fs = std::filesystem;

// The whole text has to be a number that fits an i32: "007" gives 7, while "7a" and an empty text
// give nothing.
std::optional<i32> ParseNumber(std::string_view text) {
  i32 number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

// A folder that cannot be read holds no logs.
std::map<i32, std::vector<fs::path>> ListNumberedLogs(const fs::path& folder,
                                                      const std::string& app_name) {
  const std::string prefix = app_name + "_";
  std::map<i32, std::vector<fs::path>> logs;
  std::error_code error;
  for (fs::directory_iterator file(folder, error), end; !error && file != end;
       file.increment(error)) {
    std::error_code unreadable;
    if (!file->is_regular_file(unreadable) || file->path().extension() != ".log") continue;
    const std::string stem = path_to_utf8(file->path().stem());
    if (!stem.starts_with(prefix)) continue;
    const std::string_view rest = std::string_view(stem).substr(prefix.size());
    // For "game_007.old.log" the stem leaves "007.old", and the part before the dot gives 7, the
    // same group as "game_007.log".
    if (const auto number = ParseNumber(rest.substr(0, rest.find('.')))) {
      logs[*number].push_back(file->path());
    }
  }
  return logs;
}

// A file whose size cannot be read is neither counted nor deleted.
u64 SizeOf(const fs::path& file) {
  std::error_code error;
  const u64 size = fs::file_size(file, error);
  return error ? 0 : size;
}

}  // namespace

void PruneNumberedLogs(const fs::path& folder, const std::string& app_name, u64 max_total_bytes) {
  const auto logs = ListNumberedLogs(folder, app_name);
  u64 total = 0;
  for (const auto& [number, files] : logs) {
    for (const fs::path& file : files) total += SizeOf(file);
  }
  for (const auto& [number, files] : logs) {
    // Checked once per number, so its files go together. With three logs of 40 bytes and a limit
    // of 100, the first is deleted and 80 remain.
    if (total <= max_total_bytes) return;
    for (const fs::path& file : files) {
      // Read before the removal, after which there is no size to ask for.
      const u64 size = SizeOf(file);
      std::error_code error;
      if (fs::remove(file, error)) total -= size;
    }
  }
}

// Gaps are not filled: after 1 and 3 comes 004. Negative numbers parse too, hence the maximum with
// 0, and i64 keeps the addition from overflowing.
fs::path NextNumberedLog(const fs::path& folder, const std::string& app_name) {
  const auto logs = ListNumberedLogs(folder, app_name);
  const i64 last = logs.empty() ? 0 : std::max(0, logs.rbegin()->first);
  return folder / to_path(fmt::format("{}_{:03d}.log", app_name, last + 1));
}

}  // namespace qel
