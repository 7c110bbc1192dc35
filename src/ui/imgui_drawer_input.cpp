#include <qel/ui/imgui_drawer.h>
#include <qel/ui/window.h>

#include <cfloat>
#include <utility>

#include "ui/imgui_keys.h"

// All input goes through ImGui's event queue, so a press and its release between two frames both
// arrive. Only a text field's characters are marked handled; the listeners below see everything
// else.

namespace qel::ui {
namespace {

std::optional<ImGuiKey> ToImGuiModifier(VirtualKey key) {
  switch (key) {
    case VirtualKey::kShift:
      return ImGuiMod_Shift;
    case VirtualKey::kControl:
      return ImGuiMod_Ctrl;
    case VirtualKey::kAlt:
      return ImGuiMod_Alt;
    case VirtualKey::kLeftSuper:
      return ImGuiMod_Super;
    default:
      return std::nullopt;
  }
}

std::optional<ImGuiMouseButton> ToImGuiButton(MouseEvent::Button button) {
  switch (button) {
    case MouseEvent::Button::kLeft:
      return ImGuiMouseButton_Left;
    case MouseEvent::Button::kRight:
      return ImGuiMouseButton_Right;
    case MouseEvent::Button::kMiddle:
      return ImGuiMouseButton_Middle;
    default:
      return std::nullopt;
  }
}

}  // namespace

void ImGuiDrawer::OnKey(KeyEvent& event, bool down) {
  // ImGui repeats keys itself, and a key that is still held from the game must not answer a dialog.
  if (down && event.prev_state()) return;
  ImGuiIO& io = GetIO();
  if (const auto modifier = ToImGuiModifier(event.virtual_key())) io.AddKeyEvent(*modifier, down);
  if (const auto key = VirtualKeyToImGuiKey(event.virtual_key())) io.AddKeyEvent(*key, down);
}

void ImGuiDrawer::OnKeyChar(KeyEvent& event) {
  if (event.virtual_key() == VirtualKey::kNone) return;
  GetIO().AddInputCharacter(std::to_underlying(event.virtual_key()));
  if (text_input_active_) event.set_handled(true);
}

void ImGuiDrawer::OnMouseMove(MouseEvent& event) {
  SwitchToPhysicalMouseAndUpdateMousePosition(event);
}

void ImGuiDrawer::OnMouseButton(MouseEvent& event, bool down) {
  SwitchToPhysicalMouseAndUpdateMousePosition(event);
  if (const auto button = ToImGuiButton(event.button())) SetMouseButton(*button, down);
}

void ImGuiDrawer::OnMouseWheel(MouseEvent& event) {
  SwitchToPhysicalMouseAndUpdateMousePosition(event);
  GetIO().AddMouseWheelEvent(0, static_cast<float>(event.scroll_y()) / MouseEvent::kScrollPerNotch);
}

void ImGuiDrawer::OnTouchEvent(TouchEvent& event) {
  using enum TouchEvent::Action;
  if (event.action() == kDown) {
    ReleaseMouseButtons();
    touch_pointer_id_ = event.pointer_id();
  } else if (event.pointer_id() != touch_pointer_id_) {
    return;
  }
  UpdateMousePosition(event.x(), event.y());
  const bool ended = event.action() == kUp || event.action() == kCancel;
  GetIO().AddMouseButtonEvent(ImGuiMouseButton_Left, !ended);
  if (ended) {
    touch_pointer_id_.reset();
    // Nothing stays hovered. ImGui applies this a frame after the release.
    GetIO().AddMousePosEvent(-FLT_MAX, -FLT_MAX);
  }
}

void ImGuiDrawer::SwitchToPhysicalMouseAndUpdateMousePosition(const MouseEvent& event) {
  if (std::exchange(touch_pointer_id_, std::nullopt)) {
    GetIO().AddMouseButtonEvent(ImGuiMouseButton_Left, false);
  }
  UpdateMousePosition(static_cast<float>(event.x()), static_cast<float>(event.y()));
}

void ImGuiDrawer::UpdateMousePosition(float x, float y) {
  const float scale = PhysicalToLogicalScale();
  GetIO().AddMousePosEvent(x * scale, y * scale);
}

// The window's mouse is captured while any button is down, so a drag may leave the window.
void ImGuiDrawer::SetMouseButton(ImGuiMouseButton button, bool down) {
  if (mouse_buttons_down_[button] == down) return;
  if (mouse_buttons_down_.none()) window_->CaptureMouse();
  mouse_buttons_down_[button] = down;
  GetIO().AddMouseButtonEvent(button, down);
  if (mouse_buttons_down_.none()) window_->ReleaseMouse();
}

void ImGuiDrawer::ReleaseMouseButtons() {
  for (ImGuiMouseButton button = 0; button < ImGuiMouseButton_COUNT; ++button) {
    SetMouseButton(button, false);
  }
}

void ImGuiDrawer::ClearInput() {
  ReleaseMouseButtons();
  touch_pointer_id_.reset();
  ImGuiIO& io = GetIO();
  io.ClearEventsQueue();
  io.ClearInputKeys();
  io.ClearInputMouse();
}

void ImGuiDrawer::PlatformSetImeData(ImGuiContext*, ImGuiViewport*, ImGuiPlatformImeData* data) {
  auto* drawer = static_cast<ImGuiDrawer*>(ImGui::GetPlatformIO().Platform_ImeUserData);
  drawer->wants_text_input_ = data->WantTextInput;
}

void ImGuiDrawer::SetWindowTextInputActive(bool active) {
  if (std::exchange(text_input_active_, active) != active) window_->SetTextInputActive(active);
}

}  // namespace qel::ui
