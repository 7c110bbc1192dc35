#pragma once

#include <functional>
#include <string_view>

#include "platform.h"

namespace orrun {

// Unpacks the port's source from a ZIP archive, unless `destination` already holds the source of
// this launcher version. Files that are not in the archive stay. Throws Error.
//
// `on_unpacked` is called when the source can be used. After that, this waits until it is on the
// disk, and only then counts it as this version's.
void unpack_source(
    const fs::path& archive, const fs::path& destination, std::string_view version,
    const std::function<void()>& on_unpacked = [] {});

}  // namespace orrun
