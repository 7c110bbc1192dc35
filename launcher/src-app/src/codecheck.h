#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform.h"

// A text scan of the recompiler's output for two known faults in vector instructions:
//  - the code of one instruction reads bytes of a register that it has already written, which is
//    wrong when the destination is also a source;
//  - the code of vexptefp has no unordered comparison.

namespace orrun {

struct HazardCount {
  std::string kind;  // the instruction's mnemonic
  std::uint64_t count;
};

// Scans the *_recomp.*.cpp files of the folder; the largest count comes first. Throws Error.
std::vector<HazardCount> scan_generated(const fs::path& folder);

std::string format_hazard(const HazardCount& hazard);

}  // namespace orrun
