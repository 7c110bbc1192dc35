/*
 * Runs the UI thread's event loop on SDL: it starts the video subsystem, waits for events and
 * hands them to the window whose id they carry. Event types registered at startup let deferred
 * functions, paint requests and the idle cursor timer wake the same loop. A quit becomes a close
 * request to each registered window. The event watch may handle it as it is queued, and a counter
 * then makes the loop skip the queued copy. Initialize has to succeed before the loop runs, since
 * it sets up both the event types and the watch.
 */
#include <SDL3/SDL.h>
#include <qel/logging.h>
#include <qel/thread/exit_hook.h>
#include <qel/ui/flags.h>
#include <qel/ui/windowed_app_context_sdl.h>

#include <ranges>
#include <vector>

#include "ui/window_sdl.h"
#include "ui/x11_errors.h"

namespace qel::ui {

// The watch goes first because it holds a pointer to this object. Pending functions then run while
// the video subsystem is still up, as they may use SDL.
SDLWindowedAppContext::~SDLWindowedAppContext() {
  if (event_watch_added_) SDL_RemoveEventWatch(WatchEvent, this);
  ExecutePendingFunctionsFromUIThread();
  if (SDL_WasInit(SDL_INIT_VIDEO)) SDL_QuitSubSystem(SDL_INIT_VIDEO);
  // Releases what belongs to no subsystem, such as the D-Bus connection.
  if (!SDL_WasInit(0)) SDL_Quit();
}

// The hints have to be set before SDL_InitSubSystem, which reads the driver hint. After a failure
// the destructor still cleans up correctly, since it checks what was actually started.
bool SDLWindowedAppContext::Initialize() {
  // Guest threads post events and rumble pads, and SDL frees thread-local data only on its own
  // threads.
  thread::SetExitHook(SDL_CleanupTLS);
  // platform::TerminationSignal handles SIGINT and SIGTERM.
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
  // Closing a window is a request to that window's listeners. SDL would follow it with a quit
  // event, which asks them a second time.
  SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
  std::string driver = FLAGS_video_driver_storage_();
  // Without a window, the player could not change a saved driver again.
  const bool is_invisible = driver == "dummy" || driver == "offscreen";
  // Only a driver from the saved configuration is dropped. One that was set in another way is
  // kept, even if it shows nothing.
  if (is_invisible && cvar::GetFlagSource("video_driver") == cvar::Source::Config) {
    QEL_LOG_WARN(log::core, "The saved video_driver \"{}\" shows nothing, so SDL chooses one",
                 driver);
    driver.clear();
  }
  if (!driver.empty()) SDL_SetHint(SDL_HINT_VIDEO_DRIVER, driver.c_str());
  SetX11ErrorHandlers();
  bool is_open = SDL_InitSubSystem(SDL_INIT_VIDEO);
  // With an empty name SDL has already made its own choice, so a second attempt is made only after
  // a named driver fails.
  if (!is_open && !driver.empty()) {
    QEL_LOG_WARN(log::core, "The video driver \"{}\" of video_driver fails, so SDL chooses one: {}",
                 driver, SDL_GetError());
    SDL_ResetHint(SDL_HINT_VIDEO_DRIVER);
    is_open = SDL_InitSubSystem(SDL_INIT_VIDEO);
  }
  if (!is_open) {
    QEL_LOG_ERROR(log::core, "SDL_InitSubSystem(SDL_INIT_VIDEO) failed: {}", SDL_GetError());
    return false;
  }
  const char* current_driver = SDL_GetCurrentVideoDriver();
  QEL_LOG_INFO(log::core, "SDL video driver: {}", current_driver ? current_driver : "unknown");

  // Reserves three consecutive types and returns the first, or 0 if too few are left. ProcessEvent
  // tells three apart: pending functions, paint and idle cursor.
  pending_functions_event_type_ = SDL_RegisterEvents(3);
  if (!pending_functions_event_type_) {
    QEL_LOG_ERROR(log::core, "SDL_RegisterEvents failed: {}", SDL_GetError());
    return false;
  }
  event_watch_added_ = SDL_AddEventWatch(WatchEvent, this);
  if (!event_watch_added_) QEL_LOG_ERROR(log::core, "SDL_AddEventWatch failed: {}", SDL_GetError());
  return event_watch_added_;
}

int SDLWindowedAppContext::RunMainMessageLoop() {
  // The quit flag is checked between events, so a handler that quits ends the loop before the next
  // wait.
  while (!HasQuitFromUIThread()) {
    SDL_Event event;
    if (!SDL_WaitEvent(&event)) {
      QEL_LOG_ERROR(log::core, "SDL_WaitEvent failed: {}", SDL_GetError());
      return 1;
    }
    ProcessEvent(event);
  }
  return 0;
}

// Runs on whichever thread deferred the function, after the function is in the queue and the lock
// is released. The event carries no data and only wakes SDL_WaitEvent.
void SDLWindowedAppContext::NotifyUILoopOfPendingFunctions() {
  SDL_Event event = {};
  event.type = pending_functions_event_type_;
  SDL_PushEvent(&event);
}

// Null for an id that is no longer registered, which is how events still queued for a closed
// window come to be ignored.
WindowSDL* SDLWindowedAppContext::GetWindow(u32 window_id) const {
  const auto found = windows_.find(window_id);
  return found == windows_.end() ? nullptr : found->second;
}

// SDL calls this as it queues an event, even inside a modal loop that starves SDL_WaitEvent.
bool SDLWindowedAppContext::WatchEvent(void* userdata, SDL_Event* event) {
  auto& context = *static_cast<SDLWindowedAppContext*>(userdata);
  // A watch runs on the thread that pushes the event. A quit pushed from another thread is
  // therefore left for the loop, as windows belong to the UI thread.
  if (event->type == SDL_EVENT_QUIT && SDL_IsMainThread() && context.IsInUIThread()) {
    ++context.quit_events_already_processed_;
    context.ProcessQuitRequest();
  }
  return true;
}

void SDLWindowedAppContext::ProcessEvent(SDL_Event& event) {
  const auto route = [&](u32 window_id, void (WindowSDL::*handler)(const SDL_Event&)) {
    if (WindowSDL* window = GetWindow(window_id)) (window->*handler)(event);
  };
  // The registered types are known only at run time, so they cannot be case labels in the switch
  // below.
  if (event.type == pending_functions_event_type_) return ExecutePendingFunctionsFromUIThread();
  if (event.type == paint_event_type()) return ProcessPaintEvent(event.user.windowID);
  if (event.type == cursor_idle_event_type()) {
    return route(event.user.windowID, &WindowSDL::HandleCursorIdleEvent);
  }
  if (event.type >= SDL_EVENT_WINDOW_FIRST && event.type <= SDL_EVENT_WINDOW_LAST) {
    return route(event.window.windowID, &WindowSDL::HandleWindowEvent);
  }
  switch (event.type) {
    case SDL_EVENT_QUIT:
      // WatchEvent raises the counter from 0 to 1 and asks the windows. When the same quit leaves
      // the queue, the counter returns to 0 and nobody is asked twice.
      if (quit_events_already_processed_) {
        --quit_events_already_processed_;
        return;
      }
      return ProcessQuitRequest();
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      return route(event.key.windowID, &WindowSDL::HandleKeyEvent);
    case SDL_EVENT_TEXT_INPUT:
      return route(event.text.windowID, &WindowSDL::HandleTextInputEvent);
    case SDL_EVENT_MOUSE_MOTION:
      return route(event.motion.windowID, &WindowSDL::HandleMouseEvent);
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      return route(event.button.windowID, &WindowSDL::HandleMouseEvent);
    case SDL_EVENT_MOUSE_WHEEL:
      return route(event.wheel.windowID, &WindowSDL::HandleMouseEvent);
    case SDL_EVENT_DROP_FILE:
      return route(event.drop.windowID, &WindowSDL::HandleDropEvent);
  }
}

void SDLWindowedAppContext::ProcessPaintEvent(u32 window_id) {
  // A paint may wait for vblank, so a pending quit goes first.
  SDL_PumpEvents();
  SDL_Event quit;
  if (SDL_PeepEvents(&quit, 1, SDL_GETEVENT, SDL_EVENT_QUIT, SDL_EVENT_QUIT) > 0) {
    ProcessEvent(quit);
    if (HasQuitFromUIThread()) return;
  }
  // Looked up only now, because the quit above may have closed this window even if the application
  // goes on.
  if (WindowSDL* window = GetWindow(window_id)) window->HandlePaintEvent();
}

void SDLWindowedAppContext::ProcessQuitRequest() {
  // Closing one window may close others.
  const auto ids = std::views::keys(windows_);
  // The ids are copied because closing a window changes the map during the loop. An id whose
  // window has closed meanwhile finds no window in ProcessEvent and is skipped.
  for (const u32 id : std::vector(ids.begin(), ids.end())) {
    SDL_Event event = {};
    event.type = SDL_EVENT_WINDOW_CLOSE_REQUESTED;
    event.window.windowID = id;
    ProcessEvent(event);
  }
}

}  // namespace qel::ui
