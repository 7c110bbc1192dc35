#include "graphics/d3d12/submission_queue.h"

#include <catch2/generators/catch_generators.hpp>

#include "gpu_device.h"

namespace qel::graphics::d3d12 {
namespace {

TEST_CASE("Submissions run in order, and what they use is released after them") {
  test::GpuDevice gpu;
  SubmissionQueue queue(gpu.device(), gpu.queue());
  REQUIRE(queue.Initialize(GENERATE(false, true)));
  ID3D12Resource* const source = gpu.Upload(std::array<u32, 4>{10, 11, 12, 13});
  ID3D12Resource* const dest = gpu.CreateBuffer(16);
  const auto references = [&] { return source->AddRef(), source->Release(); };
  const u32 references_before = references();

  // Submission i fills the words from i on with word i.
  DeferredCommandList commands;
  const D3D12_RESOURCE_BARRIER barrier{.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV};
  for (u32 i = 0; i < 4; ++i) {
    commands.ResourceBarrier(1, &barrier);
    for (u32 word = i; word < 4; ++word)
      commands.CopyBufferRegion(dest, 4 * word, source, 4 * i, 4);
    REQUIRE(queue.EnsureCommandAllocator());
    queue.Submit(commands);
  }
  queue.ReleaseAfterCurrentSubmission(ComPtr<IUnknown>(source));
  queue.AwaitSubmission(4);
  CHECK(queue.completed_submission() == 4);
  CHECK(gpu.ReadBuffer(dest, 4) == std::vector<u32>{10, 11, 12, 13});
  CHECK(references() == references_before + 1);

  // Work without a pipeline is skipped; the layer would fail the list for it.
  const std::atomic<ID3D12PipelineState*> not_created{nullptr};
  commands.SetPipelineStateHandle(&not_created);
  commands.DrawInstanced(3, 1, 0, 0);
  commands.Dispatch(1, 1, 1);
  commands.CopyBufferRegion(dest, 0, source, 12, 4);
  REQUIRE(queue.EnsureCommandAllocator());
  queue.Submit(commands);
  queue.AwaitSubmission(5);
  CHECK(gpu.ReadBuffer(dest, 1) == std::vector<u32>{13});
  CHECK(references() == references_before);
}

TEST_CASE("Frame 4 waits for frame 1, and frames complete with their last submission") {
  test::GpuDevice gpu;
  SubmissionQueue queue(gpu.device(), gpu.queue());
  REQUIRE(queue.Initialize(false));
  DeferredCommandList commands;
  const auto run_frame = [&] {
    for (int i = 0; i < 2; ++i) {
      REQUIRE(queue.EnsureCommandAllocator());
      queue.Submit(commands);
    }
    queue.CloseFrame();
  };

  // The queue learns of completion only when it is asked.
  for (u64 frame = 1; frame <= 3; ++frame) {
    CHECK(queue.GetFrameThrottleSubmission() == 0);
    queue.UpdateCompletedFrame();
    CHECK(queue.completed_frame() == 0);
    run_frame();
  }
  CHECK(queue.GetFrameThrottleSubmission() == 2);
  queue.AwaitSubmission(6);
  run_frame();
  CHECK(queue.GetFrameThrottleSubmission() == 4);
  queue.UpdateCompletedFrame();
  CHECK(queue.completed_frame() == 3);
  queue.AwaitSubmission(8);
}

}  // namespace
}  // namespace qel::graphics::d3d12
