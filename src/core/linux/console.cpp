/*
 * Tells whether a stream is a terminal; a null stream is not.
 */
#include <qel/platform/console.h>
#include <unistd.h>

namespace qel::platform::console {

bool is_tty(std::FILE* stream) { return stream && ::isatty(::fileno(stream)); }

}  // namespace qel::platform::console
