#pragma once

#include <functional>
#include <thread>

namespace qel::platform {

// While it exists, the callback runs when the user or the system asks the program to end, on a
// thread of its own. Who asks a second time ends the program at once. There is one at a time.
class TerminationSignal {
 public:
  explicit TerminationSignal(std::function<void()> callback);
  ~TerminationSignal();
  TerminationSignal(const TerminationSignal&) = delete;
  TerminationSignal& operator=(const TerminationSignal&) = delete;

 private:
  std::thread waiter_;
};

}  // namespace qel::platform
