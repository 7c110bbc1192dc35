#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

namespace qel::ui {

// The interface to the UI thread, which is the thread that creates the context. Other threads pass
// work to it through the context. Accepted work runs exactly once and in order; after the context
// has quit, none is accepted.
//
// The UI thread never waits for a thread that may be inside CallInUIThreadSynchronous.
class WindowedAppContext {
 public:
  WindowedAppContext() = default;
  virtual ~WindowedAppContext();
  WindowedAppContext(const WindowedAppContext&) = delete;
  WindowedAppContext& operator=(const WindowedAppContext&) = delete;

  bool IsInUIThread() const { return std::this_thread::get_id() == ui_thread_; }

  // From any thread. False when the function was not accepted.
  bool CallInUIThread(std::function<void()> function);          // at once on the UI thread
  bool CallInUIThreadDeferred(std::function<void()> function);  // never at once
  bool CallInUIThreadSynchronous(std::function<void()> function);
  // True before the first function is refused.
  bool HasQuitFromUIThread() const { return has_quit_; }

  // On the UI thread only.
  void ExecutePendingFunctionsFromUIThread() { RunPendingFunctions(false); }
  void QuitFromUIThread();

 protected:
  // Makes the UI thread run the pending functions soon. Called on any thread.
  virtual void NotifyUILoopOfPendingFunctions() = 0;
  // Makes the UI thread leave its loop.
  virtual void PlatformQuitFromUIThread() = 0;

 private:
  void RunPendingFunctions(bool is_final);

  const std::thread::id ui_thread_ = std::this_thread::get_id();
  std::atomic<bool> has_quit_ = false;

  std::mutex mutex_;  // guards all that follows
  std::deque<std::function<void()>> pending_functions_;
  bool accepts_functions_ = true;
  bool has_loop_ = true;  // false once the derived class is destroyed
};

}  // namespace qel::ui
