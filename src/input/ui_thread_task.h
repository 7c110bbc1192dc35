#pragma once

#include <qel/ui/windowed_app_context.h>

#include <atomic>
#include <functional>
#include <memory>
#include <utility>

namespace qel::input {

// Work that polling threads ask the UI thread to do. Requests coalesce, also with a run that has
// begun: a game that polls without a pause would otherwise keep the UI thread busy. It runs only
// between Attach and Detach, which lets the owner go while one is queued.
class UIThreadTask {
 public:
  explicit UIThreadTask(std::function<void()> work)
      : state_(std::make_shared<State>(std::move(work))) {}

  // On the UI thread.
  void Attach(ui::WindowedAppContext& context) { state_->context = &context; }
  void Detach() { state_->context = nullptr; }

  // From any thread. Deferred even on the UI thread, where the caller holds the input system's
  // lock.
  void Request() {
    ui::WindowedAppContext* context = state_->context;
    // A context that quits first runs all that it accepts.
    if (!context || context->HasQuitFromUIThread() || state_->pending.exchange(true)) return;
    const bool accepted = context->CallInUIThreadDeferred([state = state_] {
      if (state->context) state->work();
      state->pending = false;
    });
    if (!accepted) state_->pending = false;
  }

 private:
  struct State {
    explicit State(std::function<void()> work) : work(std::move(work)) {}

    const std::function<void()> work;
    std::atomic<ui::WindowedAppContext*> context = nullptr;
    std::atomic<bool> pending = false;
  };

  const std::shared_ptr<State> state_;
};

}  // namespace qel::input
