/*
 * Ties the life of a dialog to its drawer and provides a simple message box. A dialog registers
 * itself when constructed and unregisters when destroyed. In between, the drawer calls Draw, and a
 * dialog that has asked to close is handed back to be finished after the frame, which deletes it.
 */
#include <qel/ui/imgui_dialog.h>

#include <utility>

#include "ui/modal.h"

namespace qel::ui {
namespace {

class MessageBoxDialog final : public ImGuiDialog {
 public:
  MessageBoxDialog(ImGuiDrawer* drawer, std::string title, std::string body)
      : ImGuiDialog(drawer), title_(std::move(title)), body_(std::move(body)) {
    if (title_.empty()) title_ = " ";  // ImGui windows need a name
  }

 private:
  void OnDraw(ImGuiIO&) override {
    // The popup is opened on the first draw only; opening it on each frame would bring it back
    // after it was closed.
    if (!std::exchange(popup_opened_, true)) ImGui::OpenPopup(title_.c_str());
    if (!BeginModal(title_)) return Close();
    ImGui::PushID(this);  // boxes with the same title share a window
    // ImGui counts the terminating null in the buffer size, hence the extra one.
    ImGui::InputTextMultiline("##body", body_.data(), body_.size() + 1, {600, 0},
                              ImGuiInputTextFlags_ReadOnly | ImGuiInputTextFlags_AutoSelectAll);
    if (ImGui::Button("OK")) {
      ImGui::CloseCurrentPopup();
      Close();
    }
    ImGui::PopID();
    ImGui::EndPopup();
  }

  bool popup_opened_ = false;
  std::string title_;
  std::string body_;
};

}  // namespace

ImGuiDialog* ImGuiDialog::ShowMessageBox(ImGuiDrawer* drawer, std::string title, std::string body) {
  return new MessageBoxDialog(drawer, std::move(title), std::move(body));
}

ImGuiDialog::ImGuiDialog(ImGuiDrawer* drawer) : drawer_(drawer) { drawer_->AddDialog(this); }

ImGuiDialog::~ImGuiDialog() {
  drawer_->RemoveDialog(this);
  for (thread::Fence* fence : fences_) fence->Signal();
}

void ImGuiDialog::Draw() {
  const std::weak_ptr<ImGuiDialog> self = self_;
  OnDraw(GetIO());
  // Something that OnDraw called may have had the owner delete the dialog.
  if (!self.expired() && close_requested_) drawer_->FinishAfterFrame(self);
}

void ImGuiDialog::Finish() {
  // OnClose may already delete the dialog, so the handle is copied to the stack, where it can
  // still be tested afterwards.
  const std::weak_ptr<ImGuiDialog> self = self_;
  OnClose();
  if (!self.expired()) delete this;
}

}  // namespace qel::ui
