#pragma once

#include "d3d12_vulkan/device.h"

namespace qel::d3d12_vulkan {

// A fence maps its values to the queue's serials, so a signal costs no submission and a fence can
// be released at any time.
class Fence final : public DeviceChild<ID3D12Fence> {
 public:
  Fence(Device& device, u64 initial_value) : DeviceChild(device), completed_value_(initial_value) {}

  // The fence takes the value once everything submitted so far has completed.
  void QueueSignal(u64 value);

  u64 GetCompletedValue() override;
  HRESULT SetEventOnCompletion(u64 value, thread::Event* event) override;

 private:
  struct Signal {
    u64 serial;
    u64 value;
  };

  // Blocks until a signal of at least that value is queued, and returns its serial.
  u64 AwaitQueuedSignal(u64 value);

  // Guarded by the queue's fence mutex.
  u64 completed_value_;
  std::deque<Signal> queued_signals_;
};

}  // namespace qel::d3d12_vulkan
