/*
 * Takes a pool with three descriptors to a heap through growth, freeing, moves and the release of
 * the pool. Indices run on from heap to heap, and freed ones are handed out again, newest first,
 * before the pool grows.
 */
#include <qel/ui/d3d12/d3d12_cpu_descriptor_pool.h>

#include <set>

#include "gpu_device.h"

namespace qel::ui::d3d12 {
namespace {

TEST_CASE_METHOD(test::GpuDevice,
                 "CPU descriptors fill heap after heap, and the last one freed is reused first") {
  auto pool =
      std::make_shared<D3D12CpuDescriptorPool>(provider(), D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 3);
  std::vector<D3D12CpuDescriptorPool::Descriptor> descriptors;
  std::set<size_t> handles;
  for (u64 index = 0; index < 17; ++index) {
    descriptors.push_back(pool->AllocateDescriptor());
    REQUIRE(descriptors.back().index() == index);
    handles.insert(descriptors.back().GetHandle().ptr);
  }
  CHECK(handles.size() == 17);

  descriptors[5].Free();
  // This frees index 9 after 5, while index 16 lives on in its place.
  descriptors[9] = std::move(descriptors[16]);
  auto& same = descriptors[0];
  // A move onto itself must not free the descriptor, or index 0 would come back below ahead of 9.
  descriptors[0] = std::move(same);
  const auto first = pool->AllocateDescriptor(), second = pool->AllocateDescriptor();
  CHECK(first.index() == 9);
  CHECK(second.index() == 5);
  CHECK(pool->AllocateDescriptor().index() == 17);

  // The handle must stay usable although the test has given up its own reference to the pool.
  pool.reset();
  CHECK(handles.contains(descriptors[0].GetHandle().ptr));
}

}  // namespace
}  // namespace qel::ui::d3d12
