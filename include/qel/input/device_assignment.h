#pragma once

#include <qel/input/input_driver.h>

#include <array>
#include <vector>

namespace qel::input {

// The policy that decides which devices belong to which guest user.
class DeviceAssignment {
 public:
  virtual ~DeviceAssignment() = default;
  // `devices` is sorted by slot.
  virtual void OnDevicesChanged(const std::vector<DeviceInfo>& devices) = 0;
  // Replaces the contents of `out`.
  virtual void DevicesForUser(u32 user, std::vector<DeviceId>& out) const = 0;
};

// A pad belongs to the user with its slot's number, and shared devices to user 0.
class SlotAssignment final : public DeviceAssignment {
 public:
  void OnDevicesChanged(const std::vector<DeviceInfo>& devices) override;
  void DevicesForUser(u32 user, std::vector<DeviceId>& out) const override;

 private:
  std::array<std::vector<DeviceId>, kUserCount> devices_;
};

// Every device belongs to user 0.
class SharedAssignment final : public DeviceAssignment {
 public:
  void OnDevicesChanged(const std::vector<DeviceInfo>& devices) override;
  void DevicesForUser(u32 user, std::vector<DeviceId>& out) const override;

 private:
  std::vector<DeviceId> devices_;
};

}  // namespace qel::input
