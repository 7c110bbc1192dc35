#pragma once

#include <qel/types.h>

#include <filesystem>
#include <string>

namespace qel {

// The numbered logs of one program in one folder: "NAME_001.log" and so on. Anything may follow the
// number and a dot, so copies set aside by the user are counted with their original.

// Deletes the oldest logs, all files of a number together, while the total size is above the limit.
void PruneNumberedLogs(const std::filesystem::path& folder, const std::string& app_name,
                       u64 max_total_bytes);

// The file after the highest number in use.
std::filesystem::path NextNumberedLog(const std::filesystem::path& folder,
                                      const std::string& app_name);

}  // namespace qel
