/*
 * Tests a pool of descriptor heaps with 10 descriptors to a page. A caller passes the heap index
 * from its last request: if it gets the same one back, the partial count was allotted, and
 * otherwise the full count at the start of another heap. Reclaim and ChangeSubmissionTimeline make
 * used pages available again, which the tests see by comparing heap pointers.
 */
#include <qel/ui/d3d12/d3d12_descriptor_heap_pool.h>

#include <algorithm>

#include "gpu_device.h"

namespace qel::ui::d3d12 {
namespace {

constexpr u64 kInvalid = D3D12DescriptorHeapPool::kHeapIndexInvalid;

// The pool is a member, so it is destroyed before the device in the base class.
struct HeapPool : test::GpuDevice {
  // Takes a whole page.
  ID3D12DescriptorHeap* Fill(u64 submission) {
    REQUIRE(pool.Request(submission, kInvalid, 10, 10, index) != kInvalid);
    return pool.GetLastRequestHeap();
  }

  D3D12DescriptorHeapPool pool{device(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 10};
  u32 index = 0;
};

TEST_CASE_METHOD(HeapPool,
                 "a request takes the partial count only while the caller's heap is current") {
  // Two requests that cannot be met: a full count of 11 exceeds the page, and a partial count of 5
  // exceeds the full count of 4.
  CHECK(pool.Request(1, kInvalid, 1, 11, index) == kInvalid);
  CHECK(pool.Request(1, kInvalid, 5, 4, index) == kInvalid);

  const u64 first = pool.Request(1, kInvalid, 2, 5, index);
  CHECK(index == 0);
  CHECK(pool.Request(1, first, 2, 5, index) == first);
  CHECK(index == 5);
  CHECK(pool.Request(1, first, 2, 5, index) == first);
  CHECK(index == 7);
  // 5 + 2 + 2 = 9 descriptors are taken and 1 is left, too few for 2 more, so the full 5 go into a
  // new heap.
  const u64 second = pool.Request(1, first, 2, 5, index);
  CHECK(second != first);
  CHECK(index == 0);
  CHECK(pool.Request(1, second, 2, 5, index) == second);
  CHECK(index == 5);

  pool.ClearCache();
  // An index from before ClearCache must not match again, or the caller would write 2 descriptors
  // and count on others that are gone.
  CHECK(pool.Request(1, second, 2, 5, index) != second);
  CHECK(index == 0);
}

TEST_CASE_METHOD(HeapPool,
                 "reclaiming stops at the first page in use; a new timeline frees them all") {
  ID3D12DescriptorHeap* const pages[] = {Fill(3), Fill(7), Fill(4), Fill(8)};
  // Pages are held in the order they were filled, so only the one from submission 3 is freed. The
  // one from 4 has completed too, but waits behind 7.
  pool.Reclaim(5);
  CHECK(Fill(8) == pages[0]);
  ID3D12DescriptorHeap* const fifth = Fill(8);
  CHECK(std::ranges::count(pages, fifth) == 0);
  pool.ChangeSubmissionTimeline();
  // pages[0] was filled again and now stands behind the others, so pages[1] is the first to
  // return.
  CHECK(Fill(1) == pages[1]);
}

TEST_CASE_METHOD(test::GpuDevice, "a heap that cannot be created fails the request") {
  // Direct3D 12 limits a shader-visible sampler heap to 2048 descriptors, so creating the heap
  // fails although the request is within the page size.
  D3D12DescriptorHeapPool pool(device(), D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 5000);
  u32 index;
  CHECK(pool.Request(1, kInvalid, 1, 1, index) == kInvalid);
}

}  // namespace
}  // namespace qel::ui::d3d12
