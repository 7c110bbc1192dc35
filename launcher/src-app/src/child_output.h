#pragma once

#include <string_view>

#include "reporter.h"

namespace orrun {

// Passes on one line of a tool's output, given without its line feed:
//   "# progress DONE TOTAL [FILE]"  is progress only;
//   "[DONE/TOTAL] ..."              is progress and a log line;
//   anything else                   is a log line, unless it is blank.
void report_child_line(Reporter& reporter, std::string_view bytes);

}  // namespace orrun
