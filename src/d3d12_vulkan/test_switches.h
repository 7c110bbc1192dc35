#pragma once

#include <qel/types.h>

#include <optional>

namespace qel::d3d12_vulkan {

// For tests only: the comma-separated words of the environment variable QEL_D3D12_TEST.
struct TestSwitches {
  // Empty when the variable is not set.
  static std::optional<TestSwitches> Read();

  // Read when a factory or a device is created.
  bool validate = false;  // Validation is on, and its first error or warning aborts the process.
  bool validate_sync = false;  // With `validate`: checks barriers too. Slow with large heaps.
  bool unfit_adapter = false;  // Adapter 0 cannot create a device.
  bool deny_unaligned_blocks =
      false;                       // Block-compressed textures must be whole blocks wide and high.
  bool no_sparse_buffers = false;  // As with a driver that has none.

  std::optional<u64> video_memory;  // "video_memory=N": allocations fail beyond N MiB.

  // Read at each use, so a test can set them after it has created the device.
  bool fail_pipelines = false;  // Creating any pipeline fails.
  std::optional<u64>
      lose_device;  // "lose_device[=N]": the next submission after the first N loses the device.
};

}  // namespace qel::d3d12_vulkan
