#pragma once

#include <qel/log_capture_sink.h>
#include <qel/system/achievement_manager.h>
#include <qel/ui/imgui_dialog.h>
#include <qel/ui/overlay/achievement_notification.h>
#include <qel/ui/window_listener.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

namespace qel::ui {

// The built-in overlays: the keys that open and close them, and the achievement notifications.
class Overlays final : private WindowInputListener {
 public:
  struct Setup {
    std::filesystem::path config_file;
    std::shared_ptr<LogCaptureSink> log;
    system::AchievementManager* achievements;
    // May return null.
    std::function<std::unique_ptr<ImGuiDialog>()> create_achievements_overlay;
    // May be null.
    std::unique_ptr<AchievementNotificationDialog> notification_dialog;
    // Called with false when the console or the settings open, and with true when both are closed.
    // ImGui passes keys on, so typing there would otherwise steer the game. May be empty.
    std::function<void(bool active)> on_game_input_active;
  };

  // The drawer and the achievement manager must outlive this object.
  Overlays(ImGuiDrawer& drawer, Setup setup);
  ~Overlays() override;

 private:
  // Owns a dialog, which may also end itself by calling Close.
  class DialogSlot {
   public:
    ~DialogSlot() { Reset(); }
    void Reset(std::unique_ptr<ImGuiDialog> dialog = nullptr);
    ImGuiDialog* get() const { return dialog_.lock().get(); }

   private:
    std::weak_ptr<ImGuiDialog> dialog_;
  };

  void Bind(const char* name, const char* key, const char* description, DialogSlot& slot,
            std::function<std::unique_ptr<ImGuiDialog>()> create);
  void ConnectNotifications();
  void FireBind(KeyEvent& event);
  void OnKeyDown(KeyEvent& event) override;
  void OnMouseDown(MouseEvent& event) override;

  ImGuiDrawer& drawer_;
  Setup setup_;
  std::vector<const char*> bind_names_;
  u64 notification_callback_ = 0;
  bool game_input_active_ = true;

  DialogSlot settings_;
  DialogSlot achievements_;
  DialogSlot debug_;
  DialogSlot console_;
  DialogSlot notification_;
};

}  // namespace qel::ui
