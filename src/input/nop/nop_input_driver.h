#pragma once

#include <qel/input/input_driver.h>

namespace qel::input::nop {

// One permanent, neutral device, so that user 0 always has a connected pad.
class NopInputDriver final : public InputDriver {
 public:
  static constexpr DeviceId kDeviceId{0x4E4F5000};

  using InputDriver::InputDriver;

  X_STATUS Setup() override;
  void EnumerateDevices(std::vector<DeviceInfo>& out) override;
  X_RESULT GetDeviceState(DeviceId id, X_INPUT_STATE* state) override;
  X_RESULT GetDeviceCapabilities(DeviceId id, u32 flags, X_INPUT_CAPABILITIES* caps) override;
  X_RESULT SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetDeviceKeystroke(DeviceId id, u32 flags, X_INPUT_KEYSTROKE* keystroke) override;
};

}  // namespace qel::input::nop
