#pragma once

#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>

// How the system library's exports report their results.
namespace qel::kernel::xam {

inline constexpr X_RESULT kNoSuchUser = 1317;
inline constexpr X_HRESULT kInvalidArgument = hresult::FromError(error::kInvalidParameter);
inline constexpr X_HRESULT kUnspecifiedFailure = 0x80004005;

using OverlappedPtr = MappedPtr<system::XAM_OVERLAPPED>;

// For an export that has finished its work. If the guest passed an overlapped record, the result
// goes there and the export reports that it is pending.
inline X_RESULT Complete(OverlappedPtr overlapped, X_RESULT result) {
  if (!overlapped) return result;
  system::kernel_state()->CompleteOverlappedImmediate(overlapped, result);
  return error::kIoPending;
}

}  // namespace qel::kernel::xam
