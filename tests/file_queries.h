#pragma once

#include <qel/thread/mutex.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <future>
#include <mutex>
#include <utility>

namespace qel::test {

// Whether another thread could do kernel work now.
inline bool IsRegionFree() {
  return std::async(std::launch::async,
                    [] {
                      return std::unique_lock(thread::global_critical_region::mutex(),
                                              std::try_to_lock)
                          .owns_lock();
                    })
      .get();
}

// Counts how often the host is asked about a file while the object lives. On a slow disk each time
// takes milliseconds. Only one source file of a test program can define QEL_COUNT_FILE_QUERIES
// before it includes this header.
struct FileQueries {
  FileQueries() { current = this; }
  ~FileQueries() { current = nullptr; }

  static inline std::atomic<FileQueries*> current = nullptr;

  std::function<void()> during_next;  // Called once.
  int count = 0;
  int blocking_count = 0;  // While other threads could do no kernel work.
};

}  // namespace qel::test

#ifdef QEL_COUNT_FILE_QUERIES
extern "C" int statx(int folder, const char* path, int flags, unsigned mask,
                     struct statx* status) noexcept {
  if (qel::test::FileQueries* const queries = qel::test::FileQueries::current) {
    ++queries->count;
    if (!qel::test::IsRegionFree()) ++queries->blocking_count;
    if (const auto action = std::exchange(queries->during_next, nullptr)) action();
  }
  return static_cast<int>(::syscall(SYS_statx, folder, path, flags, mask, status));
}
#endif
