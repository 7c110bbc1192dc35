#pragma once

#include <qel/types.h>

#include <filesystem>
#include <string>

namespace qel {

// The numbered logs of one program in one folder: "NAME_001.log" and so on. What the name continues
// with behind the number and a dot does not matter, so copies set aside by the user count with
// their original.

// Deletes the oldest logs, all files of a number together, while the total size is above the limit.
void PruneNumberedLogs(const std::filesystem::path& folder, const std::string& app_name,
                       u64 max_total_bytes);

// The file behind the highest number in use.
std::filesystem::path NextNumberedLog(const std::filesystem::path& folder,
                                      const std::string& app_name);

}  // namespace qel
