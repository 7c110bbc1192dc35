/*
 * Gives all callers one recursive mutex, created thread-safely on first use.
 */
#include <qel/thread/mutex.h>

namespace qel::thread {

std::recursive_mutex& global_critical_region::mutex() {
  static std::recursive_mutex mutex;
  return mutex;
}

}  // namespace qel::thread
