/*
 * Ids that the app classes hand to their App base, one per class.
 */
#pragma once

#include <qel/types.h>

namespace qel::kernel::xam::apps {

inline constexpr u32 kXmpAppId = 0xFA;
inline constexpr u32 kXgiAppId = 0xFB;
inline constexpr u32 kXLiveBaseAppId = 0xFC;
inline constexpr u32 kXamAppId = 0xFE;

}  // namespace qel::kernel::xam::apps
