/*
 * Reads the next batch from an enumerator of whatever kind through its virtual WriteItems(). Both
 * ways of calling share WriteBatch(): without an overlapped record it runs at once, otherwise on
 * the dispatch thread with the same checks.
 */
#include <qel/ppc/export.h>
#include <qel/system/xenumerator.h>

#include "kernel/guest_access.h"
#include "kernel/xam/results.h"

// Taking the items of any enumerator.

namespace qel::kernel::xam {
namespace {

using system::XEnumerator;

X_RESULT WriteBatch(XEnumerator& enumerator, MappedPtr<u8> buffer, u32 buffer_size, u32& count) {
  // Set first, so that each early return, and a WriteItems() that finds nothing more, reports 0
  // items.
  count = 0;
  if (!buffer) return error::kInvalidParameter;
  // Room for a full batch is required even if fewer items are left.
  if (buffer_size < enumerator.batch_size()) return error::kInsufficientBuffer;
  // Takes both views of the buffer: the host pointer to write through, and the guest address for
  // records that refer to texts inside it.
  return enumerator.WriteItems(buffer, buffer.host_address(), &count);
}

}  // namespace

// With an overlapped record, the count is reported only as that record's length.
X_RESULT XamEnumerate_entry(u32 handle, u32 flags, MappedPtr<u8> buffer, u32 buffer_size,
                            MappedPtr<be_u32> count_out, OverlappedPtr overlapped) {
  const auto enumerator = LookupObject<XEnumerator>(handle);
  if (!overlapped) {
    u32 count = 0;
    const X_RESULT result =
        enumerator ? WriteBatch(*enumerator, buffer, buffer_size, count) : error::kInvalidHandle;
    StoreResult(count_out, count);
    return result;
  }
  if (!enumerator) return error::kInvalidHandle;
  // Captures by value, because it runs after this function may have returned. The item count goes
  // into the length.
  system::kernel_state()->CompleteOverlappedDeferredEx(
      [=](u32& extended_error, u32& length) {
        const X_RESULT result = WriteBatch(*enumerator, buffer, buffer_size, length);
        extended_error = hresult::FromError(result);
        return result;
      },
      overlapped);
  return error::kIoPending;
}
QEL_EXPORT(XamEnumerate)

X_RESULT XamCreateEnumeratorHandle_entry() { return error::kInvalidParameter; }
QEL_EXPORT(XamCreateEnumeratorHandle)

// The guest must close the handle once more afterwards.
X_STATUS XamGetPrivateEnumStructureFromHandle_entry(u32 handle, MappedPtr<be_u32> object_out) {
  const auto enumerator = LookupObject<XEnumerator>(handle);
  if (!enumerator) return status::kInvalidHandle;
  enumerator->RetainHandle();
  StoreResult(object_out, enumerator->guest_object());
  return status::kSuccess;
}
QEL_EXPORT(XamGetPrivateEnumStructureFromHandle)

}  // namespace qel::kernel::xam
