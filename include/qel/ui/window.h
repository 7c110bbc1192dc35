#pragma once

#include <qel/types.h>
#include <qel/ui/menu_item.h>
#include <qel/ui/surface.h>
#include <qel/ui/window_listener.h>
#include <qel/ui/windowed_app_context.h>

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qel::ui {

class Presenter;

// The platform-independent half of a window: the state that was asked for, the listeners, and the
// surface that a presenter paints to. Everything but RequestPaint runs on the UI thread.
//
// A listener may close or delete the window, so code that calls one keeps a
// WindowDestructionReceiver on its stack and does not touch the window once that reports it gone.
//
// Logical sizes are in units of 1/96 inch, physical sizes in pixels.
class Window {
 public:
  enum class Phase {
    kClosed,
    kOpening,
    kOpen,
    kClosingNotifying,  // listeners are being notified
    kClosing,           // the platform's window is being destroyed
    kClosedIterating,   // closed from a listener that has not returned yet; cannot be reopened
    kDeleting,
  };

  enum class CursorVisibility {
    kVisible,
    kAutoHidden,  // shown while the mouse moves or the pointer is needed
    kHidden,
  };

  class WindowDestructionReceiver {
   public:
    explicit WindowDestructionReceiver(Window* window);
    ~WindowDestructionReceiver();
    WindowDestructionReceiver(const WindowDestructionReceiver&) = delete;
    WindowDestructionReceiver& operator=(const WindowDestructionReceiver&) = delete;

    bool IsWindowDestroyed() const { return !window_; }
    bool IsWindowDestroyedOrListenersUncallable() const {
      return !window_ || !window_->CanSendEventsToListeners();
    }
    bool IsWindowDestroyedOrStateInapplicable() const {
      return !window_ || !window_->CanApplyState();
    }

   private:
    friend class Window;

    Window* window_;
    WindowDestructionReceiver* const outer_;
  };

  // Returns a closed window of the configured size. The context must be an SDLWindowedAppContext.
  static std::unique_ptr<Window> Create(WindowedAppContext& app_context, std::string_view title);
  static void ResolveConfiguredLogicalSize(u32& width, u32& height);
  // Rounds up.
  static u32 ConvertSizeDpi(u32 size, u32 to_dpi, u32 from_dpi) {
    return static_cast<u32>((u64{size} * to_dpi + from_dpi - 1) / from_dpi);
  }

  virtual ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  WindowedAppContext& app_context() const { return app_context_; }
  Phase phase() const { return phase_; }

  // Returns false, with the reason in the log, if the platform refused.
  bool Open();
  // Closes without asking the listeners.
  void RequestClose();

  void AddListener(WindowListener* listener);
  void RemoveListener(WindowListener* listener);
  // Input goes to the highest z-order first, and to the latest addition among equals.
  void AddInputListener(WindowInputListener* listener, size_t z_order);
  void RemoveInputListener(WindowInputListener* listener);

  // The setters work in any phase; a closed window applies the state when it opens.
  void SetFullscreen(bool fullscreen);
  // Applies changed `fullscreen_exclusive` and `resolution` settings.
  void RefreshFullscreen();
  // 1 is the first display; 0 leaves the choice to the platform.
  void SetMonitor(i32 monitor);
  void SetDesiredLogicalSize(u32 width, u32 height);
  void SetTitle(std::string_view title);
  void SetIcon(const void* data, size_t size);
  void SetMainMenu(std::unique_ptr<MenuItem> menu);
  void SetMainMenuEnabled(bool enabled);
  void CompleteMainMenuItemsUpdate();
  void SetTextInputActive(bool active);
  void SetCursorVisibility(CursorVisibility visibility);
  // For what is drawn over the picture and can be clicked.
  void SetPointerNeeded(bool needed);
  bool IsPointerNeeded() const { return is_pointer_needed_; }
  // Captures nest.
  void CaptureMouse();
  void ReleaseMouse();
  void Focus();

  bool IsFullscreen() const { return fullscreen_; }
  i32 GetMonitor() const { return monitor_; }
  u32 GetDesiredLogicalWidth() const { return desired_logical_width_; }
  u32 GetDesiredLogicalHeight() const { return desired_logical_height_; }
  const std::string& GetTitle() const { return title_; }
  bool IsTextInputActive() const { return text_input_active_; }
  CursorVisibility GetCursorVisibility() const { return cursor_visibility_; }
  u32 GetCursorAutoHideDelayMs() const { return 3333; }
  u32 GetActualPhysicalWidth() const { return HasActualState() ? actual_physical_width_ : 0; }
  u32 GetActualPhysicalHeight() const { return HasActualState() ? actual_physical_height_ : 0; }
  bool HasFocus() const { return HasActualState() && has_focus_; }

  virtual u32 GetMediumDpi() const { return 96; }
  u32 GetDpi() const;
  u32 SizeToPhysical(u32 size) const { return ConvertSizeDpi(size, GetDpi(), GetMediumDpi()); }
  u32 SizeToLogical(u32 size) const { return ConvertSizeDpi(size, GetMediumDpi(), GetDpi()); }

  virtual bool GetDisplayPixelSize(u32& /*width*/, u32& /*height*/) const { return false; }
  virtual void* GetNativeWindowHandle() const { return nullptr; }
  // Returns whether relative mode is on now.
  virtual bool SetRelativeMouseMode(bool /*enabled*/) { return false; }
  // Returns the centre in physical pixels, or false if the platform did not move the pointer.
  virtual bool WarpMouseToCenter(i32& /*x*/, i32& /*y*/) { return false; }

  void SetPresenter(Presenter* presenter);
  // From any thread.
  void RequestPaint();

 protected:
  using Receiver = WindowDestructionReceiver;

  Window(WindowedAppContext& app_context, std::string_view title, u32 desired_logical_width,
         u32 desired_logical_height);

  bool CanSendEventsToListeners() const {
    return phase_ == Phase::kOpen || phase_ == Phase::kClosingNotifying;
  }
  bool CanApplyState() const { return CanSendEventsToListeners(); }
  bool HidesIdleCursor() const {
    return cursor_visibility_ == CursorVisibility::kAutoHidden && !is_pointer_needed_;
  }
  bool HasActualState() const { return phase_ >= Phase::kOpening && phase_ <= Phase::kClosing; }

  // Returns 0 if unknown.
  virtual u32 GetLatestDpiImpl() const { return GetMediumDpi(); }
  virtual bool OpenImpl() = 0;
  virtual void RequestCloseImpl() = 0;
  virtual void ApplyNewFullscreen() {}
  virtual void ApplyNewMonitor() {}
  virtual void ApplyNewDesiredLogicalSize() {}
  virtual void ApplyNewTitle() {}
  virtual void LoadAndApplyIcon(const void* /*data*/, size_t /*size*/, bool /*can_apply_state*/) {}
  virtual void ApplyNewMainMenu(MenuItem* /*old_main_menu*/) {}
  virtual void CompleteMainMenuItemsUpdateImpl() {}
  virtual void ApplyNewMouseCapture() {}
  virtual void ApplyNewMouseRelease() {}
  virtual void ApplyNewTextInputActive() {}
  virtual void ApplyNewCursorVisibility(CursorVisibility /*old_visibility*/) {}
  virtual void FocusImpl() {}
  virtual std::unique_ptr<Surface> CreateSurfaceImpl(u32 allowed_types) = 0;
  virtual void RequestPaintImpl() = 0;

  // An implementation closes by calling OnBeforeClose, destroying its window, and calling
  // OnAfterClose. Its destructor starts with EnterDestructor, so that the presenter lets go of the
  // surface while the platform's window still exists.
  void OnBeforeClose(Receiver& receiver);
  void OnAfterClose();
  void EnterDestructor();

  // Returns whether all listeners agreed and the window still exists.
  bool SendCloseRequestToListeners(Receiver& receiver);
  // Returns whether the size changed.
  bool OnActualSizeUpdate(u32 width, u32 height, Receiver& receiver);
  void OnDesiredLogicalSizeUpdate(u32 width, u32 height);
  void OnFocusUpdate(bool has_focus, Receiver& receiver);
  void OnMinimized(Receiver& receiver);
  void OnRestored(Receiver& receiver);
  void OnDpiChanged(UISetupEvent& event, Receiver& receiver);
  void OnMonitorUpdate(MonitorUpdateEvent& event);
  void OnFileDrop(FileDropEvent& event, Receiver& receiver);
  void OnKeyDown(KeyEvent& event, Receiver& receiver);
  void OnKeyUp(KeyEvent& event, Receiver& receiver);
  void OnKeyChar(KeyEvent& event, Receiver& receiver);
  void OnMouseDown(MouseEvent& event, Receiver& receiver);
  void OnMouseMove(MouseEvent& event, Receiver& receiver);
  void OnMouseUp(MouseEvent& event, Receiver& receiver);
  void OnMouseWheel(MouseEvent& event, Receiver& receiver);
  void OnTouchEvent(TouchEvent& event, Receiver& receiver);
  bool HasSurface() const { return has_surface_; }
  void OnPaint(bool force_paint);
  void OnSurfaceChanged(bool new_surface_wanted);

 private:
  // Walks in progress, innermost first. Changes to a list adjust their positions.
  struct ListenerIterationContext {
    ListenerIterationContext* outer;
    size_t next_index = 0;
  };
  struct InputListenerIterationContext {
    InputListenerIterationContext* outer;
    size_t next_index = 0;
    size_t current_z_order = SIZE_MAX;
  };
  struct InputListenerEntry {
    WindowInputListener* listener;
    size_t z_order;
  };

  template <typename Event>
  void SendEventToListeners(void (WindowListener::*handler)(Event&), Event& event,
                            Receiver& receiver);
  template <typename Event>
  void PropagateEventThroughInputListeners(void (WindowInputListener::*handler)(Event&),
                                           Event& event, Receiver& receiver);
  void FinishClosingIfNotIterating();
  void SetSurface(std::unique_ptr<Surface> surface);

  WindowedAppContext& app_context_;
  Phase phase_ = Phase::kClosed;
  Receiver* innermost_receiver_ = nullptr;

  std::vector<WindowListener*> listeners_;
  std::vector<InputListenerEntry> input_listeners_;  // in dispatch order
  ListenerIterationContext* innermost_listener_walk_ = nullptr;
  InputListenerIterationContext* innermost_input_walk_ = nullptr;

  u32 desired_logical_width_;
  u32 desired_logical_height_;
  u32 actual_physical_width_ = 0;
  u32 actual_physical_height_ = 0;
  bool fullscreen_ = false;
  i32 monitor_ = 0;
  std::string title_;
  std::unique_ptr<MenuItem> main_menu_;
  u32 mouse_capture_request_count_ = 0;
  bool text_input_active_ = false;
  CursorVisibility cursor_visibility_ = CursorVisibility::kVisible;
  bool is_pointer_needed_ = false;
  bool has_focus_ = false;

  Presenter* presenter_ = nullptr;
  std::unique_ptr<Surface> surface_;       // only while open, with a presenter
  std::atomic<bool> has_surface_ = false;  // for RequestPaint on other threads
  bool is_painting_ = false;
};

}  // namespace qel::ui
