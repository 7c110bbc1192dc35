#pragma once

namespace qel {

// Says on standard error which condition a caller broke, and ends the process.
[[noreturn]] void qel_assert_fail(const char* location, int line, const char* expression,
                                  const char* message);

}  // namespace qel

// Checks in every build what would otherwise corrupt memory.
#define QEL_ASSERT(expression, message) \
  ((expression) ? static_cast<void>(0)  \
                : ::qel::qel_assert_fail(__FILE__, __LINE__, #expression, message))
