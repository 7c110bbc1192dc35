#pragma once

#include <qel/ui/overlay/achievement_icon_cache.h>
#include <qel/ui/overlay/achievement_notification.h>

#include <chrono>
#include <deque>
#include <mutex>
#include <optional>

namespace qel::ui {

// Shows unlocks one after the other in the lower right corner. The dialog is on its drawer's list
// only while it has a toast to show, so it does not keep the UI painting.
class AchievementToastDialog : public AchievementNotificationDialog {
 public:
  AchievementToastDialog(ImGuiDrawer* drawer, ImmediateDrawer* immediate_drawer, Runtime* runtime);

  // From any thread.
  void Push(const system::AchievementEvent& event) override;

 protected:
  using Clock = std::chrono::steady_clock;

  void OnDraw(ImGuiIO& io) override;
  virtual Clock::time_point Now() const { return Clock::now(); }

 private:
  struct PendingToast {
    system::AchievementInfo info;
    // Set by the first frame that draws it.
    std::optional<Clock::time_point> shown_at;
  };

  // Drops the toasts whose time is up and returns the one to draw.
  std::optional<PendingToast> AdvanceQueue(Clock::time_point now);
  void DrawToast(const system::AchievementInfo& info, float alpha, ImVec2 display_size);

  std::mutex queue_mutex_;
  std::deque<PendingToast> queue_;
  AchievementIconCache icon_cache_;
};

}  // namespace qel::ui
