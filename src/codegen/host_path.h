#pragma once

#include <filesystem>

namespace qel::codegen {

// The file or folder that a path in a manifest means. Manifests give paths in lower case, so where
// nothing has exactly that name, one that differs only in the case of ASCII letters is taken. A
// path that leads nowhere comes back as it is.
std::filesystem::path ResolveHostPath(const std::filesystem::path& path);

}  // namespace qel::codegen
