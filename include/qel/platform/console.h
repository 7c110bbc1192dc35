#pragma once

#include <cstdio>

namespace qel::platform::console {

bool is_tty(std::FILE* stream);

// Whether colours and cursor movements written to the stream take effect.
bool enable_ansi_escapes(std::FILE* stream);

// Makes the console read output as UTF-8.
void set_utf8_output_codepage();

}  // namespace qel::platform::console
