/*
 * Collects window events on the UI thread and answers guest queries from the result, with mutex_
 * between the two. For the emulated pad, SetKeyState updates keys_ and queues the control changes
 * that follow, while GetDeviceState builds the pad from keys_ and adds the sampled mouse motion.
 * That query also requests a check on the UI thread, which captures or releases the pointer. In
 * passthrough mode key events go to the queue as raw keystrokes, and state queries report no pad.
 */
#include "input/mnk/mnk_input_driver.h"

#include <qel/cvar.h>
#include <qel/input/mnk/mouse_look.h>
#include <qel/status.h>

#include <algorithm>
#include <cmath>

#include "input/mnk/raw_keystroke.h"

QEL_DEFINE_FLAG(bool, mnk_mode, false, "Input", "Enable keyboard/mouse controller emulation");
QEL_DEFINE_FLAG(bool, mnk_mouse, false, "Input",
                "Use the mouse for the right stick. Off means the right stick comes from the "
                "keybind_rstick_* keys only");
QEL_DEFINE_FLAG(double, mnk_sensitivity, 1.0, "Input", "Mouse sensitivity for right stick")
    .range(0.01, 10);
QEL_DEFINE_FLAG(bool, mnk_passthrough, false, "Input",
                "Surface raw keystrokes to the title instead of emulating a pad, for titles that "
                "read a USB keyboard. Enables the device on its own");

namespace qel::input::mnk {
namespace {

constexpr double kStickUnitsPerPixel = 200;
// Some games query the pad several times a frame, and each of these queries must see the motion.
constexpr u64 kMouseSampleMs = 8;

// Atomic because guest threads read it in GetDeviceState and the UI thread reads it in
// WantsCapture.
std::atomic<bool> mouse_look_active = false;

bool IsPassthrough() { return FLAGS_mnk_passthrough_storage_(); }
bool IsEnabled() { return FLAGS_mnk_mode_storage_() || IsPassthrough(); }
bool Owns(DeviceId id) { return id == MnkInputDriver::kDeviceId && IsEnabled(); }
bool HasMouseLook() { return FLAGS_mnk_mouse_storage_() && IsMouseLookActive(); }

i16 AddMouseMotion(i16 axis, double pixels) {
  // At sensitivity 1.0, a motion of 3 pixels adds 600 units. The sum is formed as a double and
  // clamped, so motion on top of a key that already holds the axis at 32767 cannot wrap around.
  const double deflection =
      std::trunc(pixels * FLAGS_mnk_sensitivity_storage_() * kStickUnitsPerPixel);
  return static_cast<i16>(std::clamp<double>(axis + deflection, INT16_MIN, INT16_MAX));
}

}  // namespace

void SetMouseLookActive(bool active) { mouse_look_active = active; }
bool IsMouseLookActive() { return mouse_look_active; }

MnkInputDriver::MnkInputDriver(ui::Window* window, size_t window_z_order, u64 (*clock_ms)())
    : InputDriver(window, window_z_order), clock_ms_(clock_ms) {
  for (size_t i = 0; i < kPadControlCount; ++i) {
    const char* variable = kPadControls[i].variable;
    bindings_.Set(i, cvar::GetFlagByName(variable));
    // The index is captured by value because the callback outlives the loop. It locks because a
    // guest thread may be reading the bindings when a variable changes.
    cvar::RegisterChangeCallback(variable, [this, i](std::string_view, std::string_view value) {
      const std::lock_guard lock(mutex_);
      bindings_.Set(i, value);
    });
  }
}

MnkInputDriver::~MnkInputDriver() {
  // Goes first because the callbacks hold `this` and would otherwise use the bindings after their
  // destruction.
  for (const PadControl& control : kPadControls) cvar::UnregisterChangeCallbacks(control.variable);
  if (!attached_window_) return;
  attached_window_->app_context().CallInUIThreadSynchronous([this] { DetachFromWindow(); });
  DetachFromWindow();  // in case the UI thread has quit and refused the call
}

X_STATUS MnkInputDriver::Setup() { return status::kSuccess; }

void MnkInputDriver::OnWindowAvailable(ui::Window* window) {
  if (!window) return;
  window->app_context().CallInUIThreadSynchronous([&] {
    // Moves the listeners when a window is already attached, instead of leaving them on both.
    DetachFromWindow();
    attached_window_ = window;
    capture_update_.Attach(window->app_context());
    window->AddInputListener(this, window_z_order());
    window->AddListener(this);
    if (IsPassthrough()) window->SetTextInputActive(true);
  });
}

void MnkInputDriver::DetachFromWindow() {
  // Clearing the pointer first makes repeated calls harmless: after OnClosing or the synchronous
  // call in the destructor, the next call returns at the check below.
  ui::Window* window = std::exchange(attached_window_, nullptr);
  if (!window) return;
  capture_update_.Detach();
  capture_.Release(*window);
  window->RemoveInputListener(this);
  window->RemoveListener(this);
}

void MnkInputDriver::EnumerateDevices(std::vector<DeviceInfo>& out) {
  if (!IsEnabled()) return;
  const bool keyboard = IsPassthrough();
  out.push_back({.id = kDeviceId,
                 .name = keyboard ? "Keyboard" : "Keyboard and Mouse",
                 .subtype = keyboard ? device_subtype::kNone : device_subtype::kGamepad,
                 .shared = true});
}

bool MnkInputDriver::IsPadActive() const {
  return FLAGS_mnk_mode_storage_() && !IsPassthrough() && focused_ && is_active();
}

X_RESULT MnkInputDriver::GetDeviceState(DeviceId id, X_INPUT_STATE* state) {
  if (!Owns(id)) return error::kDeviceNotConnected;
  // Requested before the passthrough return, so that the pointer is still released when
  // passthrough is turned on during mouse look.
  capture_update_.Request();
  if (IsPassthrough()) return error::kDeviceNotConnected;

  // Evaluated before locking, as in SetKeyState, so that mutex_ is not held during the call to
  // is_active().
  const bool active = IsPadActive();
  const std::lock_guard lock(mutex_);
  // Without focus, or while input is inactive, this neutral pad is reported and the device stays
  // connected.
  X_INPUT_GAMEPAD pad{};
  if (active) {
    pad = SynthesizeGamepad(bindings_.FindDown(keys_));
    if (HasMouseLook()) {
      const MouseMotion motion = SampleMouseMotion();
      pad.thumb_rx = AddMouseMotion(pad.thumb_rx, motion.x);
      // Mouse motion grows downward but the stick's y axis grows upward, hence the sign.
      pad.thumb_ry = AddMouseMotion(pad.thumb_ry, -motion.y);
    }
  }
  // Games skip a state whose packet number they know.
  if (pad != state_.gamepad) state_ = {state_.packet_number + 1, pad};
  if (state) *state = state_;
  return error::kSuccess;
}

MouseMotion MnkInputDriver::SampleMouseMotion() {
  const u64 now = clock_ms_();
  // A query 3 ms after the last sample gets that same sample again, while new motion gathers in
  // mouse_motion_. From 8 ms on, the gathered motion becomes the sample and gathering restarts at
  // zero. If the mouse has not moved since, the sample is zero and the stick falls back to what
  // the keys give.
  if (now - mouse_sample_ms_ >= kMouseSampleMs) {
    mouse_sample_ms_ = now;
    mouse_sample_ = std::exchange(mouse_motion_, {});
  }
  return mouse_sample_;
}

X_RESULT MnkInputDriver::GetDeviceCapabilities(DeviceId id, u32, X_INPUT_CAPABILITIES* caps) {
  if (!Owns(id)) return error::kDeviceNotConnected;
  if (caps) {
    *caps = IsPassthrough() ? X_INPUT_CAPABILITIES{.type = device_type::kKeyboard}
                            : FullGamepadCapabilities();
  }
  return error::kSuccess;
}

X_RESULT MnkInputDriver::SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION*) {
  return Owns(id) ? error::kSuccess : error::kDeviceNotConnected;
}

X_RESULT MnkInputDriver::GetDeviceKeystroke(DeviceId id, u32, X_INPUT_KEYSTROKE* keystroke) {
  if (!Owns(id)) return error::kDeviceNotConnected;
  const std::lock_guard lock(mutex_);
  const auto oldest = keystrokes_.Pop(clock_ms_());
  if (!oldest) return kErrorEmpty;
  // The entry has already left the queue, so a call with a null pointer discards it.
  if (keystroke) *keystroke = *oldest;
  return error::kSuccess;
}

// Releases need no focus, so that none is missed.
void MnkInputDriver::OnKeyDown(ui::KeyEvent& event) {
  if (IsEnabled() && focused_) HandleKey(event, true);
}

void MnkInputDriver::OnKeyUp(ui::KeyEvent& event) {
  if (IsEnabled()) HandleKey(event, false);
}

void MnkInputDriver::OnMouseDown(ui::MouseEvent& event) {
  if (IsEnabled() && focused_) SetKeyState(event.virtual_key(), true);
}

void MnkInputDriver::OnMouseUp(ui::MouseEvent& event) {
  if (IsEnabled()) SetKeyState(event.virtual_key(), false);
}

// The character arrives after its key's event, and completes that keystroke.
void MnkInputDriver::OnKeyChar(ui::KeyEvent& event) {
  if (!IsPassthrough() || !is_active()) return;
  const std::lock_guard lock(mutex_);
  X_INPUT_KEYSTROKE* newest = keystrokes_.newest();
  // Only a press that has no character yet is completed. A character that follows a release, or a
  // second one for the same press, is dropped.
  if (!newest || !(newest->flags & keystroke_flag::kDown) || newest->unicode != 0) return;
  newest->unicode = static_cast<u16>(event.virtual_key());
  newest->flags = newest->flags | keystroke_flag::kValidUnicode;
}

void MnkInputDriver::OnMouseMove(ui::MouseEvent& event) {
  // A game that is loading makes no query, which would give the pointer back to an overlay.
  if (!WantsCapture()) ReleaseMouse();
  if (!IsEnabled() || !focused_) return;
  // Called even without capture, because it keeps the last position current. Otherwise the first
  // motion after a capture without relative mode would be measured from an old position.
  const MouseMotion motion = capture_.Track(*attached_window_, event);
  // The next query would turn the way to an overlay's button into a jerk of the stick.
  if (!capture_.captured()) return;
  const std::lock_guard lock(mutex_);
  mouse_motion_.x += motion.x;
  mouse_motion_.y += motion.y;
}

void MnkInputDriver::OnGotFocus(ui::UISetupEvent&) { focused_ = true; }

void MnkInputDriver::OnLostFocus(ui::UISetupEvent&) {
  // Cleared before the release, so that a capture check that runs later does not take the pointer
  // back.
  focused_ = false;
  ReleaseMouse();
  const std::lock_guard lock(mutex_);
  // The releases of these keys may go to another window, so they are forgotten here, and the empty
  // set below queues a release for each control that was down.
  keys_.reset();
  keystrokes_.SetDown({}, clock_ms_());
}

void MnkInputDriver::OnClosing(ui::UIEvent&) { DetachFromWindow(); }

// While input is inactive the keys belong to an overlay, so the guest gets releases only.
void MnkInputDriver::HandleKey(const ui::KeyEvent& event, bool down) {
  if (!IsPassthrough()) return SetKeyState(event.virtual_key(), down);
  if (down && !is_active()) return;
  // The window sends characters only during text input, which an overlay may have ended.
  if (!attached_window_->IsTextInputActive()) attached_window_->SetTextInputActive(true);
  const std::lock_guard lock(mutex_);
  keystrokes_.PushText(MakeRawKeystroke(event, down));
}

void MnkInputDriver::SetKeyState(ui::VirtualKey key, bool down) {
  const bool active = is_active();
  const std::lock_guard lock(mutex_);
  // Recorded even while input is inactive, so that keys_ is right when it becomes active again.
  if (const auto code = static_cast<size_t>(key); code < keys_.size()) keys_[code] = down;
  // The whole set is evaluated anew because one key can change several controls. With the default
  // bindings, pressing Shift while Up is held queues a press of D-pad up and a release of right
  // stick up. While input is inactive the empty set releases everything.
  keystrokes_.SetDown(active ? bindings_.FindDown(keys_) : PadControlSet{}, clock_ms_());
}

bool MnkInputDriver::WantsCapture() const {
  return IsPadActive() && HasMouseLook() && !attached_window_->IsPointerNeeded();
}

void MnkInputDriver::ApplyMouseCaptureFromUIThread() {
  if (!WantsCapture()) return ReleaseMouse();
  // A second Capture would save the hidden cursor as the visibility to restore.
  if (!capture_.captured()) capture_.Capture(*attached_window_);
}

// What is left of the motion would be a jerk of the stick when the game has the mouse again.
void MnkInputDriver::ReleaseMouse() {
  if (!capture_.captured()) return;
  capture_.Release(*attached_window_);
  const std::lock_guard lock(mutex_);
  // The sample is cleared too, because queries repeat it until it expires.
  mouse_motion_ = mouse_sample_ = {};
}

}  // namespace qel::input::mnk
