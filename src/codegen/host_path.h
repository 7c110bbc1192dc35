#pragma once

#include <filesystem>

namespace qel::codegen {

// Resolves a path from a manifest to a host file or folder. Manifests contain paths in lower case,
// so without an exact match one that differs only in the case of ASCII letters is used. A path
// without any match is returned unchanged.
std::filesystem::path ResolveHostPath(const std::filesystem::path& path);

}  // namespace qel::codegen
