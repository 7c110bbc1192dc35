#pragma once

#include <qel/input/input.h>
#include <qel/types.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace qel::ui {
class Window;
}

namespace qel::input {

// Identifies a device for as long as it stays connected. Unique across drivers.
enum class DeviceId : u64 { kNone = 0 };

struct DeviceInfo {
  DeviceId id = DeviceId::kNone;
  i32 slot = 0;  // assigned by the input system; -1 for shared devices
  std::string name;
  std::string guid;  // SDL gamepads only
  u8 subtype = device_subtype::kGamepad;
  bool shared = false;  // takes no slot and belongs to user 0
};

// A source of devices. The input system serialises the device operations, which return
// error::kDeviceNotConnected for an id that the driver does not currently own.
class InputDriver {
 public:
  InputDriver(ui::Window* window, size_t window_z_order)
      : window_(window), window_z_order_(window_z_order) {}
  virtual ~InputDriver() = default;
  InputDriver(const InputDriver&) = delete;
  InputDriver& operator=(const InputDriver&) = delete;

  // Returns 0 if the driver can work.
  [[nodiscard]] virtual X_STATUS Setup() = 0;
  // Appends to `out`. Runs on every guest query, so it must be cheap.
  virtual void EnumerateDevices(std::vector<DeviceInfo>& out) = 0;
  virtual X_RESULT GetDeviceState(DeviceId id, X_INPUT_STATE* state) = 0;
  // Appends the states since the last call, oldest first, so that a dialog does not miss what was
  // pressed and released between two of its frames. Appends nothing while the device is unusable.
  virtual void TakeRecentStates(DeviceId id, std::vector<X_INPUT_GAMEPAD>& out) {
    X_INPUT_STATE state;
    if (GetDeviceState(id, &state) == 0) out.push_back(state.gamepad);
  }
  virtual X_RESULT GetDeviceCapabilities(DeviceId id, u32 flags, X_INPUT_CAPABILITIES* caps) = 0;
  virtual X_RESULT SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) = 0;
  // Returns kErrorEmpty if no keystroke is pending.
  virtual X_RESULT GetDeviceKeystroke(DeviceId id, u32 flags, X_INPUT_KEYSTROKE* keystroke) = 0;
  // The window must outlive the driver, or be closed before it is deleted.
  virtual void OnWindowAvailable(ui::Window* /*window*/) {}
  // Lets a gamepad show its player's number.
  virtual void OnSlotAssigned(DeviceId /*id*/, i32 /*slot*/) {}

  // Drivers that honour the callback report neutral input while it returns false. It is called on
  // guest threads and on the UI thread.
  void set_is_active_callback(std::function<bool()> callback) { is_active_ = std::move(callback); }
  bool is_active() const { return !is_active_ || is_active_(); }

  // The window passed to the constructor, which may be null.
  ui::Window* window() const { return window_; }
  size_t window_z_order() const { return window_z_order_; }

 protected:
  // A gamepad with every button, both triggers and both motors.
  static X_INPUT_CAPABILITIES FullGamepadCapabilities(u16 stick_range = 0x7FFF) {
    const auto range = static_cast<i16>(stick_range);
    return {.type = device_type::kGamepad,
            .sub_type = device_subtype::kGamepad,
            .flags = 0,
            .gamepad = {0xFFFF, 0xFF, 0xFF, range, range, range, range},
            .vibration = {0xFFFF, 0xFFFF}};
  }

 private:
  ui::Window* const window_;
  const size_t window_z_order_;
  std::function<bool()> is_active_;
};

}  // namespace qel::input
