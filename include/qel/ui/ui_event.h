/*
 * Carries what happened to a window, and where, from the window to its listeners. The payload is
 * fixed when an event is built and is then only read, except for the handled flag of InputEvent.
 * Listeners get the event by non-const reference, so a flag set by one is seen by the code that
 * decides whether to go on to the next. Monitor updates derive from setup events and can therefore
 * go to handlers that take either type.
 */
#pragma once

#include <qel/types.h>
#include <qel/ui/virtual_key.h>

#include <filesystem>
#include <utility>

namespace qel::ui {

class Window;

class UIEvent {
 public:
  // The pointer is borrowed and is not cleared when the window goes away, so it must not be
  // followed once a listener has deleted the window.
  explicit UIEvent(Window* target) : target_(target) {}
  virtual ~UIEvent() = default;

  Window* target() const { return target_; }

 private:
  Window* target_;
};

class UISetupEvent : public UIEvent {
 public:
  explicit UISetupEvent(Window* target, bool is_initial_setup = false)
      : UIEvent(target), is_initial_setup_(is_initial_setup) {}

  // True for the notifications that Window::Open sends.
  bool is_initial_setup() const { return is_initial_setup_; }

 private:
  bool is_initial_setup_;
};

class MonitorUpdateEvent : public UISetupEvent {
 public:
  // Leaves is_initial_setup at its default, so a monitor update never reports itself as part of
  // opening.
  MonitorUpdateEvent(Window* target, bool old_monitor_potentially_disconnected)
      : UISetupEvent(target), disconnected_(old_monitor_potentially_disconnected) {}

  bool old_monitor_potentially_disconnected() const { return disconnected_; }

 private:
  bool disconnected_;
};

class FileDropEvent : public UIEvent {
 public:
  FileDropEvent(Window* target, std::filesystem::path path)
      : UIEvent(target), path_(std::move(path)) {}

  const std::filesystem::path& path() const { return path_; }

 private:
  std::filesystem::path path_;
};

// An event that a listener can keep from the listeners below it.
class InputEvent : public UIEvent {
 public:
  using UIEvent::UIEvent;

  bool is_handled() const { return handled_; }
  void set_handled(bool handled) { handled_ = handled; }

 private:
  bool handled_ = false;
};

// Copied into each KeyEvent, which thus keeps the modifiers it was built with even if the keys
// change during dispatch.
struct KeyModifiers {
  bool shift = false;
  bool ctrl = false;
  bool alt = false;
  bool super = false;
};

class KeyEvent : public InputEvent {
 public:
  KeyEvent(Window* target, VirtualKey virtual_key, bool prev_state = false,
           KeyModifiers modifiers = {})
      : InputEvent(target), key_(virtual_key), prev_state_(prev_state), modifiers_(modifiers) {}

  // In OnKeyChar, the character's UTF-16 code unit.
  VirtualKey virtual_key() const { return key_; }
  // Every auto-repeat is an event of its own.
  i32 repeat_count() const { return 1; }
  // True when the key was already down, as in an auto-repeat.
  bool prev_state() const { return prev_state_; }
  bool is_shift_pressed() const { return modifiers_.shift; }
  bool is_ctrl_pressed() const { return modifiers_.ctrl; }
  bool is_alt_pressed() const { return modifiers_.alt; }
  bool is_super_pressed() const { return modifiers_.super; }

 private:
  // In a character event this is text, not a key: 0x70 is then "p" and not kF1. One u16 holds one
  // UTF-16 unit, so U+1F600 takes two, 0xD83D and 0xDE00.
  VirtualKey key_;
  bool prev_state_;
  KeyModifiers modifiers_;
};

// Positions and motion are physical pixels of the client area.
class MouseEvent : public InputEvent {
 public:
  enum class Button { kNone, kLeft, kRight, kMiddle, kX1, kX2 };
  // Scroll amounts are integers in this unit, which leaves room for finer steps: 60 is half a
  // notch.
  static constexpr i32 kScrollPerNotch = 120;

  // Motion is given separately and not worked out from x and y, so it can be non-zero while the
  // position stands still.
  MouseEvent(Window* target, Button button, i32 x, i32 y, i32 scroll_x = 0, i32 scroll_y = 0,
             float dx = 0, float dy = 0)
      : InputEvent(target),
        button_(button),
        x_(x),
        y_(y),
        scroll_x_(scroll_x),
        scroll_y_(scroll_y),
        dx_(dx),
        dy_(dy) {}

  Button button() const { return button_; }
  // The button as a key that can be bound, or kNone.
  VirtualKey virtual_key() const {
    switch (button_) {
      case Button::kLeft:
        return VirtualKey::kLButton;
      case Button::kRight:
        return VirtualKey::kRButton;
      case Button::kMiddle:
        return VirtualKey::kMButton;
      // kX1 and kX2 end up here as well, since VirtualKey has no codes for them.
      default:
        return VirtualKey::kNone;
    }
  }
  i32 x() const { return x_; }
  i32 y() const { return y_; }
  i32 scroll_x() const { return scroll_x_; }
  i32 scroll_y() const { return scroll_y_; }
  float dx() const { return dx_; }
  float dy() const { return dy_; }

 private:
  Button button_;
  i32 x_, y_;
  i32 scroll_x_, scroll_y_;
  float dx_, dy_;
};

class TouchEvent : public InputEvent {
 public:
  // kCancel ends a contact just as kUp does, so state kept for a pointer id has to be dropped on
  // either.
  enum class Action { kDown, kUp, kCancel, kMove };

  TouchEvent(Window* target, Action action, u32 pointer_id, float x, float y)
      : InputEvent(target), action_(action), pointer_id_(pointer_id), x_(x), y_(y) {}

  Action action() const { return action_; }
  u32 pointer_id() const { return pointer_id_; }
  float x() const { return x_; }
  float y() const { return y_; }

 private:
  Action action_;
  u32 pointer_id_;
  float x_, y_;
};

}  // namespace qel::ui
