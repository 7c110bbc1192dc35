#pragma once

#include <string_view>

namespace CLI {
class App;
}

namespace qel::cvar {

// Adds an option for every configuration variable, in the given group of the program's help.
void RegisterCliOptions(CLI::App& app, std::string_view group);

}  // namespace qel::cvar
