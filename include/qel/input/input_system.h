#pragma once

#include <qel/input/device_assignment.h>
#include <qel/input/input.h>
#include <qel/input/input_driver.h>
#include <qel/input/state_merge.h>
#include <qel/system/input_system.h>

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace qel::input {

struct GamepadHistory {
  DeviceId device;
  std::vector<X_INPUT_GAMEPAD> states;  // oldest first, at least one
};

// Presents the devices of all drivers as the pads of four guest users. Every query enumerates the
// drivers again, so devices may come and go at any time; a pad keeps its slot while connected.
//
// Any thread may query. One mutex serialises the queries and the driver calls made for them. It is
// released before the caller's record is touched and before the guest is notified, because both can
// take the global critical region.
class InputSystem : public system::IInputSystem {
 public:
  explicit InputSystem(ui::Window* window) : window_(window) {}

  X_STATUS Setup() override;
  void Shutdown() override;

  // Set-up, before the game runs.
  void AddDriver(std::unique_ptr<InputDriver> driver);
  void AttachWindow(ui::Window* window);
  // The game sees neutral input while the callback returns false. It must not call this object.
  void SetActiveCallback(const std::function<bool()>& callback);
  ui::Window* window() const { return window_; }

  void SetDeviceAssignment(std::unique_ptr<DeviceAssignment> assignment);

  // These return error::kDeviceNotConnected for a user without a device, and leave the record
  // unchanged on any failure.
  X_RESULT GetState(u32 user, X_INPUT_STATE* state);
  // Ignores the blockers.
  X_RESULT GetStateForUI(u32 user, X_INPUT_STATE* state);
  // What the user's gamepads have done since the last call, for dialogs. Shared devices are left
  // out, because the keys that are typed into a dialog are not the emulated pad's buttons.
  std::vector<GamepadHistory> TakeGamepadHistories(u32 user);
  X_RESULT GetCapabilities(u32 user, u32 flags, X_INPUT_CAPABILITIES* caps);
  X_RESULT SetState(u32 user, const X_INPUT_VIBRATION* vibration);
  X_RESULT GetKeystroke(u32 user, u32 flags, X_INPUT_KEYSTROKE* keystroke);

  // Called in pairs around a dialog. While there is a blocker, GetState reports a neutral pad, and
  // GetKeystroke only the releases of keys that the game has seen pressed. What is down when one is
  // removed stays hidden until it is released.
  void AddUIInputBlocker();
  void RemoveUIInputBlocker();

  bool GetVibrationEnabled() const;
  // Also stops all motors.
  void ToggleVibration();

 private:
  struct Device {
    DeviceInfo info;
    InputDriver* driver;
  };
  struct User {
    bool connected = false;
    u16 hidden_buttons = 0;
  };
  struct DeviceKeystroke {
    DeviceId device;
    X_INPUT_KEYSTROKE keystroke;
  };
  enum class HeldButtons { kShow, kHide, kStartHiding };

  X_RESULT QueryState(u32 user, HeldButtons held_buttons, X_INPUT_STATE* state);

  // Also tells the guest who has joined or left. The lock is released for that.
  [[nodiscard]] std::unique_lock<std::mutex> RefreshAndLock();

  // These require mutex_.
  void RefreshDevices();
  void NotifyAssignment();
  const Device* FindDevice(DeviceId id) const;
  // Valid until the next call.
  const std::vector<const Device*>& DevicesForUser(u32 user);
  const Device* ChooseDeviceForUser(u32 user);
  std::optional<X_INPUT_STATE> MergeUserState(u32 user);
  // Returns whether the user's connection changed.
  bool UpdateConnectedUser(u32 user, bool connected);
  X_RESULT TakeKeystroke(const Device& device, u32 flags, X_INPUT_KEYSTROKE* keystroke);
  bool BelongsToDialog(DeviceId device, const X_INPUT_KEYSTROKE& keystroke);
  void DiscardPresses();

  ui::Window* window_;
  std::atomic<i32> ui_blockers_ = 0;

  std::mutex mutex_;  // guards all that follows
  std::vector<std::unique_ptr<InputDriver>> drivers_;
  std::unique_ptr<DeviceAssignment> assignment_;
  bool assignment_changed_ = false;  // since the users' connections were checked
  std::vector<Device> devices_;      // sorted by slot
  ActiveDeviceTracker tracker_;
  std::array<User, kUserCount> users_;
  std::set<std::pair<DeviceId, u16>> dialog_keys_;  // pressed in a dialog and not yet released
  std::vector<DeviceKeystroke> pending_releases_;   // during a dialog, of keys pressed before it
  // Scratch lists, kept for their capacity.
  std::vector<DeviceInfo> enumerated_;
  std::vector<Device> fresh_devices_;
  std::vector<DeviceId> user_ids_;
  std::vector<const Device*> user_devices_;
};

// Contains the driver that `input_backend` selects, the keyboard and mouse, and a neutral device
// that keeps user 0 connected. In tool mode it contains only the neutral device.
std::unique_ptr<InputSystem> CreateDefaultInputSystem(bool tool_mode);

}  // namespace qel::input
