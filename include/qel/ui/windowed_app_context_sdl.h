#pragma once

#include <qel/types.h>
#include <qel/ui/windowed_app_context.h>

#include <unordered_map>

union SDL_Event;

namespace qel::ui {

class WindowSDL;

// The UI thread of a program with windows: SDL's event loop. Windows must be destroyed first.
class SDLWindowedAppContext final : public WindowedAppContext {
 public:
  SDLWindowedAppContext() = default;
  ~SDLWindowedAppContext() override;

  // Returns false, with the reason in the log, if there is no display to use.
  bool Initialize();
  // Returns 0 once the context has quit, or 1 if SDL failed.
  int RunMainMessageLoop();

  void RegisterWindow(u32 window_id, WindowSDL* window) { windows_[window_id] = window; }
  void UnregisterWindow(u32 window_id) { windows_.erase(window_id); }
  // Returns null for a window that has been closed.
  WindowSDL* GetWindow(u32 window_id) const;
  u32 paint_event_type() const { return pending_functions_event_type_ + 1; }
  u32 cursor_idle_event_type() const { return pending_functions_event_type_ + 2; }

 private:
  void NotifyUILoopOfPendingFunctions() override;
  void PlatformQuitFromUIThread() override { NotifyUILoopOfPendingFunctions(); }

  static bool WatchEvent(void* userdata, SDL_Event* event);
  void ProcessEvent(SDL_Event& event);
  void ProcessPaintEvent(u32 window_id);
  void ProcessQuitRequest();

  std::unordered_map<u32, WindowSDL*> windows_;
  u32 pending_functions_event_type_ = 0;
  // Quit events that WatchEvent has handled and that are still in SDL's queue.
  u32 quit_events_already_processed_ = 0;
  bool event_watch_added_ = false;
};

}  // namespace qel::ui
