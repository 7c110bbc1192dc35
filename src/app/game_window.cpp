/*
 * Opens the main window, keeps it in step with the settings and connects it to the graphics
 * objects. A changed setting goes from its callback through the context's deferred queue to one of
 * the Apply functions, so the window is touched later and on the UI thread. AttachGraphics links
 * the ImGui drawer to the immediate drawer and both to the presenter; Close undoes these links,
 * users before the objects they use.
 */
#include "app/game_window.h"

#include <qel/ui/flags.h>

#include <algorithm>

namespace qel::ui {
namespace {

void ApplyFullscreen(Window& window) { window.SetFullscreen(FLAGS_fullscreen_storage_()); }
void ApplyMonitor(Window& window) { window.SetMonitor(FLAGS_monitor_storage_()); }
void ApplyDisplayMode(Window& window) { window.RefreshFullscreen(); }

// The settings overlay sets a variable at every keystroke. Following the "9" of "900" would leave
// no room for the field that is being edited.
void ApplySize(Window& window) {
  constexpr u32 kMinimumWidth = 320;
  constexpr u32 kMinimumHeight = 240;
  u32 width, height;
  Window::ResolveConfiguredLogicalSize(width, height);
  // Each side is limited on its own: 9 x 900 becomes 320 x 900.
  window.SetDesiredLogicalSize(std::max(width, kMinimumWidth), std::max(height, kMinimumHeight));
}

// Each row gets its own callback, so a name may appear twice: "resolution" both refreshes the
// display mode and resizes the window.
constexpr struct {
  const char* name;
  void (*apply)(Window&);
} kLiveSettings[] = {
    {"fullscreen", ApplyFullscreen}, {"fullscreen_exclusive", ApplyDisplayMode},
    {"monitor", ApplyMonitor},       {"resolution", ApplyDisplayMode},
    {"resolution", ApplySize},       {"window_width", ApplySize},
    {"window_height", ApplySize},
};

}  // namespace

std::unique_ptr<GameWindow> GameWindow::Open(SDLWindowedAppContext& context,
                                             std::string_view title) {
  std::shared_ptr<Window> window = Window::Create(context, title);
  // Applied before Open so that the window starts out with them; FollowSettings only passes on
  // later changes.
  ApplyFullscreen(*window);
  ApplyMonitor(*window);
  window->SetCursorVisibility(Window::CursorVisibility::kAutoHidden);
  if (!window->Open()) return nullptr;
  std::unique_ptr<GameWindow> game_window(new GameWindow(window));
  window->AddListener(game_window.get());
  game_window->FollowSettings();
  return game_window;
}

GameWindow::~GameWindow() {
  // The callbacks go first, so that no further work is queued for a window that is closing.
  for (const auto& setting : kLiveSettings) cvar::UnregisterChangeCallbacks(setting.name);
  Close();
}

void GameWindow::FollowSettings() {
  for (const auto& setting : kLiveSettings) {
    // A queued function can outlive this object, so it holds the window weakly. The row is static
    // and can be held by reference.
    const auto apply = [window = std::weak_ptr(window_), &setting] {
      if (const auto alive = window.lock()) setting.apply(*alive);
    };
    // Deferred, because the overlays change settings in the middle of a paint.
    cvar::RegisterChangeCallback(setting.name,
                                 [&context = window_->app_context(), apply](auto, auto) {
                                   context.CallInUIThreadDeferred(apply);
                                 });
  }
}

bool GameWindow::AttachGraphics(GraphicsProvider& provider, Presenter& presenter) {
  window_->SetPresenter(&presenter);
  immediate_drawer_ = provider.CreateImmediateDrawer();
  if (!immediate_drawer_) return false;
  immediate_drawer_->SetPresenter(&presenter);
  imgui_drawer_ = std::make_unique<ImGuiDrawer>(window_.get(), kImGuiZOrder);
  imgui_drawer_->SetImmediateDrawer(immediate_drawer_.get());
  imgui_drawer_->SetPresenter(&presenter);
  return true;
}

// The destructor calls this again after an explicit call, so each step must bear repetition.
void GameWindow::Close() {
  window_->RequestClose();
  if (imgui_drawer_) {
    imgui_drawer_->SetPresenter(nullptr);
    imgui_drawer_->SetImmediateDrawer(nullptr);
  }
  // Released only now, when the ImGui drawer no longer points to it.
  immediate_drawer_.reset();
  window_->SetPresenter(nullptr);
}

}  // namespace qel::ui
