#pragma once

#include <qel/chrono/clock.h>
#include <qel/input/input_driver.h>
#include <qel/ui/window_listener.h>

#include <atomic>
#include <mutex>

#include "input/mnk/key_bindings.h"
#include "input/mnk/keystroke_queue.h"
#include "input/mnk/mouse_capture.h"
#include "input/mnk/pad_controls.h"
#include "input/ui_thread_task.h"

namespace qel::input::mnk {

// Keyboard and mouse as one shared device: an emulated pad (`mnk_mode`), or a USB keyboard that
// only reports keystrokes (`mnk_passthrough`, which wins).
//
// Window events arrive on the UI thread and queries on guest threads. Each query has the UI thread
// check whether the mouse should be captured.
class MnkInputDriver final : public InputDriver,
                             private ui::WindowInputListener,
                             private ui::WindowListener {
 public:
  static constexpr DeviceId kDeviceId{0x4D4E4B00};

  MnkInputDriver(ui::Window* window, size_t window_z_order,
                 u64 (*clock_ms)() = chrono::Clock::QueryHostUptimeMillis);
  ~MnkInputDriver() override;

  X_STATUS Setup() override;
  void EnumerateDevices(std::vector<DeviceInfo>& out) override;
  X_RESULT GetDeviceState(DeviceId id, X_INPUT_STATE* state) override;
  X_RESULT GetDeviceCapabilities(DeviceId id, u32 flags, X_INPUT_CAPABILITIES* caps) override;
  X_RESULT SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetDeviceKeystroke(DeviceId id, u32 flags, X_INPUT_KEYSTROKE* keystroke) override;
  void OnWindowAvailable(ui::Window* window) override;

 private:
  void OnKeyDown(ui::KeyEvent& event) override;
  void OnKeyUp(ui::KeyEvent& event) override;
  void OnKeyChar(ui::KeyEvent& event) override;
  void OnMouseDown(ui::MouseEvent& event) override;
  void OnMouseUp(ui::MouseEvent& event) override;
  void OnMouseMove(ui::MouseEvent& event) override;
  void OnGotFocus(ui::UISetupEvent& event) override;
  void OnLostFocus(ui::UISetupEvent& event) override;
  void OnClosing(ui::UIEvent& event) override;

  void HandleKey(const ui::KeyEvent& event, bool down);
  void SetKeyState(ui::VirtualKey key, bool down);
  bool IsPadActive() const;
  MouseMotion SampleMouseMotion();  // requires mutex_

  // UI thread only.
  bool WantsCapture() const;
  void ApplyMouseCaptureFromUIThread();
  void ReleaseMouse();
  void DetachFromWindow();

  u64 (*const clock_ms_)();

  // UI thread only.
  ui::Window* attached_window_ = nullptr;
  MouseCapture capture_;

  std::atomic<bool> focused_ = true;
  UIThreadTask capture_update_{[this] { ApplyMouseCaptureFromUIThread(); }};

  std::mutex mutex_;  // guards all that follows; taken inside the configuration registry's lock
  // A parsed copy, because the UI thread may replace the variables' strings at any time.
  KeyBindings bindings_;
  KeyStates keys_;
  KeystrokeQueue keystrokes_{clock_ms_()};
  MouseMotion mouse_motion_;  // since the last sample
  MouseMotion mouse_sample_;  // that queries see
  u64 mouse_sample_ms_ = 0;
  X_INPUT_STATE state_{};  // that the last query saw
};

}  // namespace qel::input::mnk
