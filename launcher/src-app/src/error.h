#pragma once

#include <stdexcept>
#include <string>

namespace orrun {

// A failure whose text is shown to the user as it is.
class Error : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Runs `action`, and puts `prefix` in front of the text of any Error that it throws.
template <typename Action>
decltype(auto) with_error_prefix(const std::string& prefix, Action&& action) {
  try {
    return action();
  } catch (const Error& error) {
    throw Error(prefix + error.what());
  }
}

}  // namespace orrun
