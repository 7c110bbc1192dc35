#pragma once

#include <qel/thread/wait.h>
#include <qel/ui/windowed_app_context.h>

#include <memory>

namespace qel::ui {

// The UI thread of a program without windows.
class ConsoleAppContext final : public WindowedAppContext {
 public:
  // Runs what others post, until the context quits.
  int RunMainMessageLoop() {
    while (!HasQuitFromUIThread()) {
      thread::Wait(wake_.get(), false, std::chrono::milliseconds::max());
      ExecutePendingFunctionsFromUIThread();
    }
    return 0;
  }

 private:
  void NotifyUILoopOfPendingFunctions() override { wake_->Set(); }
  void PlatformQuitFromUIThread() override { wake_->Set(); }

  const std::unique_ptr<thread::Event> wake_ = thread::Event::CreateAutoResetEvent(false);
};

}  // namespace qel::ui
