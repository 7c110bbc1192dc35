#pragma once

#include <string>
#include <string_view>

// Names from the game's files and the user's manifest, on their way into generated files.
namespace qel::codegen {

// Whether C++ and CMake take the text for a name of theirs.
bool IsIdentifier(std::string_view text);

// For the inside of quoted texts.
std::string EscapeForCpp(std::string_view text);
std::string EscapeForCMake(std::string_view text);

}  // namespace qel::codegen
