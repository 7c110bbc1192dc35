#include <qel/assert.h>

#include <cstdio>
#include <cstdlib>

namespace qel {

void qel_assert_fail(const char* location, int line, const char* expression, const char* message) {
  std::fprintf(stderr, "Assertion failed: %s\n  Expression: %s\n  Location: %s:%d\n", message,
               expression, location, line);
  std::fflush(stderr);
  std::abort();
}

}  // namespace qel
