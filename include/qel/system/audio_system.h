#pragma once

#include <qel/types.h>

namespace qel::system {

class KernelState;

// The runtime's interface to an audio system. A status of 0x40000000 or above is a failure.
class IAudioSystem {
 public:
  virtual ~IAudioSystem() = default;
  [[nodiscard]] virtual X_STATUS Setup(KernelState* kernel_state) = 0;
  virtual void Shutdown() = 0;
};

}  // namespace qel::system
