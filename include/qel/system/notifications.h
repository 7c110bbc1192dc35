#pragma once

#include <qel/types.h>

// The ids of the system's notifications to a title.
namespace qel::system::notification {

inline constexpr u32 kSystemUI = 0x09;  // the data is 1 while a system dialog is open
inline constexpr u32 kSignInChanged = 0x0A;
inline constexpr u32 kInputDevicesChanged = 0x12;
inline constexpr u32 kInputDeviceConfigChanged = 0x13;
inline constexpr u32 kMediaPlayerStateChanged = 0x0A000001;
inline constexpr u32 kMediaPlayerBehaviorChanged = 0x0A000002;
inline constexpr u32 kMediaPlayerControllerChanged = 0x0A000003;

}  // namespace qel::system::notification
