/*
 * Answers small queries about the console and the running title, many with fixed values. The
 * resource locator exports differ only in their module and container and share one function that
 * builds the text. Texts are put together in UTF-8 and converted to UTF-16 for the guest's buffer.
 * The online schema is the one answer that is built on first use and then kept.
 */
#include <qel/kernel/video_mode.h>
#include <qel/kernel/xam.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/string/utf8.h>
#include <qel/system/flags.h>
#include <qel/system/user_module.h>
#include <qel/system/util/xdbf.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>

#include "kernel/guest_access.h"
#include "kernel/xam/guest_text.h"
#include "kernel/xam/module.h"
#include "kernel/xam/results.h"
#include "kernel/xboxkrnl/time_zone.h"

// Queries about the console and the title: ids, dates, resource locators, system memory.

namespace qel::kernel::xam {
namespace {

// Returns 0 when out of memory.
u32 CreateOnlineSchema() {
  static constexpr u32 kEmptySchema[] = {0, 0, 0, 0x2C, 0x2C, 0x2C, 4, 0x2C, 0, 0x2C0000, 0x18};
  // The header and its data share one allocation, and the header refers to the data behind it. At
  // address 0x1000, data_address is 0x1008 and data_size is 11 * 4 = 44.
  struct Record {
    be_u32 data_address;
    be_u32 data_size;
    be_u32 data[std::size(kEmptySchema)];
  };
  const u32 address = GuestMemory().SystemHeapAlloc(sizeof(Record));
  if (Record* record = FromGuest<Record>(address)) {
    record->data_address = address + u32{offsetof(Record, data)};
    record->data_size = sizeof(record->data);
    // Copied element by element, because each value changes to big-endian on assignment.
    std::ranges::copy(kEmptySchema, record->data);
  }
  return address;
}

// Module 0 means a file of the system's own.
X_RESULT keXamBuildResourceLocator(u64 module, const std::string& container, u32 resource_ptr,
                                   be_u16* buffer, u32 capacity) {
  const std::string resource = ReadWideTextAsUtf8(resource_ptr);
  std::string locator;
  if (module) {
    locator = fmt::format("section://{:X},{}#{}", static_cast<u32>(module), container, resource);
  } else {
    QEL_LOG_DEBUG(log::krnl, "XamBuildResourceLocator({0}) returning locator to local file {0}.xzp",
                  container);
    locator = fmt::format("file://media:/{}.xzp#{}", container, resource);
  }
  WriteWideText(buffer, capacity, string::to_utf16(locator));
  return error::kSuccess;
}

}  // namespace

bool XamFeatureEnabled_entry() { return false; }
QEL_EXPORT(XamFeatureEnabled)

u32 XamGetSystemVersion_entry() { return 0; }
QEL_EXPORT(XamGetSystemVersion)

void XCustomRegisterDynamicActions_entry() {}
QEL_EXPORT(XCustomRegisterDynamicActions)

u32 XGetAVPack_entry() {
  constexpr u32 kAvPack = 6;
  QEL_LOG_NOISY_TRACE(log::krnl, "[XGetAVPack] -> {}", kAvPack);
  return kAvPack;
}
QEL_EXPORT(XGetAVPack)

// The console accepts games of every region.
u32 plXGetGameRegion() { return 0xFFFF; }
// The export uses the name with "_entry", while other code can call the same function by its plain
// name.
constexpr auto& XGetGameRegion_entry = plXGetGameRegion;
QEL_EXPORT(XGetGameRegion)

u32 plXGetLanguage() {
  // Both ends are valid. A setting outside the range falls back to English, so the title gets no
  // number beyond the known languages.
  constexpr u32 kFirst = std::to_underlying(system::XLanguage::kEnglish);
  constexpr u32 kLast = std::to_underlying(system::XLanguage::kRussian);
  const u32 language = FLAGS_user_language_storage_();
  return language >= kFirst && language <= kLast ? language : kFirst;
}
constexpr auto& XGetLanguage_entry = plXGetLanguage;
QEL_EXPORT(XGetLanguage)

void XGetVideoMode_entry(system::X_VIDEO_MODE* mode) {
  if (mode) xboxkrnl::VdQueryVideoMode(mode);
}
QEL_EXPORT(XGetVideoMode)

u32 XGetVideoCapabilities_entry() { return 0; }
QEL_EXPORT(XGetVideoCapabilities)

X_STATUS XamQueryLiveHiveW_entry() { return status::kInvalidParameter1; }
QEL_EXPORT(XamQueryLiveHiveW)

X_RESULT XamLoaderGetDvdTrayState_entry(MappedPtr<be_u32> state_out) {
  StoreResult(state_out, 1);
  return error::kSuccess;
}
QEL_EXPORT(XamLoaderGetDvdTrayState)

X_RESULT XamSwapDisc_entry(u32 disc_number) {
  QEL_LOG_DEBUG(log::krnl, "XamSwapDisc({}) - stub, returning success", disc_number);
  return error::kSuccess;
}
QEL_EXPORT(XamSwapDisc)

u32 XamGetCurrentTitleId_entry() { return system::kernel_state()->title_id(); }
QEL_EXPORT(XamGetCurrentTitleId)

X_STATUS XamGetExecutionId_entry(MappedPtr<be_u32> info_out) {
  const auto executable = system::kernel_state()->GetExecutableModule();
  // info_out is written only on success; without an executable or the header it keeps its old
  // value.
  if (!executable) return status::kNotFound;
  u32 address = 0;
  const X_STATUS result =
      executable->GetOptHeader(runtime::xex2_header_keys::kExecutionInfo, &address);
  if (status::Failed(result)) return result;
  StoreResult(info_out, address);
  return status::kSuccess;
}
QEL_EXPORT(XamGetExecutionId)

u32 XamGetOnlineSchema_entry() {
  XamModule::OnlineSchema& schema = XamModule::Get().online_schema();
  // The first caller allocates the schema, and callers that arrive meanwhile wait for it. After
  // that, everyone gets the same address, so the block is not allocated again for each call.
  std::call_once(schema.created, [&] { schema.address = CreateOnlineSchema(); });
  return schema.address;
}
QEL_EXPORT(XamGetOnlineSchema)

void XamFormatDateString_entry(u32, u64 file_time, MappedPtr<be_u16> buffer, u32 capacity) {
  const std::tm time = xboxkrnl::ToLocalTime(file_time);
  // std::tm counts months from 0 and years from 1900, hence the additions: month 0, day 5 and year
  // 105 become "01/05/2005".
  const std::string text =
      fmt::format("{:02d}/{:02d}/{}", time.tm_mon + 1, time.tm_mday, time.tm_year + 1900);
  WritePaddedWideText(buffer, capacity, string::to_utf16(text));
}
QEL_EXPORT(XamFormatDateString)

void XamFormatTimeString_entry(u32, u64 file_time, MappedPtr<be_u16> buffer, u32 capacity) {
  const std::tm time = xboxkrnl::ToLocalTime(file_time);
  // Uses the 24-hour clock with leading zeros, as in "09:05" or "17:30".
  const std::string text = fmt::format("{:02d}:{:02d}", time.tm_hour, time.tm_min);
  WritePaddedWideText(buffer, capacity, string::to_utf16(text));
}
QEL_EXPORT(XamFormatTimeString)

X_RESULT XamBuildResourceLocator_entry(u64 module, u32 container_ptr, u32 resource_ptr,
                                       be_u16* buffer, u32 capacity) {
  return keXamBuildResourceLocator(module, ReadWideTextAsUtf8(container_ptr), resource_ptr, buffer,
                                   capacity);
}
QEL_EXPORT(XamBuildResourceLocator)

X_RESULT XamBuildGamercardResourceLocator_entry(u32 resource_ptr, be_u16* buffer, u32 capacity) {
  // Module 0 selects a file of the system's own, so the title supplies only the resource. The
  // exports below do the same with other containers.
  return keXamBuildResourceLocator(0, "gamercrd", resource_ptr, buffer, capacity);
}
QEL_EXPORT(XamBuildGamercardResourceLocator)

X_RESULT XamBuildSharedSystemResourceLocator_entry(u32 resource_ptr, be_u16* buffer, u32 capacity) {
  return keXamBuildResourceLocator(0, "shrdres", resource_ptr, buffer, capacity);
}
QEL_EXPORT(XamBuildSharedSystemResourceLocator)

constexpr auto& XamBuildLegacySystemResourceLocator_entry =
    XamBuildSharedSystemResourceLocator_entry;
QEL_EXPORT(XamBuildLegacySystemResourceLocator)

X_RESULT XamBuildXamResourceLocator_entry(u32 resource_ptr, be_u16* buffer, u32 capacity) {
  return keXamBuildResourceLocator(0, "xam", resource_ptr, buffer, capacity);
}
QEL_EXPORT(XamBuildXamResourceLocator)

X_HRESULT XamAlloc_entry(u32 flags, u32 size, MappedPtr<be_u32> address_out) {
  constexpr X_HRESULT kOutOfMemory = 0x8007000E;
  if (!address_out) return kInvalidArgument;
  // A size of 0 is raised to 1, so it still asks for a real block. The address is stored even when
  // it is 0, and that also decides the result.
  const u32 address = GuestMemory().SystemHeapAlloc(std::max(size, 1u));
  *address_out = address;
  return address ? hresult::kSuccess : kOutOfMemory;
}
QEL_EXPORT(XamAlloc)

X_HRESULT XamFree_entry(u32 address) {
  GuestMemory().SystemHeapFree(address);
  return hresult::kSuccess;
}
QEL_EXPORT(XamFree)

}  // namespace qel::kernel::xam
