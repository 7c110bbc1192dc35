#pragma once

#include <qel/types.h>

#include <string_view>

// The storage devices that the guest sees. Content is stored in the same place on the host for
// both; the device only selects what an enumerator lists.
namespace qel::system::xam {

struct DummyDeviceInfo {
  u32 device_id;
  u32 device_type;
  u64 total_bytes;
  u64 free_bytes;
  std::u16string_view name;
};

inline constexpr u32 kHardDiskDeviceId = 1;
inline constexpr u32 kDiscDeviceId = 2;

inline constexpr DummyDeviceInfo kDummyDevices[] = {
    {kHardDiskDeviceId, 1, u64{20} << 30, u64{3} << 30, u"Dummy HDD"},
    {kDiscDeviceId, 4, u64{7} << 30, 0, u"Dummy ODD"},
};

// Null for an unknown id.
constexpr const DummyDeviceInfo* GetDummyDeviceInfo(u32 device_id) {
  for (const DummyDeviceInfo& device : kDummyDevices) {
    if (device.device_id == device_id) return &device;
  }
  return nullptr;
}

}  // namespace qel::system::xam
