#pragma once

#include <qel/types.h>

namespace qel::memory {

// Guest addresses from here up are a window on physical memory that starts one 4 KB page into it.
inline constexpr u32 kOffsetWindowBase = 0xE0000000;

// What must be added to (memory base + guest address) in that window. The host maps views with a
// granularity of 4 KB, so the window lies exactly where the guest expects it. Memory translation,
// export glue and generated code all take the number from here: two that disagree would corrupt
// physical memory silently.
inline constexpr u32 kOffsetWindowHostOffset = 0;

}  // namespace qel::memory
