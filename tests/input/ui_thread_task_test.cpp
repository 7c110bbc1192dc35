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

}  // namespace
