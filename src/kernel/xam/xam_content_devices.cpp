/*
 * Answers questions about storage devices from a fixed table of made-up ones. The name, state and
 * data queries look a device up by its id, while the enumerator is filled with the whole table
 * when it is created. Describe() builds the guest's record for both the data query and the
 * enumerator, so the two agree.
 */
#include <qel/ppc/export.h>
#include <qel/system/xam/content_device.h>
#include <qel/system/xenumerator.h>

#include <iterator>

#include "kernel/guest_access.h"
#include "kernel/xam/apps/app_ids.h"
#include "kernel/xam/guest_text.h"
#include "kernel/xam/results.h"
#include "kernel/xam/users.h"

// Which storage devices there are.

namespace qel::kernel::xam {
namespace {

using system::xam::DummyDeviceInfo;
using system::xam::GetDummyDeviceInfo;

// The guest's layout: 4 + 4 + 8 + 8 bytes and 28 UTF-16 units make 80.
struct X_CONTENT_DEVICE_DATA {
  be_u32 device_id;
  be_u32 device_type;
  be_u64 total_bytes;
  be_u64 free_bytes;
  be_u16 name[28];
};
static_assert(sizeof(X_CONTENT_DEVICE_DATA) == 80);

// The initializer leaves out the name, which is therefore zeroed before the text is written, and
// no stray host bytes reach the guest behind it.
X_CONTENT_DEVICE_DATA Describe(const DummyDeviceInfo& device) {
  X_CONTENT_DEVICE_DATA data = {device.device_id, device.device_type, device.total_bytes,
                                device.free_bytes};
  WriteWideText(data.name, std::size(data.name), device.name);
  return data;
}

}  // namespace

X_RESULT XamContentGetDeviceName_entry(u32 device_id, be_u16* buffer, u32 capacity) {
  const DummyDeviceInfo* device = GetDummyDeviceInfo(device_id);
  if (!device) return error::kDeviceNotConnected;
  // One unit more than the name is needed for the terminator: a name of 10 units fits from a
  // capacity of 11. If it does not fit, the buffer is left alone.
  if (capacity <= device->name.size()) return error::kInsufficientBuffer;
  WriteWideText(buffer, capacity, device->name);
  return error::kSuccess;
}
QEL_EXPORT(XamContentGetDeviceName)

X_RESULT XamContentGetDeviceState_entry(u32 device_id, OverlappedPtr overlapped) {
  if (GetDummyDeviceInfo(device_id)) return Complete(overlapped, error::kSuccess);
  // The error takes two forms. Without an overlapped record it is returned directly; with one, the
  // call itself is pending, and the record gets kFunctionFailed with the actual reason as its
  // extended error.
  if (!overlapped) return error::kDeviceNotConnected;
  system::kernel_state()->CompleteOverlappedImmediateEx(overlapped, error::kFunctionFailed,
                                                        error::kDeviceNotConnected, 0);
  return error::kIoPending;
}
QEL_EXPORT(XamContentGetDeviceState)

X_RESULT XamContentGetDeviceData_entry(u32 device_id, X_CONTENT_DEVICE_DATA* data) {
  const DummyDeviceInfo* device = GetDummyDeviceInfo(device_id);
  if (!device) return error::kDeviceNotConnected;
  if (!data) return error::kInvalidParameter;
  *data = Describe(*device);
  return error::kSuccess;
}
QEL_EXPORT(XamContentGetDeviceData)

u32 XamContentCreateDeviceEnumerator_entry(u32, u32, u32 items_per_enumerate,
                                           MappedPtr<be_u32> buffer_size_out,
                                           MappedPtr<be_u32> handle_out) {
  if (!handle_out) return error::kInvalidParameter;
  // Stored before the enumerator exists, so the title gets it even if Initialize() fails. For 4
  // items it is 4 * 80 = 320 bytes.
  StoreResult(buffer_size_out, items_per_enumerate * u32{sizeof(X_CONTENT_DEVICE_DATA)});
  const auto enumerator = system::make_object<system::XStaticEnumerator<X_CONTENT_DEVICE_DATA>>(
      system::kernel_state(), items_per_enumerate);
  const X_STATUS result = enumerator->Initialize(kNoUser, apps::kXamAppId, 0x2000A, 0x20009, 0);
  if (status::Failed(result)) {
    enumerator->ReleaseHandle();
    return result;
  }
  for (const DummyDeviceInfo& device : system::xam::kDummyDevices) {
    *enumerator->AppendItem() = Describe(device);
  }
  *handle_out = enumerator->handle();
  return error::kSuccess;
}
QEL_EXPORT(XamContentCreateDeviceEnumerator)

}  // namespace qel::kernel::xam
