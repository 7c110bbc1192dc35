#pragma once

#include <qel/system/kernel_state.h>
#include <qel/system/xam/user_profile.h>
#include <qel/types.h>

// The console has four user slots; only the first is occupied.
namespace qel::kernel::xam {

inline constexpr u32 kUserSlots = 4;
inline constexpr u32 kSignedInUser = 0;
inline constexpr u32 kNoUser = 0xFE;
inline constexpr u32 kAnyUser = 0xFF;

inline system::xam::UserProfile& Profile() { return *system::kernel_state()->user_profile(); }

}  // namespace qel::kernel::xam
