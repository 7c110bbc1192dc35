#pragma once

#include <qel/types.h>

// Results that the guest's kernel calls give. A value from 0x40000000 up counts as a failure
// wherever the runtime itself judges one.
namespace qel::status {

inline constexpr X_STATUS kSuccess = 0x00000000;
inline constexpr X_STATUS kAbandoned = 0x00000080;
inline constexpr X_STATUS kUserApc = 0x000000C0;
inline constexpr X_STATUS kTimeout = 0x00000102;
inline constexpr X_STATUS kPending = 0x00000103;
inline constexpr X_STATUS kObjectNameExists = 0x40000000;
inline constexpr X_STATUS kBufferOverflow = 0x80000005;
inline constexpr X_STATUS kNoMoreFiles = 0x80000006;
inline constexpr X_STATUS kUnsuccessful = 0xC0000001;
inline constexpr X_STATUS kNotImplemented = 0xC0000002;
inline constexpr X_STATUS kInvalidInfoClass = 0xC0000003;
inline constexpr X_STATUS kInfoLengthMismatch = 0xC0000004;
inline constexpr X_STATUS kAccessViolation = 0xC0000005;
inline constexpr X_STATUS kInvalidHandle = 0xC0000008;
inline constexpr X_STATUS kInvalidClientId = 0xC000000B;
inline constexpr X_STATUS kInvalidParameter = 0xC000000D;
inline constexpr X_STATUS kNoSuchFile = 0xC000000F;
inline constexpr X_STATUS kEndOfFile = 0xC0000011;
inline constexpr X_STATUS kNoMemory = 0xC0000017;
inline constexpr X_STATUS kConflictingAddresses = 0xC0000018;
inline constexpr X_STATUS kUnableToFreeMemory = 0xC000001A;
inline constexpr X_STATUS kAccessDenied = 0xC0000022;
inline constexpr X_STATUS kBufferTooSmall = 0xC0000023;
inline constexpr X_STATUS kObjectTypeMismatch = 0xC0000024;
inline constexpr X_STATUS kNotCommitted = 0xC000002D;
inline constexpr X_STATUS kObjectNameNotFound = 0xC0000034;
inline constexpr X_STATUS kObjectNameCollision = 0xC0000035;
inline constexpr X_STATUS kInvalidPageProtection = 0xC0000045;
inline constexpr X_STATUS kMutantNotOwned = 0xC0000046;
inline constexpr X_STATUS kSemaphoreLimitExceeded = 0xC0000047;
inline constexpr X_STATUS kFreeNotAtBase = 0xC000009F;
inline constexpr X_STATUS kMemoryNotAllocated = 0xC00000A0;
inline constexpr X_STATUS kFileIsADirectory = 0xC00000BA;
inline constexpr X_STATUS kNotSupported = 0xC00000BB;
inline constexpr X_STATUS kNotSameDevice = 0xC00000D4;
inline constexpr X_STATUS kInvalidParameter1 = 0xC00000EF;
inline constexpr X_STATUS kInvalidParameter2 = 0xC00000F0;
inline constexpr X_STATUS kDirectoryNotEmpty = 0xC0000101;
inline constexpr X_STATUS kNotADirectory = 0xC0000103;
inline constexpr X_STATUS kDllNotFound = 0xC0000135;
inline constexpr X_STATUS kNotFound = 0xC0000225;
inline constexpr X_STATUS kEntryPointNotFound = 0xC0000263;

constexpr bool Failed(X_STATUS status) { return status >= 0x40000000; }

}  // namespace qel::status
