#pragma once

#include <imgui.h>
#include <qel/types.h>
#include <qel/ui/immediate_drawer.h>
#include <qel/ui/style.h>
#include <qel/ui/ui_drawer.h>
#include <qel/ui/window_listener.h>

#include <bitset>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace qel::ui {

class ImGuiDialog;

// One Dear ImGui context on one window, and the dialogs that it draws. UI thread only.
//
// The drawer listens to the window and is on the presenter's list only while it has a dialog. It
// then repaints continuously; without one it costs nothing. ImGui works in 96 DPI units.
class ImGuiDrawer final : public WindowInputListener, public UIDrawer {
 public:
  using FontSetupCallback = std::function<void(ImFontAtlas*)>;
  using StyleCallback = std::function<void(ImGuiStyle&, Style&)>;

  // The window must outlive the drawer. `z_order` places it among the window's input listeners and
  // the presenter's UI drawers. The callbacks run once, after the defaults have been set.
  ImGuiDrawer(Window* window, u64 z_order, FontSetupCallback font_setup = {},
              StyleCallback style_setup = {});
  // Does not destroy the dialogs.
  ~ImGuiDrawer() override;
  ImGuiDrawer(const ImGuiDrawer&) = delete;
  ImGuiDrawer& operator=(const ImGuiDrawer&) = delete;

  void SetPresenter(Presenter* presenter);
  void SetImmediateDrawer(ImmediateDrawer* immediate_drawer);

  // ImGuiDialog's constructor and destructor call these. A dialog with nothing to show may take
  // itself off the list in between, also while it is being drawn.
  void AddDialog(ImGuiDialog* dialog);
  void RemoveDialog(ImGuiDialog* dialog);
  // For a dialog that closes itself while it is being drawn. The frame may still use its textures.
  void FinishAfterFrame(std::weak_ptr<ImGuiDialog> dialog) {
    closing_dialogs_.push_back(std::move(dialog));
  }

  // Also makes this drawer's context the current one.
  ImGuiIO& GetIO();
  Style& style() { return style_; }
  Window* window() const { return window_; }

  void Draw(UIDrawContext& context) override;

  void OnKeyDown(KeyEvent& event) override { OnKey(event, true); }
  void OnKeyUp(KeyEvent& event) override { OnKey(event, false); }
  void OnKeyChar(KeyEvent& event) override;
  void OnMouseDown(MouseEvent& event) override { OnMouseButton(event, true); }
  void OnMouseMove(MouseEvent& event) override;
  void OnMouseUp(MouseEvent& event) override { OnMouseButton(event, false); }
  void OnMouseWheel(MouseEvent& event) override;
  void OnTouchEvent(TouchEvent& event) override;

 private:
  static void PlatformSetImeData(ImGuiContext*, ImGuiViewport*, ImGuiPlatformImeData* data);

  void SetupFontTexture();
  void BeginFrame();
  void RenderDrawLists(ImDrawData* data, UIDrawContext& context);
  void FinishClosingDialogs();
  bool IsDrawingDialogs() const { return dialog_loop_next_index_.has_value(); }
  void DetachIfLastDialogRemoved();
  void SetWindowTextInputActive(bool active);

  void OnKey(KeyEvent& event, bool down);
  void OnMouseButton(MouseEvent& event, bool down);
  void SwitchToPhysicalMouseAndUpdateMousePosition(const MouseEvent& event);
  void UpdateMousePosition(float x, float y);
  void SetMouseButton(ImGuiMouseButton button, bool down);
  void ReleaseMouseButtons();
  void ClearInput();
  float PhysicalToLogicalScale() const;

  Window* const window_;
  const u64 z_order_;
  Style style_;
  ImGuiContext* const context_;

  std::vector<ImGuiDialog*> dialogs_;  // in drawing order
  std::optional<size_t> dialog_loop_next_index_;
  std::vector<std::weak_ptr<ImGuiDialog>> closing_dialogs_;

  Presenter* presenter_ = nullptr;
  ImmediateDrawer* immediate_drawer_ = nullptr;
  std::unique_ptr<ImmediateTexture> font_texture_;
  u64 last_frame_time_ticks_;

  // ImGui's own button state lags behind its event queue.
  std::bitset<ImGuiMouseButton_COUNT> mouse_buttons_down_;
  // The touch that emulates the mouse.
  std::optional<u32> touch_pointer_id_;
  // These differ while the drawer is detached. ImGui only reports changes, and sees none then.
  bool wants_text_input_ = false;
  bool text_input_active_ = false;
};

// The identifier under which ImGui draws a texture.
inline ImTextureID ToImTextureID(ImmediateTexture* texture) {
  return reinterpret_cast<uintptr_t>(texture);
}

}  // namespace qel::ui
