/*
 * Opens and closes the built-in dialogs by key or mouse button and shows unlocked achievements. An
 * input event passes through FireBind to the callback that Bind registered, which toggles the
 * dialog in its slot and then works out whether the game should receive input. Slots only watch
 * their dialogs through weak handles, because a dialog may end itself; an expired handle counts as
 * closed. Achievement events take another path, from the manager's callback to the UI thread.
 */
#include "app/overlays.h"

#include <qel/perf/counter.h>
#include <qel/ui/keybinds.h>
#include <qel/ui/overlay/console_overlay.h>
#include <qel/ui/overlay/debug_overlay.h>
#include <qel/ui/overlay/settings_overlay.h>
#include <qel/ui/window.h>

#include <algorithm>
#include <utility>

#include "app/game_window.h"

namespace qel::ui {
namespace {

// The guest's frame time, smoothed so that the figure can be read.
class FrameRateMeter {
 public:
  // Without a measured frame the old figures stay, which also keeps a zero out of the division
  // below.
  FrameStats operator()() {
    constexpr u64 kSmoothingSamples = 30;
    const double latest_ms = perf::GetSnapshotCounter(perf::CounterId::kFrameTimeUs) / 1000.0;
    if (latest_ms <= 0) return stats_;
    // The weight grows from 1 to 30: a plain average at first, a slowly fading one later. At
    // weight 30, a frame of 22 ms moves an average of 16 ms to 16.2 ms.
    const u64 weight = std::min(++stats_.sample_count, kSmoothingSamples);
    stats_.frame_time_ms += (latest_ms - stats_.frame_time_ms) / weight;
    stats_.fps = 1000 / stats_.frame_time_ms;
    return stats_;
  }

 private:
  FrameStats stats_;
};

}  // namespace

void Overlays::DialogSlot::Reset(std::unique_ptr<ImGuiDialog> dialog) {
  // Null if the dialog has already ended itself, and deleting null does nothing.
  delete get();
  if (dialog) dialog_ = dialog.release()->weak_handle();
}

Overlays::Overlays(ImGuiDrawer& drawer, Setup setup) : drawer_(drawer), setup_(std::move(setup)) {
  Bind("bind_settings", "F1", "Toggle settings", settings_,
       [this] { return std::make_unique<SettingsDialog>(&drawer_, setup_.config_file); });
  Bind("bind_achievements", "F2", "Toggle achievements", achievements_,
       setup_.create_achievements_overlay);
  Bind("bind_debug_overlay", "F9", "Toggle debug overlay", debug_,
       [this] { return std::make_unique<DebugOverlayDialog>(&drawer_, FrameRateMeter()); });
  Bind("bind_console", "F10", "Toggle console", console_,
       [this] { return std::make_unique<ConsoleDialog>(&drawer_, setup_.log); });
  ConnectNotifications();
  // At 65, one above the ImGui drawer and well above the input drivers at 0.
  drawer_.window()->AddInputListener(this, GameWindow::kImGuiZOrder + 1);
}

Overlays::~Overlays() {
  // The listener and the callbacks refer to this object and its slots, so they go before the
  // members are destroyed.
  drawer_.window()->RemoveInputListener(this);
  setup_.achievements->UnregisterCallback(notification_callback_);
  for (const char* name : bind_names_) UnregisterBind(name);
}

void Overlays::Bind(const char* name, const char* key, const char* description, DialogSlot& slot,
                    std::function<std::unique_ptr<ImGuiDialog>()> create) {
  // Only the pointer is kept for the destructor, so the name must live as long as this object, as
  // a literal does.
  bind_names_.push_back(name);
  RegisterBind(name, key, description, [this, &slot, create = std::move(create)] {
    // If create returns null, the slot simply stays empty.
    slot.Reset(slot.get() ? nullptr : create());
    // Both slots count, whichever was toggled: opening the console over the settings leaves the
    // value false, and the exchange then suppresses a second call.
    const bool active = !settings_.get() && !console_.get();
    if (std::exchange(game_input_active_, active) != active && setup_.on_game_input_active) {
      setup_.on_game_input_active(active);
    }
  });
}

void Overlays::ConnectNotifications() {
  if (!setup_.notification_dialog) return;
  // Taken before the dialog is moved into its slot.
  const std::weak_ptr<ImGuiDialog> handle = setup_.notification_dialog->weak_handle();
  notification_.Reset(std::move(setup_.notification_dialog));
  // Achievements are unlocked on guest threads, which must not touch a dialog that may be gone.
  notification_callback_ = setup_.achievements->RegisterNotificationCallback(
      [&context = drawer_.window()->app_context(), handle](const system::AchievementEvent& event) {
        // The event is copied, because this function may run after the callback has returned.
        context.CallInUIThread([handle, event] {
          if (const auto dialog = handle.lock()) {
            static_cast<AchievementNotificationDialog&>(*dialog).Push(event);
          }
        });
      });
}

void Overlays::FireBind(KeyEvent& event) {
  // While the settings wait for a new key, that key must not trigger the bind it already has.
  const auto* settings = static_cast<SettingsDialog*>(settings_.get());
  if (!settings || !settings->is_rebinding()) ProcessKeyEvent(event);
}

void Overlays::OnKeyDown(KeyEvent& event) {
  // A held key repeats with its previous state set; without this check it would toggle an overlay
  // again and again.
  if (!event.prev_state()) FireBind(event);
}

void Overlays::OnMouseDown(MouseEvent& event) {
  // A click in the settings belongs to them, or a bind on the left button could not be undone.
  if (settings_.get() && drawer_.GetIO().WantCaptureMouse) return;
  // Binds understand key events only, so the button is wrapped in one and the result is copied
  // back to the mouse event.
  KeyEvent key(event.target(), event.virtual_key());
  FireBind(key);
  event.set_handled(key.is_handled());
}

}  // namespace qel::ui
