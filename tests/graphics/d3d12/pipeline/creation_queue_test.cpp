/*
 * Checks how PipelineCreationQueue chooses its number of threads and what AwaitCompletion waits
 * for, using latches to fix the order of events.
 */
#include "graphics/d3d12/pipeline/creation_queue.h"

#include <atomic>
#include <catch2/catch_test_macros.hpp>
#include <latch>

namespace qel::graphics::d3d12 {
namespace {

TEST_CASE("The number of creation threads follows the setting and the processors") {
  // A positive setting is capped by the processors. A setting of -1 takes three quarters of them,
  // rounded down but at least 1: 16 gives 12, 2 gives 1.
  const struct {
    i32 setting;
    u32 processors, threads;
  } kCases[] = {{0, 8, 0}, {3, 8, 3}, {32, 8, 8}, {-1, 1, 1}, {-1, 2, 1}, {-1, 4, 3}, {-1, 16, 12}};
  for (const auto& [setting, processors, threads] : kCases) {
    CHECK(PipelineCreationQueue::ChooseThreadCount(setting, processors) == threads);
  }
}

TEST_CASE("Completion includes the queued jobs and a running one") {
  PipelineCreationQueue queue(1);
  std::latch started(1), released(1);
  std::atomic<bool> finished = false;
  queue.Push([&] {
    started.count_down();
    released.wait();
    finished = true;
  });
  started.wait();
  CHECK(queue.IsBusy());

  // The only thread is occupied, so the waiting thread runs these itself.
  u32 runs = 0;
  queue.Push([&] { ++runs; });
  // This releases the first job, so waiting without running queued jobs would deadlock.
  queue.Push([&] {
    ++runs;
    released.count_down();
  });
  queue.AwaitCompletion();
  CHECK(runs == 2);
  CHECK(finished);
  CHECK(!queue.IsBusy());
}

}  // namespace
}  // namespace qel::graphics::d3d12
