#pragma once

#include <span>
#include <string>

#include "gpureplay/scene_compiler.h"

namespace qel::gpureplay {

// One line for each packet, with its register writes or its payload indented below.
std::string ListPackets(std::span<const Step> steps);

}  // namespace qel::gpureplay
