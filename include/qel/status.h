#pragma once

#include <qel/types.h>

// Results that the guest's kernel calls give. A value from 0x40000000 up counts as a failure
// wherever the runtime itself judges one.
namespace qel::status {

inline constexpr X_STATUS kSuccess = 0x00000000;
inline constexpr X_STATUS kUserApc = 0x000000C0;
inline constexpr X_STATUS kUnsuccessful = 0xC0000001;
inline constexpr X_STATUS kNotImplemented = 0xC0000002;
inline constexpr X_STATUS kNoSuchFile = 0xC000000F;
inline constexpr X_STATUS kEndOfFile = 0xC0000011;
inline constexpr X_STATUS kNoMemory = 0xC0000017;
inline constexpr X_STATUS kAccessDenied = 0xC0000022;
inline constexpr X_STATUS kObjectNameCollision = 0xC0000035;
inline constexpr X_STATUS kFileIsADirectory = 0xC00000BA;
inline constexpr X_STATUS kNotSupported = 0xC00000BB;
inline constexpr X_STATUS kNotSameDevice = 0xC00000D4;

constexpr bool Failed(X_STATUS status) { return status >= 0x40000000; }

}  // namespace qel::status
