#pragma once

#include <qel/types.h>
#include <qel/ui/imgui_dialog.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kernel/xam/dialog_pads.h"

namespace qel::kernel::xam {

// A modal dialog of the system library. UI thread only. ImGui keeps one modal popup open at a time,
// so a dialog draws nothing until all earlier ones have closed.
class XamDialog : public ui::ImGuiDialog {
 public:
  ~XamDialog() override;

  // Closes all dialogs with their default answers, because the program quits.
  static void CloseAll();
  bool is_closed_by_quitting() const { return phase_ == Phase::kClosedByQuitting; }

  // The callback runs just before the dialog is deleted.
  void set_close_callback(std::function<void()> callback) { close_callback_ = std::move(callback); }

 protected:
  // `user` is the player who is asked, or kAnyUser.
  XamDialog(ui::ImGuiDrawer* drawer, u32 user, std::string title);

  // Draws the inside of the popup. Returns true once the user has answered.
  virtual bool DrawContents(bool is_first_frame) = 0;
  // For DrawContents, which calls it in every frame.
  std::vector<u16> TakePadPresses();

 private:
  enum class Phase { kQueued, kNext, kShown, kClosedByQuitting };

  void OnDraw(ImGuiIO& io) final;
  void OnClose() final;

  const std::string title_;
  DialogPads pads_;
  Phase phase_ = Phase::kQueued;
  std::function<void()> close_callback_;
};

class MessageBoxDialog : public XamDialog {
 public:
  MessageBoxDialog(ui::ImGuiDrawer* drawer, u32 user, const std::string& title,
                   std::string description, std::vector<std::string> buttons, u32 default_button);

  u32 chosen_button() const { return chosen_button_; }

 private:
  bool DrawContents(bool is_first_frame) override;
  bool HandleKeys();

  const std::string description_;
  const std::vector<std::string> buttons_;
  u32 chosen_button_;
  u32 selected_button_;
};

class KeyboardInputDialog : public XamDialog {
 public:
  // `max_length` counts units of UTF-16, as the title does.
  KeyboardInputDialog(ui::ImGuiDrawer* drawer, u32 user, const std::string& title,
                      const std::string& description, std::u16string_view default_text,
                      std::size_t max_length);

  bool cancelled() const { return cancelled_; }
  std::string text() const { return edit_buffer_.data(); }

 private:
  bool DrawContents(bool is_first_frame) override;
  // Returns whether Enter was pressed.
  bool DrawField();
  static int OnInput(ImGuiInputTextCallbackData* data);

  const std::string description_;
  const std::size_t max_length_;
  std::vector<char> edit_buffer_;
  bool field_needs_keyboard_ = true;
  bool continues_text_ = false;  // when it gets the keyboard
  bool pressed_beside_ = false;  // where the left mouse button went down: outside all windows
  bool cancelled_ = true;
};

}  // namespace qel::kernel::xam
