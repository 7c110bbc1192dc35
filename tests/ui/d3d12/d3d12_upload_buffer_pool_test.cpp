/*
 * Tests where the upload buffer pool places requests, when it reuses a page, and how it splits a
 * large upload. The default page has 2 MiB. Request needs its whole size in one page, whereas
 * RequestPartial may grant less than asked and leaves the caller to ask for the rest.
 */
#include <qel/ui/d3d12/d3d12_upload_buffer_pool.h>

#include "gpu_device.h"

namespace qel::ui::d3d12 {
namespace {

constexpr u64 kMiB = 1 << 20;

TEST_CASE_METHOD(test::GpuDevice,
                 "upload requests are aligned, and a page is reused only after its submission") {
  // The page size is rounded up to a multiple of 64 KiB: 100000 becomes 2 * 65536.
  CHECK(D3D12UploadBufferPool(provider(), 100000).page_size() == 131072);
  D3D12UploadBufferPool pool(provider());
  ID3D12Resource* buffer;
  u64 offset;
  D3D12_GPU_VIRTUAL_ADDRESS address;
  const auto request = [&](u64 submission, u64 size, u64 alignment) {
    return pool.Request(submission, size, alignment, &buffer, &offset, &address);
  };
  CHECK(!request(1, 2 * kMiB + 1, 1));
  // An alignment of 0 adds no padding, so the next request starts at byte 3. The one after that
  // would start at 4 and is moved up to 256.
  u8* const first_page = request(1, 3, 0);
  CHECK(request(1, 1, 0) == first_page + 3);
  CHECK(request(2, kMiB, 256) == first_page + 256);
  CHECK(address == buffer->GetGPUVirtualAddress() + 256);

  // Something over 1 MiB of the first page is taken, so a whole 2 MiB needs another page.
  CHECK(request(3, 2 * kMiB, 1) != first_page);
  CHECK(offset == 0);
  // The first page was last used by submission 2, so the end of submission 1 does not free it yet.
  pool.Reclaim(1);
  CHECK(request(3, 2 * kMiB, 1) != first_page);
  pool.Reclaim(2);
  CHECK(request(3, 1, 1) == first_page);
}

TEST_CASE_METHOD(test::GpuDevice,
                 "3 MiB pass through a 2 MiB pool, the rest of the current page first") {
  D3D12UploadBufferPool pool(provider());
  // Leaves half of the page free, so 3 MiB are split into 0.5, 2 and 0.5 MiB.
  REQUIRE(pool.Request(1, 3 * kMiB / 2, 1, nullptr, nullptr, nullptr));
  ID3D12Resource* dest = CreateBuffer(3 * kMiB);
  std::vector<u64> sizes;
  std::vector<u8> expected;
  while (expected.size() < 3 * kMiB) {
    ID3D12Resource* buffer;
    u64 offset, size;
    u8* bytes =
        pool.RequestPartial(1, 3 * kMiB - expected.size(), 4096, &buffer, &offset, &size, nullptr);
    REQUIRE(bytes);
    sizes.push_back(size);
    // Every part is filled with its own number, so a part that is copied to the wrong place shows
    // in the final comparison.
    std::memset(bytes, int(sizes.size()), size);
    list()->CopyBufferRegion(dest, expected.size(), buffer, offset, size);
    expected.resize(expected.size() + size, u8(sizes.size()));
  }
  CHECK(sizes == std::vector{kMiB / 2, 2 * kMiB, kMiB / 2});
  CHECK((ReadBuffer<u8>(dest, 3 * kMiB) == expected));
}

}  // namespace
}  // namespace qel::ui::d3d12
