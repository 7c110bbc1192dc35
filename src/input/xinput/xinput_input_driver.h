#pragma once

#include <qel/input/input_driver.h>
#include <qel/platform/dynamic_library.h>

#include <filesystem>

#include "input/xinput/xinput_records.h"

namespace qel::input::xinput {

// Passes the controllers of an XInput library through. The guide button is not reported: the
// library exports that query by ordinal only, and shared objects have no ordinals.
class XinputInputDriver final : public InputDriver {
 public:
  XinputInputDriver(ui::Window* window, size_t window_z_order,
                    std::filesystem::path library_name = "xinput1_4")
      : InputDriver(window, window_z_order), library_name_(std::move(library_name)) {}

  X_STATUS Setup() override;
  void EnumerateDevices(std::vector<DeviceInfo>& out) override;
  X_RESULT GetDeviceState(DeviceId id, X_INPUT_STATE* state) override;
  X_RESULT GetDeviceCapabilities(DeviceId id, u32 flags, X_INPUT_CAPABILITIES* caps) override;
  X_RESULT SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetDeviceKeystroke(DeviceId id, u32 flags, X_INPUT_KEYSTROKE* keystroke) override;

 private:
  const std::filesystem::path library_name_;
  platform::DynamicLibrary library_;
  u32 (*get_capabilities_)(u32 index, u32 flags, HostCapabilities*) = nullptr;
  u32 (*get_state_)(u32 index, HostState*) = nullptr;
  u32 (*get_keystroke_)(u32 index, u32 flags, HostKeystroke*) = nullptr;
  u32 (*set_state_)(u32 index, HostVibration*) = nullptr;
};

}  // namespace qel::input::xinput
