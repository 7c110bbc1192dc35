/*
 * Checks that work which requests itself again runs once in a pass over the UI thread's pending
 * functions, whether it asks directly or through a second task on the same context.
 */
#include "input/ui_thread_task.h"

#include <catch2/catch_test_macros.hpp>

#include "app/console_app_context.h"

namespace {

TEST_CASE("a game that polls during the work does not keep the UI thread busy") {
  qel::ui::ConsoleAppContext context;
  int runs = 0;
  qel::input::UIThreadTask task([&] {
    if (++runs < 10) task.Request();
  });
  task.Attach(context);
  for (int poll = 1; poll <= 2; ++poll) {
    task.Request();
    context.ExecutePendingFunctionsFromUIThread();
    CHECK(runs == poll);
  }
}

TEST_CASE("a game that polls during the work of two drivers leaves the UI thread to its events") {
  qel::ui::ConsoleAppContext context;
  int runs = 0;
  qel::input::UIThreadTask* other;
  qel::input::UIThreadTask pad([&] {
    if (++runs < 20) other->Request();
  });
  qel::input::UIThreadTask keyboard([&] {
    if (++runs < 20) pad.Request();
  });
  other = &keyboard;
  pad.Attach(context);
  keyboard.Attach(context);
  pad.Request();
  context.ExecutePendingFunctionsFromUIThread();
  CHECK(runs == 1);
  // The pass above left keyboard's run pending; quitting runs it, but not the request for pad that
  // it makes in turn.
  context.QuitFromUIThread();
  CHECK(runs == 2);
}

}  // namespace
