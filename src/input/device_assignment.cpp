/*
 * Two policies that map devices to users: one gives each pad the user of its slot and shared
 * devices to user 0, the other gives everything to user 0.
 */
#include <qel/input/device_assignment.h>

namespace qel::input {

void SlotAssignment::OnDevicesChanged(const std::vector<DeviceInfo>& devices) {
  for (auto& list : devices_) list.clear();
  for (const DeviceInfo& device : devices) {
    const u32 user = device.shared ? 0 : static_cast<u32>(device.slot);
    // A pad in a slot from `kUserCount` up reaches no user.
    if (user < kUserCount) devices_[user].push_back(device.id);
  }
}

void SlotAssignment::DevicesForUser(u32 user, std::vector<DeviceId>& out) const {
  out.clear();
  if (user < kUserCount) out = devices_[user];
}

void SharedAssignment::OnDevicesChanged(const std::vector<DeviceInfo>& devices) {
  devices_.clear();
  for (const DeviceInfo& device : devices) devices_.push_back(device.id);
}

void SharedAssignment::DevicesForUser(u32 user, std::vector<DeviceId>& out) const {
  out.clear();
  if (user == 0) out = devices_;
}

}  // namespace qel::input
