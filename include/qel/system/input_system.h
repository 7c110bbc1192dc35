#pragma once

#include <qel/types.h>

namespace qel::system {

// The runtime's interface to an input system. A status of 0x40000000 or above is a failure.
class IInputSystem {
 public:
  virtual ~IInputSystem() = default;
  [[nodiscard]] virtual X_STATUS Setup() = 0;
  virtual void Shutdown() = 0;
};

}  // namespace qel::system
