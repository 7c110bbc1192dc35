#pragma once

#include <qel/system/achievement_manager.h>
#include <qel/ui/imgui_dialog.h>

namespace qel::ui {

// Tells the player about unlocked achievements.
class AchievementNotificationDialog : public ImGuiDialog {
 public:
  bool NeedsPointer() const override { return false; }
  virtual void Push(const system::AchievementEvent& event) = 0;

 protected:
  using ImGuiDialog::ImGuiDialog;
};

}  // namespace qel::ui
