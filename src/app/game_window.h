#pragma once

#include <qel/ui/graphics_provider.h>
#include <qel/ui/imgui_drawer.h>
#include <qel/ui/window.h>
#include <qel/ui/windowed_app_context_sdl.h>

#include <memory>
#include <string_view>

namespace qel::ui {

// A program's main window, with the drawers for its overlays. It follows the window settings while
// it is open, and closing it quits the context.
class GameWindow final : private WindowListener {
 public:
  // Above the input drivers, which listen at 0.
  static constexpr size_t kImGuiZOrder = 64;

  // Returns null, with the reason in the log, if the window cannot be opened.
  static std::unique_ptr<GameWindow> Open(SDLWindowedAppContext& context, std::string_view title);
  ~GameWindow() override;

  // Shows the presenter's output and creates the drawers. Returns false if the drawers could not be
  // created; the output is shown all the same.
  bool AttachGraphics(GraphicsProvider& provider, Presenter& presenter);
  // Closes the window and releases the provider and the presenter. The ImGui drawer stays, idle,
  // for dialogs that are destroyed later.
  void Close();

  Window& window() const { return *window_; }
  // Null until AttachGraphics has succeeded.
  ImGuiDrawer* imgui_drawer() const { return imgui_drawer_.get(); }
  ImmediateDrawer* immediate_drawer() const { return immediate_drawer_.get(); }

 private:
  explicit GameWindow(std::shared_ptr<Window> window) : window_(std::move(window)) {}

  void OnClosing(UIEvent&) override { window_->app_context().QuitFromUIThread(); }
  void FollowSettings();

  // Shared only so that queued functions can detect its destruction.
  const std::shared_ptr<Window> window_;
  std::unique_ptr<ImmediateDrawer> immediate_drawer_;
  std::unique_ptr<ImGuiDrawer> imgui_drawer_;
};

}  // namespace qel::ui
