#pragma once

#include <string>
#include <string_view>

// Names from the game's files and the user's manifest, for the inside of quoted texts in generated
// files.
namespace qel::codegen {

std::string EscapeForCpp(std::string_view text);
std::string EscapeForCMake(std::string_view text);

}  // namespace qel::codegen
