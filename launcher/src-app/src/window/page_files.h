#pragma once

#include <webkit2/webkit2.h>

namespace orrun {

inline constexpr char kPageAddress[] = "launcher://app/index.html";

// Serves the files of launcher/ui, which are compressed into the program, beside kPageAddress.
void serve_page_files(WebKitWebContext* context);

}  // namespace orrun
