/*
 * Prints the hash of each file named on the command line; an empty hash means an unreadable file,
 * which sets exit code 1 without ending the loop.
 */
#include <fmt/core.h>
#include <qel/hash.h>
#include <qel/path.h>

#include "command.h"

namespace qel::probe {

int hash(const Arguments& arguments) {
  int result = 0;
  for (const std::string& file : arguments.plain) {
    const std::string text = hash_file(to_path(file));
    if (text.empty()) {
      fmt::print(stderr, "qelprobe: cannot read {}\n", file);
      result = 1;
    } else {
      fmt::print("{}  {}\n", text, file);
    }
  }
  return result;
}

}  // namespace qel::probe
