/*
 * Translates kernel status codes into Win32 error codes, for guest code through the export and for
 * other kernel code through the function declared in calls.h. Codes that need no table are dealt
 * with first: success, application-defined codes and those that already carry a Win32 error. The
 * remaining ones are looked up by binary search in a sorted constant table, and a status without
 * an entry gets a general "message not found" error. Nothing here keeps state, so calls from
 * several threads don't affect each other.
 */
#include <qel/ppc/export.h>
#include <qel/status.h>

#include <algorithm>
#include <iterator>

#include "kernel/xboxkrnl/calls.h"

namespace qel::kernel::xboxkrnl {
namespace {

// One row of the table. Several statuses may share an error, as a pending deletion and a denied
// access both do, so the translation can't be reversed.
struct ErrorCode {
  X_STATUS status;
  X_RESULT error;
};

// In ascending order.
constexpr ErrorCode kErrorCodes[] = {
    {status::kTimeout, error::kWaitTimeout},
    {status::kPending, error::kIoPending},
    {status::kDatatypeMisalignment, error::kNoAccess},
    {status::kBufferOverflow, error::kMoreData},
    {status::kNoMoreFiles, error::kNoMoreFiles},
    {status::kDeviceBusy, error::kBusy},
    {status::kNoMoreEntries, error::kNoMoreItems},
    {status::kUnsuccessful, error::kGeneralFailure},
    {status::kNotImplemented, error::kInvalidFunction},
    {status::kInvalidInfoClass, error::kInvalidParameter},
    {status::kInfoLengthMismatch, error::kBadLength},
    {status::kAccessViolation, error::kNoAccess},
    {status::kInPageError, error::kSwapError},
    {status::kInvalidHandle, error::kInvalidHandle},
    {status::kInvalidClientId, error::kInvalidParameter},
    {status::kInvalidParameter, error::kInvalidParameter},
    {status::kNoSuchDevice, error::kFileNotFound},
    {status::kNoSuchFile, error::kFileNotFound},
    {status::kInvalidDeviceRequest, error::kInvalidFunction},
    {status::kEndOfFile, error::kEndOfFile},
    {status::kWrongVolume, error::kWrongDisk},
    {status::kNoMediaInDevice, error::kNotReady},
    {status::kUnrecognizedMedia, error::kUnrecognizedMedia},
    {status::kNonexistentSector, error::kSectorNotFound},
    {status::kNoMemory, error::kNotEnoughMemory},
    {status::kConflictingAddresses, error::kInvalidAddress},
    {status::kNotMappedView, error::kInvalidAddress},
    {status::kUnableToFreeMemory, error::kInvalidParameter},
    {status::kInvalidSystemService, error::kInvalidFunction},
    {status::kAlreadyCommitted, error::kAccessDenied},
    {status::kAccessDenied, error::kAccessDenied},
    {status::kBufferTooSmall, error::kInsufficientBuffer},
    {status::kObjectTypeMismatch, error::kInvalidHandle},
    {status::kNotCommitted, error::kInvalidAddress},
    {status::kInvalidParameterMix, error::kInvalidParameter},
    {status::kDiskCorrupt, error::kDiskCorrupt},
    {status::kObjectNameInvalid, error::kInvalidName},
    {status::kObjectNameNotFound, error::kFileNotFound},
    {status::kObjectNameCollision, error::kAlreadyExists},
    {status::kPortDisconnected, error::kInvalidHandle},
    {status::kObjectPathInvalid, error::kBadPathName},
    {status::kObjectPathNotFound, error::kPathNotFound},
    {status::kObjectPathSyntaxBad, error::kBadPathName},
    {status::kDataError, error::kCrc},
    {status::kCrcError, error::kCrc},
    {status::kSharingViolation, error::kSharingViolation},
    {status::kQuotaExceeded, error::kNotEnoughQuota},
    {status::kInvalidPageProtection, error::kInvalidParameter},
    {status::kMutantNotOwned, error::kNotOwner},
    {status::kSemaphoreLimitExceeded, error::kTooManyPosts},
    {status::kSuspendCountExceeded, error::kSignalRefused},
    {status::kThreadIsTerminating, error::kAccessDenied},
    {status::kFileLockConflict, error::kLockViolation},
    {status::kLockNotGranted, error::kLockViolation},
    {status::kDeletePending, error::kAccessDenied},
    {status::kProcedureNotFound, error::kProcedureNotFound},
    {status::kDiskFull, error::kDiskFull},
    {status::kInsufficientResources, error::kNoSystemResources},
    {status::kDeviceDataError, error::kCrc},
    {status::kDeviceNotConnected, error::kDeviceNotConnected},
    {status::kFreeNotAtBase, error::kInvalidAddress},
    {status::kMemoryNotAllocated, error::kInvalidAddress},
    {status::kMediaWriteProtected, error::kWriteProtect},
    {status::kDeviceNotReady, error::kNotReady},
    {status::kIoTimeout, error::kSemaphoreTimeout},
    {status::kFileIsADirectory, error::kAccessDenied},
    {status::kNotSupported, error::kNotSupported},
    {status::kNotSameDevice, error::kNotSameDevice},
    {status::kInvalidParameter1, error::kInvalidParameter},
    {status::kInvalidParameter2, error::kInvalidParameter},
    {status::kInvalidParameter3, error::kInvalidParameter},
    {status::kInvalidParameter4, error::kInvalidParameter},
    {status::kDirectoryNotEmpty, error::kDirectoryNotEmpty},
    {status::kFileCorrupt, error::kFileCorrupt},
    {status::kNotADirectory, error::kNotADirectory},
    {status::kNameTooLong, error::kFileNameTooLong},
    {status::kCancelled, error::kOperationAborted},
    {status::kCannotDelete, error::kAccessDenied},
    {status::kFileDeleted, error::kAccessDenied},
    {status::kFileClosed, error::kInvalidHandle},
    {status::kDllNotFound, error::kModuleNotFound},
    {status::kOrdinalNotFound, error::kInvalidOrdinal},
    {status::kEntryPointNameNotFound, error::kProcedureNotFound},
    {status::kDllInitFailed, error::kDllInitFailed},
    {status::kNotFound, error::kNotFound},
    {status::kConnectionRefused, error::kConnectionRefused},
    {status::kEntryPointNotFound, error::kProcedureNotFound},
};
// The binary search below needs this order, and a row added in the wrong place fails the build
// here. Statuses compare as unsigned numbers: 0x00000102 comes first, then those from 0x80000000,
// then those from 0xC0000000.
static_assert(std::ranges::is_sorted(kErrorCodes, {}, &ErrorCode::status));

}  // namespace

// The declaration in calls.h returns u32. Both must name the same type, as functions can't differ
// in their return type alone.
X_RESULT plRtlNtStatusToDosError(X_STATUS status) {
  // Bit 29, which marks codes that applications define for themselves. They have no counterpart in
  // the table.
  constexpr u32 kApplicationDefined = 0x20000000;
  // Bits 16 to 27, so the severity in the top bits plays no part in the comparison.
  constexpr u32 kFacility = 0x0FFF0000;
  constexpr u32 kErrorFacility = 0x00070000;  // carries an error code in its lower half
  // Success and application codes pass through unchanged: 0 gives 0, and 0xE0000001 gives
  // 0xE0000001.
  if (status == 0 || status & kApplicationDefined) return status;
  // Undoes the wrapping of a Win32 error in a status. For 0x80070057 the masked facility is
  // 0x00070000, and the lower half gives error 0x57, which is 87.
  if ((status & kFacility) == kErrorFacility) return status & 0xFFFF;
  // Finds the first row whose status is not below the one sought, which is either the match or the
  // place where it would be.
  const auto found = std::ranges::lower_bound(kErrorCodes, status, {}, &ErrorCode::status);
  // The end has to be ruled out before the row is read. A status that isn't listed lands on its
  // next higher neighbour, whose error would be wrong for it, so the row's status is compared too.
  // For 0xC0000008 the row matches and gives the invalid handle error, 6.
  return found != std::end(kErrorCodes) && found->status == status ? found->error
                                                                   : error::kMessageNotFound;
}

// The guest's way in. The work stays in the plain function so that both routes give the same
// answer.
X_RESULT RtlNtStatusToDosError_entry(X_STATUS status) { return plRtlNtStatusToDosError(status); }
QEL_EXPORT(RtlNtStatusToDosError)

}  // namespace qel::kernel::xboxkrnl
