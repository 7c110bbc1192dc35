#include "kernel/xam/dialogs.h"

#include <imgui.h>
#include <qel/input/input.h>
#include <qel/kernel/xam.h>
#include <qel/string/utf8.h>

#include <algorithm>

#include "ui/modal.h"

namespace qel::kernel::xam {
namespace {

using namespace input::button;

std::vector<XamDialog*> open_dialogs;  // oldest first

std::string KeyboardTitle(const std::string& title, const std::string& description) {
  if (!title.empty()) return title;
  return description.empty() ? "Keyboard Input" : description;
}

std::string TruncateToUtf8(std::u16string_view text, std::size_t max_length) {
  text = text.substr(0, max_length);
  const bool ends_in_half_a_pair = !text.empty() && (text.back() & 0xFC00) == 0xD800;
  if (ends_in_half_a_pair) text.remove_suffix(1);
  return string::to_utf8(text);
}

// Takes back what was inserted beyond the maximum length.
void LimitLength(ImGuiInputTextCallbackData& data, std::size_t max_length) {
  const auto length = [&] {
    return string::to_utf16({data.Buf, static_cast<std::size_t>(data.BufTextLen)}).size();
  };
  while (data.CursorPos > 0 && length() > max_length) {
    int start = data.CursorPos - 1;
    while (start > 0 && (data.Buf[start] & 0xC0) == 0x80) --start;
    data.DeleteChars(start, data.CursorPos - start);
  }
}

}  // namespace

void CloseDialogsFromUIThread() { XamDialog::CloseAll(); }

XamDialog::XamDialog(ui::ImGuiDrawer* drawer, u32 user, std::string title)
    : ImGuiDialog(drawer), title_(std::move(title)), pads_(user) {
  open_dialogs.push_back(this);
}

XamDialog::~XamDialog() { std::erase(open_dialogs, this); }

void XamDialog::CloseAll() {
  while (!open_dialogs.empty()) {
    XamDialog* const dialog = open_dialogs.front();
    dialog->phase_ = Phase::kClosedByQuitting;
    dialog->OnClose();
    delete dialog;
  }
}

void XamDialog::OnClose() {
  if (close_callback_) close_callback_();
}

void XamDialog::OnDraw(ImGuiIO&) {
  if (open_dialogs.front() != this) return;
  // Skip one frame, whose input may be what answered the previous dialog.
  if (phase_ == Phase::kQueued) {
    phase_ = Phase::kNext;
    return;
  }
  const bool is_first_frame = std::exchange(phase_, Phase::kShown) == Phase::kNext;
  if (is_first_frame) {
    ImGui::OpenPopup(title_.c_str());
    pads_.TakePresses();  // what was pressed before the user could see the dialog is no answer
  }
  // What is being typed into an overlay goes on there.
  const int focus = ImGui::GetIO().WantTextInput ? ImGuiWindowFlags_NoFocusOnAppearing : 0;
  if (!ui::BeginModal(title_, focus)) return Close();
  if (DrawContents(is_first_frame)) {
    ImGui::CloseCurrentPopup();
    Close();
  }
  ImGui::EndPopup();
}

std::vector<u16> XamDialog::TakePadPresses() {
  std::vector<u16> presses = pads_.TakePresses();
  // They may be meant for an overlay in front of the dialog.
  if (!ImGui::IsWindowFocused()) presses.clear();
  return presses;
}

MessageBoxDialog::MessageBoxDialog(ui::ImGuiDrawer* drawer, u32 user, const std::string& title,
                                   std::string description, std::vector<std::string> buttons,
                                   u32 default_button)
    : XamDialog(drawer, user, title.empty() ? "Message Box" : title),
      description_(std::move(description)),
      buttons_(std::move(buttons)),
      chosen_button_(default_button),
      selected_button_(default_button < buttons_.size() ? default_button : 0) {}

// The arrow keys and the directional pad select a button. Returns whether Enter or A pressed it.
bool MessageBoxDialog::HandleKeys() {
  std::vector<u16> presses = TakePadPresses();
  // The keys may be meant for an overlay in front of the box.
  if (!ImGui::IsWindowFocused()) return false;
  if (ImGui::IsKeyPressed(ImGuiKey_LeftArrow)) presses.push_back(kDpadLeft);
  if (ImGui::IsKeyPressed(ImGuiKey_RightArrow)) presses.push_back(kDpadRight);
  if (ImGui::IsKeyPressed(ImGuiKey_Enter, /*repeat=*/false)) presses.push_back(kA);
  for (const u16 press : presses) {
    if (press & kDpadLeft && selected_button_ > 0) --selected_button_;
    if (press & kDpadRight && selected_button_ + 1 < buttons_.size()) ++selected_button_;
    if (press & kA) return true;
  }
  return false;
}

bool MessageBoxDialog::DrawContents(bool is_first_frame) {
  if (!description_.empty()) ui::DrawDialogText(description_);
  const bool entered = !is_first_frame && HandleKeys();
  // A box without buttons still needs a way out.
  bool answered = buttons_.empty() && (ImGui::Button("OK") || entered);
  for (u32 i = 0; i < buttons_.size(); ++i) {
    ImGui::PushID(static_cast<int>(i));  // labels may be equal or empty
    if (ImGui::Button(buttons_[i].c_str()) || (entered && i == selected_button_)) {
      chosen_button_ = i;
      answered = true;
    }
    if (i == selected_button_) {
      ImGui::GetWindowDrawList()->AddRect(ImGui::GetItemRectMin(), ImGui::GetItemRectMax(),
                                          ImGui::GetColorU32(ImGuiCol_Text));
    }
    ImGui::PopID();
    ImGui::SameLine();
  }
  ImGui::Spacing();
  ImGui::Spacing();
  return answered;
}

KeyboardInputDialog::KeyboardInputDialog(ui::ImGuiDrawer* drawer, u32 user,
                                         const std::string& title, const std::string& description,
                                         std::u16string_view default_text, std::size_t max_length)
    : XamDialog(drawer, user, KeyboardTitle(title, description)),
      description_(title.empty() ? "" : description),
      max_length_(max_length),
      edit_buffer_(3 * max_length + 1) {  // a unit of UTF-16 takes up to 3 bytes of UTF-8
  std::ranges::copy(TruncateToUtf8(default_text, max_length), edit_buffer_.begin());
}

// Runs in each frame in which the field has the keyboard.
int KeyboardInputDialog::OnInput(ImGuiInputTextCallbackData* data) {
  auto& dialog = *static_cast<KeyboardInputDialog*>(data->UserData);
  // ImGui has selected all, so the next character would replace it.
  if (std::exchange(dialog.continues_text_, false)) {
    data->ClearSelection();
    data->CursorPos = data->BufTextLen;
  }
  LimitLength(*data, dialog.max_length_);
  return 0;
}

bool KeyboardInputDialog::DrawField() {
  ImGuiIO& io = ImGui::GetIO();
  bool& is_clicked = io.MouseClicked[ImGuiMouseButton_Left];
  bool& is_down = io.MouseDown[ImGuiMouseButton_Left];
  if (is_clicked) {
    pressed_beside_ = !ImGui::IsWindowHovered(ImGuiHoveredFlags_AnyWindow |
                                              ImGuiHoveredFlags_AllowWhenBlockedByPopup |
                                              ImGuiHoveredFlags_AllowWhenBlockedByActiveItem);
  }
  // Hidden from the field, which would lose the keyboard to such a press, with the letters that are
  // typed until it has it back. Then it would select its text up to the mouse.
  const bool was_clicked = is_clicked, was_down = is_down;
  if (pressed_beside_) is_clicked = is_down = false;
  const bool entered =
      ImGui::InputText("##body", edit_buffer_.data(), edit_buffer_.size(),
                       ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackEdit |
                           ImGuiInputTextFlags_CallbackAlways,
                       OnInput, this);
  is_clicked = was_clicked;
  is_down = was_down;
  return entered;
}

bool KeyboardInputDialog::DrawContents(bool) {
  if (!description_.empty()) ui::DrawDialogText(description_);
  // The field loses the keyboard to Escape, which also restores the text, to a click into a window
  // and to overlays.
  if (field_needs_keyboard_ && !ImGui::IsAnyItemActive()) {
    ImGui::SetKeyboardFocusHere(0);
    field_needs_keyboard_ = false;
  }
  const bool entered = DrawField();
  if (ImGui::IsItemDeactivated()) {
    field_needs_keyboard_ = true;
    continues_text_ = !ImGui::IsKeyPressed(ImGuiKey_Escape);
  }
  const std::vector<u16> presses = TakePadPresses();
  const auto answer = std::ranges::find_if(presses, [](u16 press) { return press & (kA | kB); });
  const u16 pad_answer = answer != presses.end() ? *answer : 0;
  const bool accepted = ImGui::Button("OK") || entered || pad_answer & kA;
  ImGui::SameLine();
  const bool dismissed = ImGui::Button("Cancel") || pad_answer & kB;
  ImGui::Spacing();
  cancelled_ = !accepted;
  return accepted || dismissed;
}

}  // namespace qel::kernel::xam
