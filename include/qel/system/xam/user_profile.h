#pragma once

#include <qel/types.h>

#include <string>

namespace qel::system {
class KernelState;
}

namespace qel::system::xam {

// The one user of the emulated console, who is always signed in.
class UserProfile {
 public:
  u64 xuid() const { return 0xB13EBABEBABEBABE; }
  const std::string& name() const { return name_; }

  KernelState* kernel_state() const { return kernel_state_; }
  void set_kernel_state(KernelState* kernel_state) { kernel_state_ = kernel_state; }

 private:
  const std::string name_ = "User";
  KernelState* kernel_state_ = nullptr;
};

}  // namespace qel::system::xam
