#pragma once

#include <cstdio>

namespace qel::platform::console {

// Whether the stream writes to a terminal, which then also understands colours and UTF-8.
bool is_tty(std::FILE* stream);

}  // namespace qel::platform::console
