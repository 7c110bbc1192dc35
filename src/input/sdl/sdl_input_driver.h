#pragma once

#include <SDL3/SDL.h>
#include <qel/input/input_driver.h>
#include <qel/ui/window_listener.h>

#include <atomic>
#include <mutex>
#include <vector>

#include "input/sdl/keystroke_generator.h"
#include "input/ui_thread_task.h"

namespace qel::input::sdl {

// Every gamepad that SDL has a mapping for. There are none until a window is attached.
//
// An event watch copies SDL's joystick events into a queue. Each query folds that queue into the
// cached states and asks the UI thread to pump SDL again, so a guest never waits for the UI thread.
// Lock order: state_mutex_, SDL's own locks, queue_mutex_.
class SDLInputDriver final : public InputDriver, private ui::WindowListener {
 public:
  using InputDriver::InputDriver;
  ~SDLInputDriver() override;

  X_STATUS Setup() override;
  void EnumerateDevices(std::vector<DeviceInfo>& out) override;
  X_RESULT GetDeviceState(DeviceId id, X_INPUT_STATE* state) override;
  void TakeRecentStates(DeviceId id, std::vector<X_INPUT_GAMEPAD>& out) override;
  X_RESULT GetDeviceCapabilities(DeviceId id, u32 flags, X_INPUT_CAPABILITIES* caps) override;
  X_RESULT SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetDeviceKeystroke(DeviceId id, u32 flags, X_INPUT_KEYSTROKE* keystroke) override;
  void OnWindowAvailable(ui::Window* window) override;
  void OnSlotAssigned(DeviceId id, i32 slot) override;

 private:
  struct ControllerState {
    SDL_Gamepad* gamepad;
    SDL_JoystickID instance_id;
    DeviceInfo info;
    X_INPUT_STATE state{};
    std::vector<X_INPUT_GAMEPAD> recent_states{};  // each since they were last taken
    bool changed = true;                           // since the last state query
    bool last_active = false;
    KeystrokeGenerator keystrokes;
  };

  void OnClosing(ui::UIEvent& event) override;
  void StartSdl();
  void DetachFromWindow();
  static bool WatchEvent(void* userdata, SDL_Event* event);

  [[nodiscard]] std::unique_lock<std::mutex> DrainAndLock();
  // These require state_mutex_.
  ControllerState* FindDevice(DeviceId id);
  ControllerState* FindInstance(SDL_JoystickID instance_id);
  void ProcessEvent(const SDL_Event& event);
  void OnControllerDeviceAdded(SDL_JoystickID instance_id);
  void OnControllerDeviceRemoved(SDL_JoystickID instance_id);
  static void OnStateChanged(ControllerState& controller);
  void OnControllerAxis(const SDL_GamepadAxisEvent& event);
  void OnControllerButton(const SDL_GamepadButtonEvent& event);

  // UI thread only.
  ui::Window* attached_window_ = nullptr;
  bool sdl_events_initialized_ = false;

  std::atomic<bool> sdl_gamepad_initialized_ = false;
  std::atomic<u32> events_since_flush_ = 0;
  UIThreadTask pump_{SDL_PumpEvents};

  std::mutex queue_mutex_;
  std::vector<SDL_Event> queued_events_;  // guarded by queue_mutex_

  std::mutex state_mutex_;                    // guards all that follows
  std::vector<SDL_Event> drained_events_;     // swapped with the queue, so neither reallocates
  std::vector<ControllerState> controllers_;  // in connection order
  u64 next_device_id_ = 1;
};

}  // namespace qel::input::sdl
