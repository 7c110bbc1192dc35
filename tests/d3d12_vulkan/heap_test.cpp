/*
 * Checks heaps that are mapped into reserved buffers: shared memory, zeroed contents and recovery
 * when memory runs out. A heap is created, made resident and then mapped tile by tile through the
 * queue. Copies are only recorded, so Submit has to run them before a test relies on their effect
 * elsewhere.
 */
#include <numeric>

#include "captured_log.h"
#include "compute_fixture.h"
#include "shaders/copy_word_comp.h"

namespace qel::test {
namespace {

using namespace ui::d3d12::util;

// The buffer size needs the 64-bit literal, since 2 << 30 does not fit an int. A heap of 16 MiB is
// 256 tiles of 64 KiB.
constexpr u64 kHeapSize = 16 << 20, kBufferSize = u64{2} << 30;
constexpr u32 kHeapTiles = kHeapSize / D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;

ComPtr<ID3D12Heap> CreateTileHeap(ID3D12Device* device, u64 size) {
  const D3D12_HEAP_DESC desc = {.SizeInBytes = size, .Properties = kHeapPropertiesDefault};
  ComPtr<ID3D12Heap> heap;
  REQUIRE(device->CreateHeap(&desc, IID_PPV_ARGS(&heap)) == S_OK);
  return heap;
}

struct MappedHeaps : LayerCompute {
  MappedHeaps() {
    // Skipping in the constructor spares each test of this fixture the check.
    if (LayerSwitches::IsSet("no_sparse_buffers")) SKIP("Without sparse buffers, none is mapped");
  }

  ComPtr<ID3D12Heap> CreateResidentHeap() {
    const ComPtr<ID3D12Heap> heap = CreateTileHeap(device(), kHeapSize);
    ID3D12Pageable* const pageable = heap.Get();
    REQUIRE(device()->MakeResident(1, &pageable) == S_OK);
    return heap;
  }
  // Returns a buffer that has the heap at that tile.
  ComPtr<ID3D12Resource> MapHeap(ID3D12Heap* heap, u32 first_tile) {
    const D3D12_RESOURCE_DESC desc =
        BufferDesc(kBufferSize, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
    ComPtr<ID3D12Resource> buffer;
    REQUIRE(device()->CreateReservedResource(&desc, D3D12_RESOURCE_STATE_COMMON, nullptr,
                                             IID_PPV_ARGS(&buffer)) == S_OK);
    const D3D12_TILED_RESOURCE_COORDINATE start = {.X = first_tile};
    const D3D12_TILE_REGION_SIZE size = {.NumTiles = kHeapTiles};
    const u32 heap_start = 0;
    // One region of the buffer takes one range of the heap, all of it from its tile 0. The
    // coordinate counts in tiles, not bytes.
    queue()->UpdateTileMappings(buffer.Get(), 1, &start, &size, heap, 1, nullptr, &heap_start,
                                &kHeapTiles, D3D12_TILE_MAPPING_FLAG_NONE);
    return buffer;
  }
};

TEST_CASE_METHOD(MappedHeaps, "buffers to which the same heap is mapped share its memory") {
  const ComPtr<ID3D12Heap> heap = CreateResidentHeap();
  const ComPtr<ID3D12Resource> end =
      MapHeap(heap.Get(), kBufferSize / kHeapSize * kHeapTiles - kHeapTiles);
  std::vector<u32> words(1000);
  std::iota(words.begin(), words.end(), 0);
  list()->CopyBufferRegion(end.Get(), kBufferSize - 4000, Upload(words), 0, 4000);
  // The words must be written before the heap is read through the other buffer.
  Submit();
  const ComPtr<ID3D12Resource> start = MapHeap(heap.Get(), 0);
  // The words were written to the last 4000 bytes of the heap, so in a buffer that has the heap at
  // tile 0 they begin 1000 elements before its end. Element 998 of the view therefore holds 998.
  CreateBufferTypedSRV(device(), views.cpu(1), start.Get(), DXGI_FORMAT_R32_UINT, 1000,
                       kHeapSize / 4 - 1000);
  Bind(shaders::copy_word_comp);
  Run(std::array{998, 3});
  CHECK(ReadBuffer(results, 4) == std::vector<u32>{0, 0, 0, 998});
}

TEST_CASE_METHOD(MappedHeaps, "a new heap is zero, whatever its memory held before") {
  for (u32 i = 0; i < 2; ++i) {
    const ComPtr<ID3D12Heap> heap = CreateResidentHeap();
    const ComPtr<ID3D12Resource> buffer = MapHeap(heap.Get(), 0);
    CHECK(ReadBuffer(buffer.Get(), 2, kHeapSize - 8) == std::vector<u32>{0, 0});
    // Leaves ones behind at the place just checked. The heap is released at the end of the round,
    // so the second round may receive the same memory and must still read zeros.
    list()->CopyBufferRegion(buffer.Get(), kHeapSize - 8, Upload(std::array{~0u, ~0u}), 0, 8);
    Submit();
  }
}

TEST_CASE("a heap that finds no memory can be tried again") {
  if (LayerSwitches::IsSet("no_sparse_buffers")) SKIP("Without sparse buffers, a heap needs none");
  const LayerSwitches switches("video_memory=64");
  const GpuDevice gpu;
  const CapturedLog log;
  ComPtr<ID3D12Heap> first = CreateTileHeap(gpu.device(), 48 << 20);
  const ComPtr<ID3D12Heap> second = CreateTileHeap(gpu.device(), 48 << 20);
  ID3D12Pageable* const heaps[] = {first.Get(), second.Get()};
  // Both heaps could be created, and the shortage appears only here: 48 MiB fit under the limit,
  // twice 48 do not.
  CHECK(gpu.device()->MakeResident(2, heaps) == E_OUTOFMEMORY);
  // Releasing the first heap makes room, and the second, which failed before, must then succeed
  // without being created again.
  first.Reset();
  CHECK(gpu.device()->MakeResident(1, &heaps[1]) == S_OK);
  CHECK(log.Messages().empty());
}

}  // namespace
}  // namespace qel::test
