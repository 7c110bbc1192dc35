#pragma once

#include <filesystem>
#include <string_view>

// Writing whole files, byte for byte. None of these creates folders or logs.
namespace qel::codegen {

// A file that cannot be written whole is deleted, and errno says what was wrong.
bool WriteFile(const std::filesystem::path& path, std::string_view content);

enum class WriteOutcome { kFailed, kUnchanged, kWritten };

// Leaves a file that holds this content already untouched, so that builds do not take it for new.
WriteOutcome WriteFileIfChanged(const std::filesystem::path& path, std::string_view content);

}  // namespace qel::codegen
