#pragma once

#include "ucode/line_reader.h"

namespace qel::ucode_tool {

// Reads what follows the name. Nothing when `name` is not that of a fetch instruction.
std::optional<graphics::ucode::InstructionWords> AssembleFetch(std::string_view name,
                                                               Predicate predicate,
                                                               LineReader& reader);

}  // namespace qel::ucode_tool
