#include "ui/window_sdl.h"

#include <qel/graphics/video_mode_util.h>
#include <qel/logging.h>
#include <qel/ui/flags.h>

#include <bit>
#include <cmath>
#include <optional>
#include <utility>

// Opening, closing, and applying the window's state. Events are in window_sdl_events.cpp.

namespace qel::ui {
namespace {

// Returns nothing, after a warning, if the window must stay borderless.
std::optional<SDL_DisplayMode> ChooseExclusiveMode(SDL_DisplayID display) {
  i32 width, height;
  if (!graphics::video_mode_util::TryParseResolutionPreset(FLAGS_resolution_storage_(), width,
                                                           height)) {
    const SDL_DisplayMode* desktop = SDL_GetDesktopDisplayMode(display);
    if (!desktop) {
      QEL_LOG_WARN(log::core, "No desktop mode for display {}: staying borderless", display);
      return std::nullopt;
    }
    width = desktop->w;
    height = desktop->h;
  }
  SDL_DisplayMode mode;
  if (SDL_GetClosestFullscreenDisplayMode(display, width, height, 0, true, &mode)) return mode;
  QEL_LOG_WARN(log::core, "Display {} has no mode near {}x{}: staying borderless", display, width,
               height);
  return std::nullopt;
}

}  // namespace

bool Win32HwndSurface::GetSizeImpl(u32& width, u32& height) const {
  auto* window = static_cast<SDL_Window*>(hwnd_);
  int pixel_width, pixel_height;
  if (!SDL_GetWindowSizeInPixels(window, &pixel_width, &pixel_height)) return false;
  width = static_cast<u32>(pixel_width);
  height = static_cast<u32>(pixel_height);
  return true;
}

u32 Win32HwndSurface::GetMonitor() const {
  return SDL_GetDisplayForWindow(static_cast<SDL_Window*>(hwnd_));
}

std::unique_ptr<Window> Window::Create(WindowedAppContext& app_context, std::string_view title) {
  u32 width, height;
  ResolveConfiguredLogicalSize(width, height);
  return std::make_unique<WindowSDL>(static_cast<SDLWindowedAppContext&>(app_context), title, width,
                                     height);
}

WindowSDL::WindowSDL(SDLWindowedAppContext& app_context, std::string_view title,
                     u32 desired_logical_width, u32 desired_logical_height)
    : Window(app_context, title, desired_logical_width, desired_logical_height),
      sdl_context_(app_context) {}

WindowSDL::~WindowSDL() {
  EnterDestructor();
  DestroySDLWindow();
}

bool WindowSDL::OpenImpl() {
  const auto create = [this](SDL_WindowFlags extra_flags) {
    return SDL_CreateWindow(
        GetTitle().c_str(), static_cast<int>(SizeToPhysical(GetDesiredLogicalWidth())),
        static_cast<int>(SizeToPhysical(GetDesiredLogicalHeight())),
        SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIGH_PIXEL_DENSITY | extra_flags);
  };
  sdl_window_ = create(SDL_WINDOW_VULKAN);
  // Without Vulkan nothing can be presented, but the window still serves for input.
  if (!sdl_window_) sdl_window_ = create(0);
  if (!sdl_window_) {
    QEL_LOG_ERROR(log::core, "SDL_CreateWindow failed: {}", SDL_GetError());
    return false;
  }
  window_id_ = SDL_GetWindowID(sdl_window_);
  paint_requested_ = false;
  sdl_context_.RegisterWindow(window_id_, this);

  CenterOnConfiguredDisplay();
  if (IsFullscreen()) ApplyNewFullscreen();
  ApplyNewTextInputActive();
  ApplyCursorVisibilityNow();
  SDL_ShowWindow(sdl_window_);
  SDL_SyncWindow(sdl_window_);
  FillWithBlack();

  // No listener is called while opening, so the window outlives these.
  Receiver receiver(this);
  int width = 0, height = 0;
  SDL_GetWindowSizeInPixels(sdl_window_, &width, &height);
  OnActualSizeUpdate(static_cast<u32>(width), static_cast<u32>(height), receiver);
  OnFocusUpdate(SDL_GetWindowFlags(sdl_window_) & SDL_WINDOW_INPUT_FOCUS, receiver);
  return true;
}

// For as long as no presenter paints: an X11 window has no background, so it would keep showing
// what was on the screen before. On Wayland this fails, and the window is invisible until then.
void WindowSDL::FillWithBlack() {
  // An accelerated framebuffer would recreate the window for OpenGL.
  SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  SDL_Surface* framebuffer = SDL_GetWindowSurface(sdl_window_);
  if (!framebuffer) return;
  SDL_ClearSurface(framebuffer, 0, 0, 0, 1);
  SDL_UpdateWindowSurface(sdl_window_);
  SDL_DestroyWindowSurface(sdl_window_);
}

void WindowSDL::PerformClose() {
  Receiver receiver(this);
  OnBeforeClose(receiver);
  // A close that is nested in the notifications of another leaves the rest to the outer one.
  if (receiver.IsWindowDestroyed() || phase() != Phase::kClosing) return;
  DestroySDLWindow();
  OnAfterClose();
}

void WindowSDL::DestroySDLWindow() {
  CancelCursorAutoHide();
  if (!sdl_window_) return;
  sdl_context_.UnregisterWindow(window_id_.exchange(0));
  SDL_DestroyWindow(std::exchange(sdl_window_, nullptr));
}

std::unique_ptr<Surface> WindowSDL::CreateSurfaceImpl(u32 allowed_types) {
  if (!(allowed_types & Surface::kTypeFlagWin32Hwnd)) return nullptr;
  return std::make_unique<Win32HwndSurface>(sdl_window_);
}

void WindowSDL::RequestPaintImpl() {
  if (paint_requested_.exchange(true)) return;
  SDL_Event event = {};
  event.type = sdl_context_.paint_event_type();
  event.user.windowID = window_id_;
  // If the queue is full, the next request must try again.
  if (!SDL_PushEvent(&event)) paint_requested_ = false;
}

float WindowSDL::GetPixelDensity() const {
  const float density = sdl_window_ ? SDL_GetWindowPixelDensity(sdl_window_) : 0;
  return density > 0 ? density : 1;
}

u32 WindowSDL::GetLatestDpiImpl() const {
  const float scale = sdl_window_ ? SDL_GetWindowDisplayScale(sdl_window_)
                                  : SDL_GetDisplayContentScale(SDL_GetPrimaryDisplay());
  return scale > 0 ? static_cast<u32>(std::lround(scale * GetMediumDpi())) : GetMediumDpi();
}

bool WindowSDL::GetDisplayPixelSize(u32& width, u32& height) const {
  if (!sdl_window_) return false;
  const SDL_DisplayMode* mode = SDL_GetDesktopDisplayMode(SDL_GetDisplayForWindow(sdl_window_));
  if (!mode) return false;
  width = static_cast<u32>(mode->w * mode->pixel_density);
  height = static_cast<u32>(mode->h * mode->pixel_density);
  return width && height;
}

bool WindowSDL::IsFreelySized() const {
  return !(SDL_GetWindowFlags(sdl_window_) &
           (SDL_WINDOW_FULLSCREEN | SDL_WINDOW_MINIMIZED | SDL_WINDOW_MAXIMIZED));
}

void WindowSDL::ApplyNewFullscreen() {
  const bool is_borderless = (SDL_GetWindowFlags(sdl_window_) & SDL_WINDOW_FULLSCREEN) &&
                             !SDL_GetWindowFullscreenMode(sdl_window_);
  if (is_borderless && IsFullscreen() && !FLAGS_fullscreen_exclusive_storage_()) return;
  LeaveFullscreen();
  ApplyNewDesiredLogicalSize();  // which had to wait for that
  ApplyFullscreenModeNow();
  if (IsFullscreen()) SDL_SetWindowFullscreen(sdl_window_, true);
}

// Needed before the display mode is set: on X11, SDL's next call would wait five seconds for it.
void WindowSDL::LeaveFullscreen() {
  SDL_SetWindowFullscreen(sdl_window_, false);
  SDL_SyncWindow(sdl_window_);
}

void WindowSDL::ApplyFullscreenModeNow() {
  const SDL_DisplayID display = SDL_GetDisplayForWindow(sdl_window_);
  const std::optional<SDL_DisplayMode> mode =
      FLAGS_fullscreen_exclusive_storage_() ? ChooseExclusiveMode(display) : std::nullopt;
  if (!mode) {
    SDL_SetWindowFullscreenMode(sdl_window_, nullptr);
  } else if (SDL_SetWindowFullscreenMode(sdl_window_, &*mode)) {
    QEL_LOG_INFO(log::core, "Exclusive fullscreen mode {}x{} @ {:.3g}Hz on display {}", mode->w,
                 mode->h, mode->refresh_rate, display);
  } else {
    QEL_LOG_WARN(log::core, "SDL_SetWindowFullscreenMode({}x{}) failed: {}", mode->w, mode->h,
                 SDL_GetError());
  }
}

void WindowSDL::ApplyNewMonitor() {
  LeaveFullscreen();  // a fullscreen window cannot be moved
  CenterOnConfiguredDisplay();
  if (IsFullscreen()) ApplyNewFullscreen();
}

void WindowSDL::CenterOnConfiguredDisplay() {
  if (GetMonitor() <= 0) return;
  int count = 0;
  SDL_DisplayID* displays = SDL_GetDisplays(&count);
  if (!displays) return;
  if (GetMonitor() > count) {
    QEL_LOG_WARN(log::core, "monitor cvar is {} but only {} display(s) present; using default",
                 GetMonitor(), count);
  } else {
    const int centered = SDL_WINDOWPOS_CENTERED_DISPLAY(displays[GetMonitor() - 1]);
    SDL_SetWindowPosition(sdl_window_, centered, centered);
  }
  SDL_free(displays);
}

void WindowSDL::ApplyNewDesiredLogicalSize() {
  if (!IsFreelySized()) return;
  // On a scaled Wayland display, a window coordinate is more than one pixel.
  const auto coordinates = [this](u32 logical) {
    return static_cast<int>(std::lround(SizeToPhysical(logical) / GetPixelDensity()));
  };
  SDL_SetWindowSize(sdl_window_, coordinates(GetDesiredLogicalWidth()),
                    coordinates(GetDesiredLogicalHeight()));
}

void WindowSDL::ApplyNewTitle() { SDL_SetWindowTitle(sdl_window_, GetTitle().c_str()); }

void WindowSDL::ApplyNewTextInputActive() {
  if (IsTextInputActive()) {
    SDL_StartTextInput(sdl_window_);
  } else {
    SDL_StopTextInput(sdl_window_);
  }
}

bool WindowSDL::SetRelativeMouseMode(bool enabled) {
  if (!sdl_window_) return false;
  if (SDL_SetWindowRelativeMouseMode(sdl_window_, enabled)) return enabled;
  QEL_LOG_WARN(log::core, "SDL_SetWindowRelativeMouseMode({}) failed: {}", enabled, SDL_GetError());
  return false;
}

bool WindowSDL::WarpMouseToCenter(i32& x, i32& y) {
  int width = 0, height = 0;
  if (sdl_window_) SDL_GetWindowSize(sdl_window_, &width, &height);
  if (width <= 0 || height <= 0) return false;
  const float center_x = width * 0.5f;
  const float center_y = height * 0.5f;
  SDL_WarpMouseInWindow(sdl_window_, center_x, center_y);
  float actual_x, actual_y;
  SDL_GetMouseState(&actual_x, &actual_y);
  if (std::abs(actual_x - center_x) > 1 || std::abs(actual_y - center_y) > 1) return false;
  x = static_cast<i32>(center_x * GetPixelDensity());
  y = static_cast<i32>(center_y * GetPixelDensity());
  return true;
}

void WindowSDL::ApplyCursorVisibilityNow() {
  if (GetCursorVisibility() == CursorVisibility::kHidden || HidesIdleCursor()) {
    SDL_HideCursor();
  } else {
    SDL_ShowCursor();
  }
}

// A mouse may report thousands of motions a second, and SDL keeps a timer that was removed until
// its time comes. So the timer is not renewed here, but when it has expired.
void WindowSDL::ShowCursorUntilIdle() {
  SDL_ShowCursor();
  last_mouse_motion_ms_ = SDL_GetTicks();
  if (!cursor_auto_hide_timer_) HideCursorIn(GetCursorAutoHideDelayMs());
}

void WindowSDL::HideCursorIn(u64 milliseconds) {
  // The callback runs on SDL's timer thread, possibly after the window is gone. It only queues an
  // event with the window's id, which the loop ignores if that window has closed.
  struct IdleTarget {
    u32 event_type;
    u32 window_id;
  };
  const auto on_idle = [](void* userdata, SDL_TimerID, u32 interval) -> u32 {
    const auto target = std::bit_cast<IdleTarget>(userdata);
    SDL_Event event = {};
    event.type = target.event_type;
    event.user.windowID = target.window_id;
    return SDL_PushEvent(&event) ? 0 : interval;  // if the queue is full, try again
  };
  const IdleTarget target = {sdl_context_.cursor_idle_event_type(), window_id_};
  cursor_auto_hide_timer_ =
      SDL_AddTimer(static_cast<u32>(milliseconds), on_idle, std::bit_cast<void*>(target));
}

void WindowSDL::HandleCursorIdleEvent(const SDL_Event&) {
  cursor_auto_hide_timer_ = 0;
  if (!HidesIdleCursor()) return;
  const u64 idle_ms = SDL_GetTicks() - last_mouse_motion_ms_;
  if (idle_ms < GetCursorAutoHideDelayMs()) {
    HideCursorIn(GetCursorAutoHideDelayMs() - idle_ms);
  } else {
    SDL_HideCursor();
  }
}

void WindowSDL::CancelCursorAutoHide() {
  if (cursor_auto_hide_timer_) SDL_RemoveTimer(std::exchange(cursor_auto_hide_timer_, 0));
}

}  // namespace qel::ui
