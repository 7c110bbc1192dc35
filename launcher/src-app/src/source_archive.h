#pragma once

#include <string_view>

#include "platform.h"

namespace orrun {

// Unpacks the port's source from a ZIP archive, unless `destination` already holds the source of
// this launcher version. Files that are not in the archive stay. Throws Error.
void unpack_source(const fs::path& archive, const fs::path& destination, std::string_view version);

}  // namespace orrun
