/*
 * Checks the order of submissions, the release of what they use, and the pacing of frames. The
 * first test runs real copies on a GPU and reads their result. The second puts a StalledQueue
 * between the SubmissionQueue and the GPU, so that the test decides when a submission counts as
 * complete. Submissions are numbered from 1 in both.
 */
#include "graphics/d3d12/submission_queue.h"

#include <catch2/generators/catch_generators.hpp>
#include <future>

#include "gpu_device.h"

namespace qel::graphics::d3d12 {
namespace {

TEST_CASE("Submissions run in order, and what they use is released after them") {
  test::GpuDevice gpu;
  SubmissionQueue queue(gpu.device(), gpu.queue());
  REQUIRE(queue.Initialize(GENERATE(false, true)));
  ID3D12Resource* const source = gpu.Upload(std::array<u32, 4>{10, 11, 12, 13});
  ID3D12Resource* const dest = gpu.CreateBuffer(16);
  // Release returns the count that is left, so the pair reads it without changing it.
  const auto references = [&] { return source->AddRef(), source->Release(); };
  const u32 references_before = references();

  // Submission i fills the words from i on with word i.
  DeferredCommandList commands;
  const D3D12_RESOURCE_BARRIER barrier{.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV};
  for (u32 i = 0; i < 4; ++i) {
    commands.ResourceBarrier(1, &barrier);
    // The words become 10 10 10 10, then 10 11 11 11, then 10 11 12 12, and at last 10 11 12 13.
    // Another order would leave a smaller word at the end.
    for (u32 word = i; word < 4; ++word)
      commands.CopyBufferRegion(dest, 4 * word, source, 4 * i, 4);
    REQUIRE(queue.EnsureCommandAllocator());
    queue.Submit(commands);
  }
  // Four submissions are made, so the current one is the fifth. The reference is still held after
  // the fourth completes and is gone after the fifth.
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
  // The copy after the skipped work must still run. It puts the last source word, 13, in place of
  // 10.
  commands.CopyBufferRegion(dest, 0, source, 12, 4);
  REQUIRE(queue.EnsureCommandAllocator());
  queue.Submit(commands);
  queue.AwaitSubmission(5);
  CHECK(gpu.ReadBuffer(dest, 1) == std::vector<u32>{13});
  CHECK(references() == references_before);
}

// The queue of a GPU that completes submissions only when the test says so.
class StalledQueue final : public ID3D12CommandQueue {
 public:
  explicit StalledQueue(ID3D12CommandQueue* queue) : queue_(queue) {}

  // Needs an earlier Signal, which supplies the fence. The tests call AwaitWorkerIdle before this
  // for that reason.
  void Complete(u64 submission) { queue_->Signal(fence_, submission); }

  void ExecuteCommandLists(u32 count, ID3D12CommandList* const* lists) override {
    queue_->ExecuteCommandLists(count, lists);
  }
  // Only remembers the fence and reports success, so the submission looks pending although its
  // lists were executed.
  HRESULT Signal(ID3D12Fence* fence, u64) override {
    fence_ = fence;
    return S_OK;
  }

  void UpdateTileMappings(ID3D12Resource*, u32, const D3D12_TILED_RESOURCE_COORDINATE*,
                          const D3D12_TILE_REGION_SIZE*, ID3D12Heap*, u32,
                          const D3D12_TILE_RANGE_FLAGS*, const u32*, const u32*,
                          D3D12_TILE_MAPPING_FLAGS) override {}
  HRESULT SetName(const char16_t*) override { return S_OK; }
  HRESULT QueryInterface(const IID&, void**) override { return E_NOINTERFACE; }
  // The object lives on the test's stack, so references do not matter.
  u32 AddRef() override { return 1; }
  u32 Release() override { return 1; }

 private:
  ID3D12CommandQueue* const queue_;
  ID3D12Fence* fence_ = nullptr;
};

TEST_CASE("Frame 4 waits for frame 1, and frames complete with their last submission") {
  test::GpuDevice gpu;
  StalledQueue stalled(gpu.queue());
  SubmissionQueue queue(gpu.device(), &stalled);
  REQUIRE(queue.Initialize(GENERATE(false, true)));
  DeferredCommandList commands;
  // Returns the completed frame.
  const auto open_frame = [&] {
    queue.AwaitSubmission(queue.GetFrameThrottleSubmission());
    queue.UpdateCompletedFrame();
    return queue.completed_frame();
  };
  // A frame is two submissions: frame 1 has 1 and 2, and frame 4 has 7 and 8.
  const auto submit_frame = [&] {
    for (int i = 0; i < 2; ++i) {
      REQUIRE(queue.EnsureCommandAllocator());
      queue.Submit(commands);
    }
    queue.AwaitWorkerIdle();
    queue.CloseFrame();
  };

  for (u64 frame = 1; frame <= 3; ++frame) {
    CHECK(open_frame() == 0);
    submit_frame();
  }
  stalled.Complete(1);
  // Runs on another thread because it blocks until submission 2, which this thread completes
  // below.
  std::future<u64> fourth = std::async(std::launch::async, open_frame);
  // A slow machine can only make this pass.
  CHECK(fourth.wait_for(std::chrono::milliseconds(50)) == std::future_status::timeout);
  stalled.Complete(2);
  CHECK(fourth.get() == 1);
  submit_frame();

  stalled.Complete(7);
  queue.AwaitSubmission(7);
  // Submission 7 is only the first half of frame 4, so frame 3 is the last complete one.
  CHECK(open_frame() == 3);
  // Leaves nothing pending when the queue is destroyed.
  stalled.Complete(8);
  queue.AwaitSubmission(8);
}

}  // namespace
}  // namespace qel::graphics::d3d12
