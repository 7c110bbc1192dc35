#include <qel/thread/fence.h>
#include <qel/ui/windowed_app_context.h>

#include <utility>

namespace qel::ui {

WindowedAppContext::~WindowedAppContext() {
  {
    const std::lock_guard lock(mutex_);
    has_loop_ = false;
  }
  has_quit_ = true;
  RunPendingFunctions(true);
}

bool WindowedAppContext::CallInUIThread(std::function<void()> function) {
  if (!IsInUIThread()) return CallInUIThreadDeferred(std::move(function));
  function();
  return true;
}

bool WindowedAppContext::CallInUIThreadDeferred(std::function<void()> function) {
  std::unique_lock lock(mutex_);
  if (!accepts_functions_) return false;
  pending_functions_.push_back(std::move(function));
  const bool has_loop = has_loop_;
  lock.unlock();
  if (has_loop) NotifyUILoopOfPendingFunctions();
  return true;
}

bool WindowedAppContext::CallInUIThreadSynchronous(std::function<void()> function) {
  if (IsInUIThread()) {
    function();
    return true;
  }
  thread::Fence done;
  const bool accepted = CallInUIThreadDeferred([&] {
    function();
    done.Signal();
  });
  if (accepted) done.Wait();
  return accepted;
}

void WindowedAppContext::QuitFromUIThread() {
  const bool had_quit = has_quit_.exchange(true);
  RunPendingFunctions(true);
  if (!had_quit) PlatformQuitFromUIThread();
}

void WindowedAppContext::RunPendingFunctions(bool is_final) {
  std::unique_lock lock(mutex_);
  // What is added meanwhile has its own notification. Other threads may add functions faster than
  // they run, and events must get their turn.
  std::size_t count = pending_functions_.size();
  while (!pending_functions_.empty() && (is_final || count-- > 0)) {
    std::function<void()> function = std::move(pending_functions_.front());
    pending_functions_.pop_front();
    lock.unlock();
    function();
    function = nullptr;
    lock.lock();
  }
  // Only now, so that nothing that was accepted is left.
  if (is_final) accepts_functions_ = false;
}

}  // namespace qel::ui
