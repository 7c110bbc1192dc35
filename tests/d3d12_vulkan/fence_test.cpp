/*
 * Checks how fence waits on another thread relate to queue signals and to the loss of the device.
 * The fence starts at 3, a waiter blocks until its value is reached, and Execute submits the list
 * without waiting, so the fence alone orders the work.
 */
#include <qel/thread/wait.h>

#include <future>

#include "gpu_device.h"

namespace qel::test {
namespace {

class Fences : public GpuDevice {
 public:
  Fences() {
    REQUIRE(device()->CreateFence(3, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&fence)) == S_OK);
  }

  std::future<u64> WaitElsewhere(u64 value) {
    return std::async(std::launch::async, [this, value] {
      // A null event makes the call itself block, which is why it needs a thread of its own.
      fence->SetEventOnCompletion(value, nullptr);
      return fence->GetCompletedValue();
    });
  }

  void Execute() {
    REQUIRE(list()->Close() == S_OK);
    ID3D12CommandList* lists[] = {list()};
    queue()->ExecuteCommandLists(1, lists);
  }

  ComPtr<ID3D12Fence> fence;
};

TEST_CASE_METHOD(Fences, "a wait may begin before the signal is queued, and ends after the work") {
  constexpr u64 kSize = 16 << 20;
  ID3D12Resource* readback = CreateBuffer(kSize, D3D12_HEAP_TYPE_READBACK);
  list()->CopyResource(readback, Upload(std::vector<u8>(kSize, 7)));
  std::future<u64> waiter = WaitElsewhere(5);
  CHECK(fence->GetCompletedValue() == 3);
  // A signal of 4 must not release the wait for 5; the 6 queued behind the copy does.
  CHECK(queue()->Signal(fence.Get(), 4) == S_OK);
  Execute();
  CHECK(queue()->Signal(fence.Get(), 6) == S_OK);
  CHECK(waiter.get() == 6);
  CHECK(Map(readback)[kSize - 1] == 7);

  const auto event = thread::Event::CreateAutoResetEvent(false);
  CHECK(fence->SetEventOnCompletion(6, event.get()) == S_OK);
  CHECK(event->Reset());
}

TEST_CASE_METHOD(Fences, "a lost device ends every wait and is reported as removed") {
  std::future<u64> waiter = WaitElsewhere(100);
  CHECK(device()->GetDeviceRemovedReason() == S_OK);
  // Set only now, so that the first wait is already requested when the submission loses the
  // device.
  const LayerSwitches switches("lose_device");
  Execute();
  CHECK(waiter.get() == UINT64_MAX);
  CHECK(WaitElsewhere(200).get() == UINT64_MAX);
  CHECK(queue()->Signal(fence.Get(), 4) == DXGI_ERROR_DEVICE_REMOVED);
  CHECK(device()->GetDeviceRemovedReason() == DXGI_ERROR_DEVICE_REMOVED);
}

}  // namespace
}  // namespace qel::test
