#include <qel/cvar.h>
#include <qel/kernel/xam.h>
#include <qel/ppc/export.h>
#include <qel/status.h>
#include <qel/system/flags.h>

#include <algorithm>
#include <bit>

#include "kernel/xboxkrnl/guest_types.h"
#include "kernel/xboxkrnl/time_zone.h"

// The console's settings that titles read.

QEL_DEFINE_FLAG(uint32_t, user_country, 103, "Kernel", "User's country ID");

namespace qel::kernel::xboxkrnl {
namespace {

constexpr u16 kUserSettings = 3;

struct Setting {
  u16 id;
  u16 size;
  u32 (*value)();
};

// The bytes of a name or a date.
template <typename T>
u32 Pack(const T& value) {
  return std::bit_cast<be_u32>(value);
}

constexpr Setting kSettings[] = {
    {0x01, 4, [] { return static_cast<u32>(QueryTimeZone().bias); }},
    {0x02, 4, [] { return Pack(QueryTimeZone().standard.name); }},
    {0x03, 4, [] { return Pack(QueryTimeZone().other.name); }},
    {0x04, 4, [] { return Pack(QueryTimeZone().standard.begin); }},
    {0x05, 4, [] { return Pack(QueryTimeZone().other.begin); }},
    {0x06, 4, [] { return 0u; }},  // to be added in the standard season
    {0x07, 4, [] { return static_cast<u32>(QueryTimeZone().other_bias); }},
    {0x09, 4, xam::plXGetLanguage},
    {0x0C, 4, [] { return 0u; }},  // flags, of which one would switch the summer time off
    {0x0E, 1, [] { return FLAGS_user_country_storage_(); }},
};

}  // namespace

// Without a buffer only the required size is returned.
X_STATUS ExGetXConfigSetting_entry(u16 category, u16 id, MappedPtr<u8> buffer, u16 buffer_size,
                                   MappedPtr<be_u16> required_size) {
  if (category != kUserSettings) return status::kInvalidParameter1;
  const auto setting = std::ranges::find(kSettings, id, &Setting::id);
  if (setting == std::end(kSettings)) return status::kInvalidParameter2;
  StoreResult(required_size, setting->size);
  if (!buffer) return status::kSuccess;
  if (buffer_size < setting->size) return status::kBufferTooSmall;
  const be_u32 value = setting->value();
  const u8* const end = reinterpret_cast<const u8*>(&value + 1);
  std::copy(end - setting->size, end, buffer.host_address());
  return status::kSuccess;
}
QEL_EXPORT(ExGetXConfigSetting)

}  // namespace qel::kernel::xboxkrnl
