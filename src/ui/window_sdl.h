#pragma once

#include <SDL3/SDL.h>
#include <qel/ui/window.h>
#include <qel/ui/windowed_app_context_sdl.h>

#include <atomic>
#include <memory>

namespace qel::ui {

// Returns VirtualKey::kNone for a key that has no code.
VirtualKey TranslateSDLScancode(SDL_Scancode scancode);

// SDL reports positions in window coordinates. Listeners get pixels, which are those times the
// pixel density.
class WindowSDL final : public Window {
 public:
  WindowSDL(SDLWindowedAppContext& app_context, std::string_view title, u32 desired_logical_width,
            u32 desired_logical_height);
  ~WindowSDL() override;

  bool GetDisplayPixelSize(u32& width, u32& height) const override;
  void* GetNativeWindowHandle() const override { return sdl_window_; }
  bool SetRelativeMouseMode(bool enabled) override;
  bool WarpMouseToCenter(i32& x, i32& y) override;

  // Called by the context's loop.
  void HandlePaintEvent();
  void HandleCursorIdleEvent(const SDL_Event& event);
  void HandleWindowEvent(const SDL_Event& event);
  void HandleKeyEvent(const SDL_Event& event);
  void HandleTextInputEvent(const SDL_Event& event);
  void HandleMouseEvent(const SDL_Event& event);
  void HandleDropEvent(const SDL_Event& event);

 private:
  u32 GetLatestDpiImpl() const override;
  bool OpenImpl() override;
  void RequestCloseImpl() override { PerformClose(); }
  void ApplyNewFullscreen() override;
  void ApplyNewMonitor() override;
  void ApplyNewDesiredLogicalSize() override;
  void ApplyNewTitle() override;
  void ApplyNewMouseCapture() override { SDL_CaptureMouse(true); }
  void ApplyNewMouseRelease() override { SDL_CaptureMouse(false); }
  void ApplyNewTextInputActive() override;
  void ApplyNewCursorVisibility(CursorVisibility) override { ApplyCursorVisibilityNow(); }
  void FocusImpl() override { SDL_RaiseWindow(sdl_window_); }
  std::unique_ptr<Surface> CreateSurfaceImpl(u32 allowed_types) override;
  void RequestPaintImpl() override;

  void PerformClose();
  void DestroySDLWindow();
  void FillWithBlack();
  void CenterOnConfiguredDisplay();
  void LeaveFullscreen();
  void ApplyFullscreenModeNow();
  void ApplyCursorVisibilityNow();
  void ShowCursorUntilIdle();
  void HideCursorIn(u64 milliseconds);
  void CancelCursorAutoHide();
  float GetPixelDensity() const;
  // False while the system decides the size: in fullscreen, minimised or maximised.
  bool IsFreelySized() const;

  SDLWindowedAppContext& sdl_context_;
  SDL_Window* sdl_window_ = nullptr;
  SDL_TimerID cursor_auto_hide_timer_ = 0;
  u64 last_mouse_motion_ms_ = 0;

  // RequestPaintImpl uses these from any thread.
  std::atomic<u32> window_id_ = 0;
  std::atomic<bool> paint_requested_ = false;
};

}  // namespace qel::ui
