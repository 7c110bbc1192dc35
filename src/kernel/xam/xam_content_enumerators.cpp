/*
 * Creates enumerators over content packages, which a title then reads with XamEnumerate. The plain
 * one lists the running title's content on the hard disk; the aggregate one adds titles that share
 * content with it and the packages on the disc. Both check the device first, initialize the
 * enumerator, append the items from each selected device and write the handle out last. A valid
 * device without matching content gives an empty enumerator, not an error.
 */
#include <qel/filesystem/vfs.h>
#include <qel/filesystem/wildcard.h>
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/string/utf8.h>
#include <qel/system/user_module.h>
#include <qel/system/xam/content_device.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xenumerator.h>
#include <qel/system/xex_module.h>

#include <charconv>
#include <utility>
#include <vector>

#include "kernel/guest_access.h"
#include "kernel/xam/apps/app_ids.h"
#include "kernel/xam/results.h"
#include "kernel/xam/users.h"

// Listing content. An enumerator's items are fixed when it is created.

namespace qel::kernel::xam {
namespace {

using namespace system::xam;
using system::XContentType;
using system::XStaticEnumerator;

constexpr u32 kAnyDevice = 0;

// Accepts 0 for every device, or the id of a known one. Other ids are refused before an enumerator
// is created.
bool IsValidDevice(u32 device_id) {
  return device_id == kAnyDevice || GetDummyDeviceInfo(device_id);
}

bool Selects(u32 requested_id, u32 device_id) {
  return requested_id == kAnyDevice || requested_id == device_id;
}

// The user's own content, then what all users share.
template <typename Item>
void AddHardDiskContent(XStaticEnumerator<Item>& enumerator, u64 xuid, XContentType type,
                        u32 title_id) {
  // Appends what one owner has. The order of the calls below is the order in which the title sees
  // the items.
  const auto add = [&](u64 owner) {
    const ContentManager& content = *system::kernel_state()->content_manager();
    for (const Item& item : content.ListContent(kHardDiskDeviceId, owner, type, title_id)) {
      *enumerator.AppendItem() = item;
    }
  };
  // If the caller asks for kAllUsers itself, this step is skipped; the shared content would
  // otherwise be listed twice.
  if (xuid != kAllUsers) add(xuid);
  add(kAllUsers);
}

// The running title comes first, followed by the alternate ids that its executable names. Without
// a loaded executable, the running title is the only entry.
std::vector<u32> TitlesSharingContent() {
  std::vector<u32> titles;
  const auto executable = system::kernel_state()->GetExecutableModule();
  if (executable && executable->xex_module()) {
    titles = executable->xex_module()->opt_alternate_title_ids();
  }
  titles.insert(titles.begin(), kRunningTitle);
  return titles;
}

// Hexadecimal with an optional "-" and "0x", up to the first other character; else 0.
u32 ParseTitleId(std::string_view name) {
  // The sign and prefix are removed by hand, because std::from_chars accepts neither for an
  // unsigned number in base 16. "-0x10" becomes 0x10 and then wraps to 0xFFFFFFF0, while "12G4"
  // gives 0x12.
  const bool is_negative = name.starts_with('-');
  if (is_negative) name.remove_prefix(1);
  if (name.starts_with("0x")) name.remove_prefix(2);
  // Stays 0 if there is no digit or the number needs more than 32 bits, since std::from_chars then
  // leaves it unchanged.
  u32 id = 0;
  std::from_chars(name.data(), name.data() + name.size(), id, 16);
  return is_negative ? -id : id;
}

std::vector<filesystem::Entry*> FindChildren(filesystem::Entry* folder, std::string_view pattern) {
  std::vector<filesystem::Entry*> children;
  // Callers pass the result of ResolvePath() unchecked, so a path that is not there simply has no
  // children.
  if (!folder) return children;
  filesystem::WildcardEngine engine;
  engine.SetRule(pattern);
  // Keeps the position between calls; the loop ends when IterateChildren() returns null.
  u64 cursor = 0;
  while (auto* child = folder->IterateChildren(engine, &cursor)) children.push_back(child);
  return children;
}

// The packages on the game's disc are at Content\XUID\TITLE\TYPE\NAME.
void AddODDContentTest(XStaticEnumerator<XCONTENT_AGGREGATE_DATA>& enumerator, XContentType type) {
  filesystem::Entry* const root =
      system::kernel_state()->file_system()->ResolvePath("game:\\Content\\0000000000000000");
  // Only names of exactly eight characters are taken as title folders, and below only names of
  // sixteen as packages.
  for (filesystem::Entry* title : FindChildren(root, "????????")) {
    filesystem::Entry* const folder =
        title->ResolvePath(fmt::format("{:08X}", std::to_underlying(type)));
    // The type folder is named by eight upper-case hexadecimal digits: type 2 is looked for in
    // "00000002".
    for (const filesystem::Entry* package : FindChildren(folder, "????????????????")) {
      XCONTENT_AGGREGATE_DATA& item = *enumerator.AppendItem();
      item.device_id = kDiscDeviceId;
      item.content_type = type;
      // The folder entry is the only source used here, so its name serves as both the display name
      // and the file name.
      item.set_display_name(string::to_utf16(package->name()));
      item.set_file_name(package->name());
      item.title_id = ParseTitleId(title->name());
    }
  }
}

}  // namespace

u32 XamContentCreateEnumerator_entry(u32 user_index, u32 device_id, XContentType type,
                                     u32 content_flags, u32 items_per_enumerate,
                                     MappedPtr<be_u32> buffer_size_out,
                                     MappedPtr<be_u32> handle_out) {
  // On this path the size is set to 0, so the title does not go on with an old value.
  if (!IsValidDevice(device_id) || !handle_out) {
    StoreResult(buffer_size_out, 0);
    return kInvalidArgument;
  }
  StoreResult(buffer_size_out, items_per_enumerate * u32{sizeof(XCONTENT_DATA)});
  const auto enumerator = system::make_object<XStaticEnumerator<XCONTENT_DATA>>(
      system::kernel_state(), items_per_enumerate);
  const X_STATUS result = enumerator->Initialize(kAnyUser, apps::kXamAppId, 0x20005, 0x20007, 0);
  if (status::Failed(result)) {
    enumerator->ReleaseHandle();
    return result;
  }
  // Only the hard disk adds items here. Asking for the disc is valid but gives an empty list.
  if (Selects(device_id, kHardDiskDeviceId)) {
    AddHardDiskContent(*enumerator, Profile().xuid(), type, kRunningTitle);
  }
  QEL_LOG_DEBUG(log::krnl, "XamContentCreateEnumerator: added {} items to enumerator",
                enumerator->item_count());
  *handle_out = enumerator->handle();
  return error::kSuccess;
}
QEL_EXPORT(XamContentCreateEnumerator)

u32 XamContentAggregateCreateEnumerator_entry(u64 xuid, u32 device_id, XContentType type, u32,
                                              MappedPtr<be_u32> handle_out) {
  using Extra = system::X_KENUMERATOR_CONTENT_AGGREGATE;
  if (!IsValidDevice(device_id) || !handle_out) return kInvalidArgument;
  // The batch size is fixed at 1, so each call of XamEnumerate returns a single item.
  const auto enumerator =
      system::make_object<XStaticEnumerator<XCONTENT_AGGREGATE_DATA>>(system::kernel_state(), 1);
  // Initialize() points this at the additional bytes requested for the guest object. They are
  // filled in only after it has succeeded, with a marker and the enumerator's own handle.
  void* extra = nullptr;
  const X_STATUS result =
      enumerator->Initialize(kAnyUser, apps::kXamAppId, 0x2000E, 0x20010, 0, sizeof(Extra), &extra);
  if (status::Failed(result)) {
    enumerator->ReleaseHandle();
    return result;
  }
  *static_cast<Extra*>(extra) = {Extra::kMagic, enumerator->handle()};

  if (Selects(device_id, kHardDiskDeviceId)) {
    // Shared content is listed again for each title, because the title id is part of the query.
    for (const u32 title_id : TitlesSharingContent()) {
      AddHardDiskContent(*enumerator, xuid, type, title_id);
    }
  }
  if (Selects(device_id, kDiscDeviceId)) AddODDContentTest(*enumerator, type);
  QEL_LOG_DEBUG(log::krnl, "XamContentAggregateCreateEnumerator: added {} items to enumerator",
                enumerator->item_count());
  *handle_out = enumerator->handle();
  return error::kSuccess;
}
QEL_EXPORT(XamContentAggregateCreateEnumerator)

}  // namespace qel::kernel::xam
