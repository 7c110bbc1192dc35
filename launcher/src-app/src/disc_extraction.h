#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform.h"

namespace orrun {

// Called after each chunk, and once for an empty file. `total` is at least 1.
using ExtractProgress =
    std::function<void(std::uint64_t done, std::uint64_t total, const std::string& disc_path)>;

// Writes all files of the image below `destination` and returns their number. Throws Error; the
// files written until then stay.
std::size_t extract_disc(const fs::path& image_path, const fs::path& destination,
                         const ExtractProgress& progress);

}  // namespace orrun
