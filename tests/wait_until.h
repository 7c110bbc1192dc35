#pragma once

#include <chrono>
#include <thread>

namespace qel::test {

// Only ends a test that has failed. A sanitized game on a busy machine takes minutes to start.
inline constexpr std::chrono::seconds kTimeLimit{300};

// Polls until the condition holds. Returns false if it does not within the limit.
template <typename Condition>
bool WaitUntil(Condition condition, std::chrono::milliseconds limit = kTimeLimit) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return true;
}

}  // namespace qel::test
