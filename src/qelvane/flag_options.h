#pragma once

#include <string_view>

namespace CLI {
class App;
}

namespace qel::cvar {

// Makes every configuration variable an option of the program, in the given group of its help.
void RegisterCliOptions(CLI::App& app, std::string_view group);

}  // namespace qel::cvar
