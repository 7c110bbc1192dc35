/*
 * Keeps the wanted state of a window and passes changes to the platform hooks when they can be
 * applied. Setters store the value first, so a change that cannot be applied yet is not lost. A
 * surface exists only while a presenter is attached, and the presenter is told to let go before
 * the surface is destroyed. Methods such as OnPaint, which call out and then touch the window
 * again, use a stack of receivers to learn whether it was deleted meanwhile.
 */
#include <qel/graphics/video_mode_util.h>
#include <qel/logging.h>
#include <qel/ui/flags.h>
#include <qel/ui/presenter.h>
#include <qel/ui/window.h>

#include <algorithm>
#include <utility>

// The window's state and its surface. Opening, closing and listeners are in window_events.cpp.

namespace qel::ui {

void Window::ResolveConfiguredLogicalSize(u32& width, u32& height) {
  i32 chosen_width = FLAGS_window_width_storage_();
  i32 chosen_height = FLAGS_window_height_storage_();
  // The window size flags come first here, then the resolution, then the video mode. With 0 by 0
  // and 720p, the result is 1280 by 720. Clamping below turns zero or less into 1, so the unsigned
  // result is never zero.
  if ((chosen_width <= 0 || chosen_height <= 0) &&
      !graphics::video_mode_util::TryParseResolutionPreset(FLAGS_resolution_storage_(),
                                                           chosen_width, chosen_height)) {
    chosen_width = FLAGS_video_mode_width_storage_();
    chosen_height = FLAGS_video_mode_height_storage_();
  }
  constexpr i32 kMaximumSize = 8192;
  width = static_cast<u32>(std::clamp(chosen_width, 1, kMaximumSize));
  height = static_cast<u32>(std::clamp(chosen_height, 1, kMaximumSize));
}

Window::WindowDestructionReceiver::WindowDestructionReceiver(Window* window)
    : window_(window), outer_(std::exchange(window->innermost_receiver_, this)) {}

// Receivers nest like the calls that hold them, so the innermost must go first. A null window_
// means that the window is gone.
Window::WindowDestructionReceiver::~WindowDestructionReceiver() {
  if (window_) window_->innermost_receiver_ = outer_;
}

Window::Window(WindowedAppContext& app_context, std::string_view title, u32 desired_logical_width,
               u32 desired_logical_height)
    : app_context_(app_context),
      desired_logical_width_(desired_logical_width),
      desired_logical_height_(desired_logical_height),
      title_(title) {}

Window::~Window() {
  EnterDestructor();
  SetPresenter(nullptr);
  // Calls further up the stack may still hold receivers. Clearing window_ tells them, and keeps
  // their destructors off the dead window.
  for (Receiver* receiver = innermost_receiver_; receiver; receiver = receiver->outer_) {
    receiver->window_ = nullptr;
  }
}

void Window::EnterDestructor() {
  // The phase goes first, so that OnSurfaceChanged can only release a surface from here on. A
  // repeated call finds nothing left to do.
  phase_ = Phase::kDeleting;
  OnSurfaceChanged(false);
}

// Each setter calls its hook last, because the hook may end up deleting the window.

void Window::SetFullscreen(bool fullscreen) {
  if (std::exchange(fullscreen_, fullscreen) != fullscreen) RefreshFullscreen();
}

void Window::RefreshFullscreen() {
  if (CanApplyState()) ApplyNewFullscreen();
}

void Window::SetMonitor(i32 monitor) {
  if (std::exchange(monitor_, monitor) != monitor && CanApplyState()) ApplyNewMonitor();
}

void Window::SetDesiredLogicalSize(u32 width, u32 height) {
  if (width == desired_logical_width_ && height == desired_logical_height_) return;
  OnDesiredLogicalSizeUpdate(width, height);
  if (CanApplyState()) ApplyNewDesiredLogicalSize();
}

void Window::OnDesiredLogicalSizeUpdate(u32 width, u32 height) {
  desired_logical_width_ = width;
  desired_logical_height_ = height;
}

void Window::SetTitle(std::string_view title) {
  if (title == title_) return;
  title_ = title;
  if (CanApplyState()) ApplyNewTitle();
}

void Window::SetIcon(const void* data, size_t size) {
  // Null data or zero size turns into both, so the hook never gets half a pair.
  LoadAndApplyIcon(size ? data : nullptr, data ? size : 0, CanApplyState());
}

void Window::SetMainMenu(std::unique_ptr<MenuItem> menu) {
  if (menu == main_menu_) return;
  // The old menu lives until the hook returns, since the hook is given a pointer to it.
  const std::unique_ptr<MenuItem> old_menu = std::exchange(main_menu_, std::move(menu));
  if (CanApplyState()) ApplyNewMainMenu(old_menu.get());
}

void Window::SetMainMenuEnabled(bool enabled) {
  if (!main_menu_) return;
  const Receiver receiver(this);
  main_menu_->SetEnabled(enabled);
  if (!receiver.IsWindowDestroyed()) CompleteMainMenuItemsUpdate();
}

void Window::CompleteMainMenuItemsUpdate() {
  if (main_menu_ && CanApplyState()) CompleteMainMenuItemsUpdateImpl();
}

void Window::SetTextInputActive(bool active) {
  if (std::exchange(text_input_active_, active) != active && CanApplyState()) {
    ApplyNewTextInputActive();
  }
}

void Window::SetCursorVisibility(CursorVisibility visibility) {
  const CursorVisibility old_visibility = std::exchange(cursor_visibility_, visibility);
  if (old_visibility != visibility && CanApplyState()) ApplyNewCursorVisibility(old_visibility);
}

void Window::SetPointerNeeded(bool needed) {
  if (std::exchange(is_pointer_needed_, needed) != needed && CanApplyState()) {
    ApplyNewCursorVisibility(cursor_visibility_);
  }
}

void Window::CaptureMouse() {
  // Requests are counted even while they cannot be applied. Two captures need two releases before
  // the mouse is let go.
  ++mouse_capture_request_count_;
  if (CanApplyState()) ApplyNewMouseCapture();
}

void Window::ReleaseMouse() {
  if (mouse_capture_request_count_ == 0) return;
  if (--mouse_capture_request_count_ == 0 && CanApplyState()) ApplyNewMouseRelease();
}

void Window::Focus() {
  if (CanApplyState() && !has_focus_) FocusImpl();
}

u32 Window::GetDpi() const {
  const u32 dpi = GetLatestDpiImpl();
  return dpi ? dpi : GetMediumDpi();
}

void Window::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  // Cleared first: the presenter answers by calling SetPresenter(nullptr).
  if (Presenter* old_presenter = std::exchange(presenter_, nullptr)) {
    old_presenter->SetWindowSurfaceFromUIThread(nullptr, nullptr);
    SetSurface(nullptr);
  }
  if (!presenter) return;
  presenter_ = presenter;
  // The presenter first gets the window without a surface. OnSurfaceChanged adds one if the window
  // is open.
  presenter->SetWindowSurfaceFromUIThread(this, nullptr);
  OnSurfaceChanged(true);
}

void Window::OnSurfaceChanged(bool new_surface_wanted) {
  if (!presenter_) return;
  if (surface_) {
    presenter_->SetWindowSurfaceFromUIThread(this, nullptr);
    SetSurface(nullptr);
  }
  // A window that is not open stays without a surface. Open asks again once its listeners have
  // been told.
  if (!new_surface_wanted || phase_ != Phase::kOpen) return;
  const u32 types = presenter_->GetSupportedSurfaceTypes();
  SetSurface(CreateSurfaceImpl(types));
  if (!surface_) {
    QEL_LOG_ERROR(log::core,
                  "No presentable surface for this window. The graphics provider supports surface "
                  "types {:#x}. Set the video_driver cvar to force a different session type.",
                  types);
    return;
  }
  presenter_->SetWindowSurfaceFromUIThread(this, surface_.get());
}

void Window::SetSurface(std::unique_ptr<Surface> surface) {
  surface_ = std::move(surface);
  has_surface_ = surface_ != nullptr;
}

void Window::RequestPaint() {
  if (has_surface_) RequestPaintImpl();
}

void Window::OnPaint(bool force_paint) {
  // A paint that leads to another OnPaint stops here. A surface implies a presenter, so presenter_
  // needs no check below.
  if (is_painting_ || !surface_) return;
  const Receiver receiver(this);
  is_painting_ = true;
  presenter_->PaintFromUIThread(force_paint);
  // Painting can delete the window, and then the flag must not be written.
  if (!receiver.IsWindowDestroyed()) is_painting_ = false;
}

void Window::OnMonitorUpdate(MonitorUpdateEvent& event) {
  if (surface_) {
    presenter_->OnSurfaceMonitorUpdateFromUIThread(event.old_monitor_potentially_disconnected());
  }
}

}  // namespace qel::ui
