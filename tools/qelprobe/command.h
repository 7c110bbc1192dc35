#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace qel::probe {

// What a command got: the options that its line in commands.inc names, and the arguments that are
// no options.
struct Arguments {
  std::map<std::string, std::string> options;
  std::vector<std::string> plain;

  bool Has(const std::string& option) const { return options.contains(option); }
  std::string Get(const std::string& option, const std::string& otherwise = "") const {
    const auto found = options.find(option);
    return found == options.end() ? otherwise : found->second;
  }
  // Throws when the value is no number.
  std::uint64_t Number(const std::string& option, std::uint64_t otherwise) const;
};

// Each command is one function in a file of its own, and ends with the program's exit code.
#define QELPROBE_COMMAND(name, arguments, help) int name(const Arguments&);
#include "commands.inc"
#undef QELPROBE_COMMAND

}  // namespace qel::probe
