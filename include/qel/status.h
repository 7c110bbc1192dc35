/*
 * Gives the guest's result codes as compile-time constants in three namespaces, each with a
 * `Failed` test for its own kind. A value carries no mark of its kind, so it must go to the test
 * of the namespace it came from: 0x103 is status::kPending and no failure, while the same number,
 * 259, is error::kNoMoreItems and a failure. The one conversion here, hresult::FromError, takes
 * error numbers and relies on error::Failed, so that namespace has to come first.
 */
#pragma once

#include <qel/types.h>

// The guest sees three kinds of result code. They share a width but not their values or their rule
// for failure, so each has its own namespace and its own `Failed`.

// Statuses of kernel calls. The runtime treats everything from 0x40000000 up as a failure.
namespace qel::status {

inline constexpr X_STATUS kSuccess = 0x00000000;
// `Failed` is false for this, kUserApc and kTimeout, so code that must know why a wait ended has
// to compare with each value.
inline constexpr X_STATUS kAbandoned = 0x00000080;
inline constexpr X_STATUS kUserApc = 0x000000C0;
inline constexpr X_STATUS kTimeout = 0x00000102;
// The operation has not finished, so a false `Failed` does not mean that its results are ready.
// Its counterpart error::kIoPending does count as a failure.
inline constexpr X_STATUS kPending = 0x00000103;
// The lowest value that counts as a failure. In the NT numbering it is only informational, so a
// caller that accepts an existing object must compare for it before asking `Failed`.
inline constexpr X_STATUS kObjectNameExists = 0x40000000;
inline constexpr X_STATUS kDatatypeMisalignment = 0x80000002;
// In the NT numbering this is a warning that part of the data was returned, unlike the error
// kBufferTooSmall. `Failed` is true for both.
inline constexpr X_STATUS kBufferOverflow = 0x80000005;
// Marks the end of a listing, yet `Failed` is true for it, as for kNoMoreEntries. A loop has to
// test for it first to tell the normal end from an error.
inline constexpr X_STATUS kNoMoreFiles = 0x80000006;
inline constexpr X_STATUS kDeviceBusy = 0x80000011;
inline constexpr X_STATUS kNoMoreEntries = 0x8000001A;
inline constexpr X_STATUS kUnsuccessful = 0xC0000001;
inline constexpr X_STATUS kNotImplemented = 0xC0000002;
inline constexpr X_STATUS kInvalidInfoClass = 0xC0000003;
inline constexpr X_STATUS kInfoLengthMismatch = 0xC0000004;
inline constexpr X_STATUS kAccessViolation = 0xC0000005;
inline constexpr X_STATUS kInPageError = 0xC0000006;
inline constexpr X_STATUS kInvalidHandle = 0xC0000008;
inline constexpr X_STATUS kInvalidClientId = 0xC000000B;
inline constexpr X_STATUS kInvalidParameter = 0xC000000D;
inline constexpr X_STATUS kNoSuchDevice = 0xC000000E;
inline constexpr X_STATUS kNoSuchFile = 0xC000000F;
inline constexpr X_STATUS kInvalidDeviceRequest = 0xC0000010;
inline constexpr X_STATUS kEndOfFile = 0xC0000011;
inline constexpr X_STATUS kWrongVolume = 0xC0000012;
inline constexpr X_STATUS kNoMediaInDevice = 0xC0000013;
inline constexpr X_STATUS kUnrecognizedMedia = 0xC0000014;
inline constexpr X_STATUS kNonexistentSector = 0xC0000015;
inline constexpr X_STATUS kNoMemory = 0xC0000017;
inline constexpr X_STATUS kConflictingAddresses = 0xC0000018;
inline constexpr X_STATUS kNotMappedView = 0xC0000019;
inline constexpr X_STATUS kUnableToFreeMemory = 0xC000001A;
inline constexpr X_STATUS kInvalidSystemService = 0xC000001C;
inline constexpr X_STATUS kAlreadyCommitted = 0xC0000021;
inline constexpr X_STATUS kAccessDenied = 0xC0000022;
inline constexpr X_STATUS kBufferTooSmall = 0xC0000023;
inline constexpr X_STATUS kObjectTypeMismatch = 0xC0000024;
inline constexpr X_STATUS kNotCommitted = 0xC000002D;
inline constexpr X_STATUS kInvalidParameterMix = 0xC0000030;
inline constexpr X_STATUS kDiskCorrupt = 0xC0000032;
inline constexpr X_STATUS kObjectNameInvalid = 0xC0000033;
inline constexpr X_STATUS kObjectNameNotFound = 0xC0000034;
inline constexpr X_STATUS kObjectNameCollision = 0xC0000035;
inline constexpr X_STATUS kPortDisconnected = 0xC0000037;
inline constexpr X_STATUS kObjectPathInvalid = 0xC0000039;
inline constexpr X_STATUS kObjectPathNotFound = 0xC000003A;
inline constexpr X_STATUS kObjectPathSyntaxBad = 0xC000003B;
inline constexpr X_STATUS kDataError = 0xC000003E;
inline constexpr X_STATUS kCrcError = 0xC000003F;
inline constexpr X_STATUS kSharingViolation = 0xC0000043;
inline constexpr X_STATUS kQuotaExceeded = 0xC0000044;
inline constexpr X_STATUS kInvalidPageProtection = 0xC0000045;
inline constexpr X_STATUS kMutantNotOwned = 0xC0000046;
inline constexpr X_STATUS kSemaphoreLimitExceeded = 0xC0000047;
inline constexpr X_STATUS kSuspendCountExceeded = 0xC000004A;
inline constexpr X_STATUS kThreadIsTerminating = 0xC000004B;
inline constexpr X_STATUS kFileLockConflict = 0xC0000054;
inline constexpr X_STATUS kLockNotGranted = 0xC0000055;
inline constexpr X_STATUS kDeletePending = 0xC0000056;
inline constexpr X_STATUS kProcedureNotFound = 0xC000007A;
inline constexpr X_STATUS kDiskFull = 0xC000007F;
inline constexpr X_STATUS kInsufficientResources = 0xC000009A;
inline constexpr X_STATUS kDeviceDataError = 0xC000009C;
inline constexpr X_STATUS kDeviceNotConnected = 0xC000009D;
inline constexpr X_STATUS kFreeNotAtBase = 0xC000009F;
inline constexpr X_STATUS kMemoryNotAllocated = 0xC00000A0;
inline constexpr X_STATUS kMediaWriteProtected = 0xC00000A2;
inline constexpr X_STATUS kDeviceNotReady = 0xC00000A3;
inline constexpr X_STATUS kIoTimeout = 0xC00000B5;
inline constexpr X_STATUS kFileIsADirectory = 0xC00000BA;
inline constexpr X_STATUS kNotSupported = 0xC00000BB;
inline constexpr X_STATUS kNotSameDevice = 0xC00000D4;
// The numbered variants are consecutive: argument n from 1 to 4 has the code 0xC00000EE + n, so
// argument 3 gives 0xC00000F1.
inline constexpr X_STATUS kInvalidParameter1 = 0xC00000EF;
inline constexpr X_STATUS kInvalidParameter2 = 0xC00000F0;
inline constexpr X_STATUS kInvalidParameter3 = 0xC00000F1;
inline constexpr X_STATUS kInvalidParameter4 = 0xC00000F2;
inline constexpr X_STATUS kDirectoryNotEmpty = 0xC0000101;
inline constexpr X_STATUS kFileCorrupt = 0xC0000102;
inline constexpr X_STATUS kNotADirectory = 0xC0000103;
inline constexpr X_STATUS kNameTooLong = 0xC0000106;
inline constexpr X_STATUS kCancelled = 0xC0000120;
inline constexpr X_STATUS kCannotDelete = 0xC0000121;
inline constexpr X_STATUS kFileDeleted = 0xC0000123;
inline constexpr X_STATUS kFileClosed = 0xC0000128;
inline constexpr X_STATUS kDllNotFound = 0xC0000135;
inline constexpr X_STATUS kOrdinalNotFound = 0xC0000138;
inline constexpr X_STATUS kEntryPointNameNotFound = 0xC0000139;
inline constexpr X_STATUS kDllInitFailed = 0xC0000142;
inline constexpr X_STATUS kNotFound = 0xC0000225;
inline constexpr X_STATUS kConnectionRefused = 0xC0000236;
inline constexpr X_STATUS kEntryPointNotFound = 0xC0000263;

// The limit takes in informational and warning codes as well as errors, so it is wider than a test
// of the top bit: 0x40000000 fails here though that bit is clear.
constexpr bool Failed(X_STATUS status) { return status >= 0x40000000; }

}  // namespace qel::status

// Error numbers: a thread's last error, and the result of most system library calls.
namespace qel::error {

inline constexpr X_RESULT kSuccess = 0;
inline constexpr X_RESULT kInvalidFunction = 1;
inline constexpr X_RESULT kFileNotFound = 2;
inline constexpr X_RESULT kPathNotFound = 3;
inline constexpr X_RESULT kAccessDenied = 5;
inline constexpr X_RESULT kInvalidHandle = 6;
inline constexpr X_RESULT kNotEnoughMemory = 8;
inline constexpr X_RESULT kNotSameDevice = 17;
inline constexpr X_RESULT kNoMoreFiles = 18;
inline constexpr X_RESULT kWriteProtect = 19;
inline constexpr X_RESULT kNotReady = 21;
inline constexpr X_RESULT kCrc = 23;
inline constexpr X_RESULT kBadLength = 24;
inline constexpr X_RESULT kSectorNotFound = 27;
inline constexpr X_RESULT kGeneralFailure = 31;
inline constexpr X_RESULT kSharingViolation = 32;
inline constexpr X_RESULT kLockViolation = 33;
inline constexpr X_RESULT kWrongDisk = 34;
inline constexpr X_RESULT kEndOfFile = 38;
inline constexpr X_RESULT kNotSupported = 50;
inline constexpr X_RESULT kInvalidParameter = 87;
inline constexpr X_RESULT kDiskFull = 112;
inline constexpr X_RESULT kSemaphoreTimeout = 121;
inline constexpr X_RESULT kInsufficientBuffer = 122;
inline constexpr X_RESULT kInvalidName = 123;
inline constexpr X_RESULT kModuleNotFound = 126;
inline constexpr X_RESULT kProcedureNotFound = 127;
inline constexpr X_RESULT kDirectoryNotEmpty = 145;
inline constexpr X_RESULT kSignalRefused = 156;
inline constexpr X_RESULT kBadArguments = 160;
inline constexpr X_RESULT kBadPathName = 161;
inline constexpr X_RESULT kBusy = 170;
inline constexpr X_RESULT kInvalidOrdinal = 182;
inline constexpr X_RESULT kAlreadyExists = 183;
inline constexpr X_RESULT kFileNameTooLong = 206;
inline constexpr X_RESULT kMoreData = 234;
inline constexpr X_RESULT kWaitTimeout = 258;
inline constexpr X_RESULT kNoMoreItems = 259;
inline constexpr X_RESULT kNotADirectory = 267;
inline constexpr X_RESULT kNotOwner = 288;
inline constexpr X_RESULT kTooManyPosts = 298;
inline constexpr X_RESULT kMessageNotFound = 317;
inline constexpr X_RESULT kInvalidAddress = 487;
inline constexpr X_RESULT kOperationAborted = 995;
inline constexpr X_RESULT kIoIncomplete = 996;
inline constexpr X_RESULT kIoPending = 997;
inline constexpr X_RESULT kNoAccess = 998;
inline constexpr X_RESULT kSwapError = 999;
inline constexpr X_RESULT kDllInitFailed = 1114;
inline constexpr X_RESULT kDeviceNotConnected = 1167;
inline constexpr X_RESULT kNotFound = 1168;
inline constexpr X_RESULT kCancelled = 1223;
inline constexpr X_RESULT kConnectionRefused = 1225;
inline constexpr X_RESULT kFileCorrupt = 1392;
inline constexpr X_RESULT kDiskCorrupt = 1393;
inline constexpr X_RESULT kNoSystemResources = 1450;
inline constexpr X_RESULT kFunctionFailed = 1627;
inline constexpr X_RESULT kUnrecognizedMedia = 1785;
inline constexpr X_RESULT kNotEnoughQuota = 1816;

// Any value but 0 fails, even one that reports progress or a normal end, such as kIoPending or
// kNoMoreItems. Callers have to pick those out beforehand.
constexpr bool Failed(X_RESULT result) { return result != kSuccess; }

}  // namespace qel::error

// Results of the system apps' messages. The top bit marks a failure.
namespace qel::hresult {

// Keeps 0 as 0 and puts the low 16 bits of any other number under the prefix. The error numbers
// above are all below 0x10000, so none loses bits. The test sees the whole value before the mask,
// so even 0x10000 stays a failure, as 0x80070000. Do not pass a kernel status: 0xC0000225 would
// become 0x80070225, which stands for error number 549, not for kNotFound.
constexpr X_HRESULT FromError(X_RESULT result) {
  constexpr X_HRESULT kErrorFacility = 0x80070000;
  return error::Failed(result) ? kErrorFacility | (result & 0xFFFF) : 0;
}

inline constexpr X_HRESULT kSuccess = 0x00000000;
// 1168 is 0x490, so this is 0x80070490. As a compile-time constant it needs FromError defined
// above it.
inline constexpr X_HRESULT kNotFound = FromError(error::kNotFound);

// The shift leaves the top bit, so 0x80070490 fails, while a nonzero code with that bit clear is a
// success. A bare error number such as 1168 would pass as one too: convert it with FromError
// first.
constexpr bool Failed(X_HRESULT result) { return result >> 31; }

}  // namespace qel::hresult
