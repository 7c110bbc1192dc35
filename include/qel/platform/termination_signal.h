#pragma once

#include <functional>
#include <thread>

namespace qel::platform {

// During its lifetime the callback runs, on a thread of its own, when the user or the system asks
// the program to end, or its terminal closes. A second request ends the program at once; a closed
// terminal never does. Only one instance may exist.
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
