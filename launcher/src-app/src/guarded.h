#pragma once

#include <mutex>
#include <utility>

namespace orrun {

// A value with a mutex of its own, which is held for one operation at a time.
template <typename T>
class Guarded {
 public:
  template <typename Action>
  auto with(Action&& action) {
    const std::lock_guard lock(mutex_);
    return action(value_);
  }

  T get() {
    return with([](const T& value) { return value; });
  }

  void set(T replacement) {
    with([&](T& value) { value = std::move(replacement); });
  }

 private:
  std::mutex mutex_;
  T value_{};
};

}  // namespace orrun
