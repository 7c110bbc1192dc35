#pragma once

#include <filesystem>
#include <utility>

namespace qel::system {
class KernelState;
}

namespace qel::system::xam {

// Knows where on the host the title's saved games and other content lie.
class ContentManager {
 public:
  ContentManager(KernelState* kernel_state, std::filesystem::path root)
      : kernel_state_(kernel_state), root_(std::move(root)) {}

  KernelState* kernel_state() const { return kernel_state_; }
  const std::filesystem::path& root() const { return root_; }

 private:
  KernelState* const kernel_state_;
  const std::filesystem::path root_;
};

}  // namespace qel::system::xam
