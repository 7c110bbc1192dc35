#pragma once

#include <cstdio>
#include <filesystem>

namespace qel::filesystem {

// Opens a host file as a C stream, or gives null. The caller closes it.
FILE* OpenFile(const std::filesystem::path& path, const char* mode);

}  // namespace qel::filesystem
