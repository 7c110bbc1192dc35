#include "kernel/xam/dialogs.h"

#include <imgui.h>
#include <qel/kernel/xam.h>

#include <algorithm>

namespace qel::kernel::xam {
namespace {

std::vector<XamDialog*> open_dialogs;  // oldest first

std::string KeyboardTitle(const std::string& title, const std::string& description) {
  if (!title.empty()) return title;
  return description.empty() ? "Keyboard Input" : description;
}

// The longest prefix of at most `limit` bytes that does not end inside a character.
std::size_t PrefixLength(const std::string& text, std::size_t limit) {
  std::size_t length = std::min(text.size(), limit);
  while (length > 0 && (text[length] & 0xC0) == 0x80) --length;
  return length;
}

}  // namespace

void CloseDialogsFromUIThread() { XamDialog::CloseAll(); }

XamDialog::XamDialog(ui::ImGuiDrawer* drawer, std::string title)
    : ImGuiDialog(drawer), title_(std::move(title)) {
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
  if (is_first_frame) ImGui::OpenPopup(title_.c_str());
  if (!ImGui::BeginPopupModal(title_.c_str(), nullptr, ImGuiWindowFlags_AlwaysAutoResize)) {
    return Close();
  }
  if (DrawContents(is_first_frame)) {
    ImGui::CloseCurrentPopup();
    Close();
  }
  ImGui::EndPopup();
}

MessageBoxDialog::MessageBoxDialog(ui::ImGuiDrawer* drawer, const std::string& title,
                                   std::string description, std::vector<std::string> buttons,
                                   u32 default_button)
    : XamDialog(drawer, title.empty() ? "Message Box" : title),
      description_(std::move(description)),
      buttons_(std::move(buttons)),
      chosen_button_(default_button),
      selected_button_(default_button < buttons_.size() ? default_button : 0) {}

// The arrow keys select a button. Returns whether Enter pressed it.
bool MessageBoxDialog::HandleKeys() {
  if (ImGui::IsKeyPressed(ImGuiKey_LeftArrow) && selected_button_ > 0) --selected_button_;
  if (ImGui::IsKeyPressed(ImGuiKey_RightArrow) && selected_button_ + 1 < buttons_.size()) {
    ++selected_button_;
  }
  return ImGui::IsKeyPressed(ImGuiKey_Enter, /*repeat=*/false);
}

bool MessageBoxDialog::DrawContents(bool is_first_frame) {
  if (!description_.empty()) ImGui::Text("%s", description_.c_str());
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

KeyboardInputDialog::KeyboardInputDialog(ui::ImGuiDrawer* drawer, const std::string& title,
                                         const std::string& description,
                                         const std::string& default_text, std::size_t max_length)
    : XamDialog(drawer, KeyboardTitle(title, description)),
      description_(title.empty() ? "" : description),
      edit_buffer_(max_length) {
  default_text.copy(edit_buffer_.data(), PrefixLength(default_text, max_length - 1));
}

bool KeyboardInputDialog::DrawContents(bool is_first_frame) {
  if (!description_.empty()) ImGui::TextWrapped("%s", description_.c_str());
  if (is_first_frame) ImGui::SetKeyboardFocusHere(0);
  const bool entered = ImGui::InputText("##body", edit_buffer_.data(), edit_buffer_.size(),
                                        ImGuiInputTextFlags_EnterReturnsTrue);
  const bool accepted = ImGui::Button("OK") || entered;
  ImGui::SameLine();
  const bool dismissed = ImGui::Button("Cancel");
  ImGui::Spacing();
  cancelled_ = !accepted;
  return accepted || dismissed;
}

}  // namespace qel::kernel::xam
