#pragma once

#include <qel/types.h>

namespace qel::memory {

inline constexpr u32 kPhysicalMemorySize = 0x20000000;

// Guest addresses from here up are a window on physical memory that starts one 4 KB page into it.
inline constexpr u32 kOffsetWindowBase = 0xE0000000;

// The difference between the host address of that window and (memory base + guest address). The
// host maps views with a granularity of 4 KB, so the window is exactly where the guest expects it.
// Memory translation, export glue and generated code all use this constant, because a mismatch
// would corrupt physical memory silently.
inline constexpr u32 kOffsetWindowHostOffset = 0;

}  // namespace qel::memory
