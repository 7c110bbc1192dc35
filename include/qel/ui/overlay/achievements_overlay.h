/*
 * Draws the achievement list as a dialog that keeps no copy of the achievements, only a pointer to
 * their manager and a cache of icons.
 */
#pragma once

#include <qel/system/achievement_manager.h>
#include <qel/ui/imgui_dialog.h>
#include <qel/ui/overlay/achievement_icon_cache.h>

#include <span>

namespace qel::ui {

// Lists the title's achievements and their state, read anew every frame.
class AchievementsOverlayDialog : public ImGuiDialog {
 public:
  AchievementsOverlayDialog(ImGuiDrawer* drawer, ImmediateDrawer* immediate_drawer,
                            Runtime* runtime, system::AchievementManager* achievements)
      : ImGuiDialog(drawer), achievements_(achievements), icon_cache_(immediate_drawer, runtime) {}

 protected:
  void OnDraw(ImGuiIO& io) override;

 private:
  void DrawSummary(std::span<const system::AchievementInfo> list);
  void DrawRow(const system::AchievementInfo& achievement);
  void DrawRowContents(const system::AchievementInfo& achievement, bool unlocked);
  const AchievementsStyle& style() const { return imgui_drawer()->style().achievements; }

  // Not owned, so it must stay valid for as long as the dialog is drawn.
  system::AchievementManager* const achievements_;
  // The icon textures are freed with the dialog, which is why closing has to wait until the frame
  // that may use them has ended.
  AchievementIconCache icon_cache_;
};

}  // namespace qel::ui
