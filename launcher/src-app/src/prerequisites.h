#pragma once

#include <string>
#include <vector>

namespace orrun {

struct Prereq {
  std::string name;
  bool ok;
  std::string detail;  // the tool's version, or how to install it
};

// The tools that a build without a build pack needs. Runs each of them.
std::vector<Prereq> check_prereqs();

}  // namespace orrun
