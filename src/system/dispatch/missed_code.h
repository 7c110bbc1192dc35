#pragma once

#include <string_view>

namespace qel::runtime {

// For messages about a guest address that should run and has no function.
inline constexpr std::string_view kMissedCodeAdvice =
    "If the game has code there, add it to [functions] in the recompiler's configuration";

}  // namespace qel::runtime
