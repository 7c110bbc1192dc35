#include "gpu_device.h"

namespace qel::ui::d3d12 {
namespace {

TEST_CASE_METHOD(test::GpuDevice, "the tracker waits for what was submitted, and never for more") {
  D3D12SubmissionTracker tracker;
  CHECK(!tracker.AwaitAllSubmissionsCompletion());
  REQUIRE(tracker.Initialize(device(), queue()));
  CHECK(tracker.GetCurrentSubmission() == 1);
  CHECK(tracker.GetCompletedSubmission() == 0);
  CHECK(tracker.NextSubmission());
  CHECK(!tracker.AwaitSubmissionCompletion(2));
  CHECK(tracker.GetCompletedSubmission() == 1);

  // A signal that could not be queued is made up for by the next wait.
  tracker.SetQueue(nullptr);
  CHECK(!tracker.NextSubmission());
  CHECK(!tracker.AwaitSubmissionCompletion(2));
  tracker.SetQueue(queue());
  CHECK(tracker.AwaitSubmissionCompletion(2));

  REQUIRE(tracker.Initialize(device(), queue()));
  CHECK(tracker.GetCurrentSubmission() == 3);
  CHECK(tracker.GetCompletedSubmission() == 2);
}

}  // namespace
}  // namespace qel::ui::d3d12
