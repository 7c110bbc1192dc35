/*
 * Gives GPU tests a Direct3D 12 device, an open command list, and helpers that create, fill and
 * read back resources. Copies and barriers are recorded into one list and run at the next Submit,
 * which the read functions call themselves, so a read also executes the work recorded before it.
 * Created objects are held until the device object goes, which keeps them alive while submitted
 * work uses them. Failures end the test through REQUIRE. A separate scope class extends an
 * environment variable and puts the old value back.
 */
#pragma once

#include <qel/platform/env.h>
#include <qel/ui/d3d12/d3d12_submission_tracker.h>
#include <qel/ui/d3d12/d3d12_util.h>

#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <span>
#include <string>
#include <vector>

namespace qel::test {

// Adds test switches of the Direct3D 12 layer while it exists; src/d3d12_vulkan/test_switches.h
// lists them.
class LayerSwitches {
 public:
  explicit LayerSwitches(const std::string& switches) {
    // Appends to the earlier value instead of replacing it: "validate" and a switch "x" give
    // "validate,x".
    REQUIRE(platform::env::set(kVariable, before_ + "," + switches));
  }
  // The result is ignored because a REQUIRE that throws out of a destructor would end the program.
  // Scopes that overlap must end in reverse order, since each restores the value it found.
  ~LayerSwitches() { (void)platform::env::set(kVariable, before_); }

  // Also true if whoever started the test program has set it.
  static bool IsSet(const std::string& name) {
    return platform::env::get(kVariable).value_or("").contains(name);
  }

 private:
  static constexpr const char* kVariable = "QEL_D3D12_TEST";
  const std::string before_ = platform::env::get(kVariable).value_or("");
};

// A device and an open command list, for a qel_gpu_test program. It owns what its helpers create,
// so they return plain pointers. The layer ignores resource states, so the helpers only insert
// barriers.
class GpuDevice {
 public:
  GpuDevice() {
    REQUIRE(tracker_.Initialize(device(), queue()));
    REQUIRE(device()->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                             IID_PPV_ARGS(&allocator_)) == S_OK);
    // A new command list is already open for recording, so it needs no Reset before its first use.
    REQUIRE(device()->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(),
                                        nullptr, IID_PPV_ARGS(&list_)) == S_OK);
  }

  ui::d3d12::D3D12Provider& provider() const { return *provider_; }
  ID3D12Device* device() const { return provider_->GetDevice(); }
  ID3D12CommandQueue* queue() const { return provider_->GetDirectQueue(); }
  ID3D12GraphicsCommandList* list() const { return list_.Get(); }

  // Runs the list, waits for it, and opens it again with no state set.
  void Submit() {
    // A list must be closed before the queue may execute it.
    REQUIRE(list_->Close() == S_OK);
    ID3D12CommandList* lists[] = {list_.Get()};
    queue()->ExecuteCommandLists(1, lists);
    tracker_.NextSubmission();
    REQUIRE(tracker_.AwaitAllSubmissionsCompletion());
    // An allocator may be reset only when the GPU has finished the commands stored in it, hence
    // the wait before this. The list then starts recording into the emptied allocator.
    REQUIRE(allocator_->Reset() == S_OK);
    REQUIRE(list_->Reset(allocator_.Get(), nullptr) == S_OK);
  }

  void Barrier() {
    // Without a resource named, the barrier covers the unordered accesses to all resources.
    const D3D12_RESOURCE_BARRIER barrier = {.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV};
    list_->ResourceBarrier(1, &barrier);
  }

  template <typename T>
  T* Keep(ComPtr<T> object) {
    // The creation helpers don't look at the result code themselves. A failed call leaves the
    // pointer null, and the test stops here.
    REQUIRE(object);
    kept_.push_back(object);
    return object.Get();
  }

  // Zeroed.
  ID3D12Resource* CreateResource(const D3D12_RESOURCE_DESC& desc,
                                 D3D12_HEAP_TYPE heap = D3D12_HEAP_TYPE_DEFAULT) {
    const D3D12_HEAP_PROPERTIES properties = {heap};
    ComPtr<ID3D12Resource> resource;
    device()->CreateCommittedResource(&properties, D3D12_HEAP_FLAG_NONE, &desc,
                                      D3D12_RESOURCE_STATE_COMMON, nullptr,
                                      IID_PPV_ARGS(&resource));
    return Keep(resource);
  }
  ID3D12Resource* CreateBuffer(u64 size, D3D12_HEAP_TYPE heap = D3D12_HEAP_TYPE_DEFAULT) {
    // Direct3D 12 allows unordered access on default heaps but not on upload or readback heaps.
    const auto flags = heap == D3D12_HEAP_TYPE_DEFAULT ? D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS
                                                       : D3D12_RESOURCE_FLAG_NONE;
    return CreateResource(ui::d3d12::util::BufferDesc(size, flags), heap);
  }
  // An upload buffer with the bytes of a contiguous container.
  ID3D12Resource* Upload(const auto& container) {
    const auto bytes = std::as_bytes(std::span(container));
    ID3D12Resource* buffer = CreateBuffer(bytes.size(), D3D12_HEAP_TYPE_UPLOAD);
    std::memcpy(Map(buffer), bytes.data(), bytes.size());
    return buffer;
  }
  // Records a copy of tightly packed rows into a subresource.
  void WriteTexture(ID3D12Resource* texture, const auto& container, u32 subresource = 0) {
    const auto bytes = std::as_bytes(std::span(container));
    const Layout layout = GetLayout(texture, subresource);
    // The container must hold the rows without padding. A 4x4 texture with 4-byte texels has 4
    // rows of 16 bytes, so it takes exactly 64.
    REQUIRE(bytes.size() == layout.rows * layout.row_size);
    ID3D12Resource* buffer = CreateBuffer(layout.total_size, D3D12_HEAP_TYPE_UPLOAD);
    for (u32 row = 0; row < layout.rows; ++row) {
      // In the buffer the rows lie RowPitch apart, which Direct3D 12 aligns to 256 bytes: rows of
      // 16 bytes start at 0, 256, 512 and 768.
      std::memcpy(Map(buffer) + row * layout.placed.Footprint.RowPitch,
                  &bytes[row * layout.row_size], layout.row_size);
    }
    // The type is left at zero, which means a subresource index rather than a placed footprint.
    const D3D12_TEXTURE_COPY_LOCATION dest = {.pResource = texture,
                                              .SubresourceIndex = subresource};
    const D3D12_TEXTURE_COPY_LOCATION source = {
        buffer, D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {layout.placed}};
    list_->CopyTextureRegion(&dest, 0, 0, 0, &source, nullptr);
    Barrier();
  }

  // Both submit the list.
  template <typename T = u32>
  std::vector<T> ReadBuffer(ID3D12Resource* buffer, size_t count, u64 offset = 0) {
    // The count is in elements and the offset in bytes: four u16 values from offset 8 are the
    // bytes 8 to 15.
    ID3D12Resource* readback = CreateBuffer(count * sizeof(T), D3D12_HEAP_TYPE_READBACK);
    // Makes earlier shader writes to the buffer visible to the copy.
    Barrier();
    list_->CopyBufferRegion(readback, 0, buffer, offset, count * sizeof(T));
    // The readback memory has its contents only after this wait. State bound before the read is
    // gone and must be bound again.
    Submit();
    const T* values = reinterpret_cast<const T*>(Map(readback));
    return {values, values + count};
  }
  // Tightly packed rows of a single-sampled texture.
  template <typename T = u32>
  std::vector<T> ReadTexture(ID3D12Resource* texture, u32 subresource = 0) {
    const Layout layout = GetLayout(texture, subresource);
    ID3D12Resource* readback = CreateBuffer(layout.total_size, D3D12_HEAP_TYPE_READBACK);
    const D3D12_TEXTURE_COPY_LOCATION dest = {
        readback, D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {layout.placed}};
    const D3D12_TEXTURE_COPY_LOCATION source = {.pResource = texture,
                                                .SubresourceIndex = subresource};
    Barrier();
    list_->CopyTextureRegion(&dest, 0, 0, 0, &source, nullptr);
    Submit();
    // Sized for the rows alone; the loop below leaves out the padding between them.
    std::vector<T> values(layout.rows * layout.row_size / sizeof(T));
    for (u32 row = 0; row < layout.rows; ++row) {
      std::memcpy(reinterpret_cast<u8*>(values.data()) + row * layout.row_size,
                  Map(readback) + row * layout.placed.Footprint.RowPitch, layout.row_size);
    }
    return values;
  }

  struct Heap {
    D3D12_CPU_DESCRIPTOR_HANDLE cpu(u32 index) const {
      // The index is widened before it is multiplied, so the product is not cut to 32 bits.
      return {heap->GetCPUDescriptorHandleForHeapStart().ptr + size_t(index) * increment};
    }
    D3D12_GPU_DESCRIPTOR_HANDLE gpu(u32 index) const {
      return {heap->GetGPUDescriptorHandleForHeapStart().ptr + u64(index) * increment};
    }

    ID3D12DescriptorHeap* heap;
    u32 increment;
  };
  // View and sampler heaps are shader-visible.
  Heap CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE type, u32 count) {
    // The comparison relies on the enum's order: views are 0, samplers 1, render targets 2 and
    // depth stencils 3. The last two kinds may not be shader-visible.
    const D3D12_DESCRIPTOR_HEAP_DESC desc = {type, count,
                                             type <= D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER
                                                 ? D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE
                                                 : D3D12_DESCRIPTOR_HEAP_FLAG_NONE};
    ComPtr<ID3D12DescriptorHeap> heap;
    device()->CreateDescriptorHeap(&desc, IID_PPV_ARGS(&heap));
    return {Keep(heap), provider_->GetDescriptorSize(type)};
  }

  ID3D12RootSignature* CreateRootSignature(
      const std::vector<D3D12_ROOT_PARAMETER>& parameters,
      const std::vector<D3D12_STATIC_SAMPLER_DESC>& samplers = {}) {
    return Keep(ui::d3d12::util::CreateRootSignature(
        *provider_,
        {u32(parameters.size()), parameters.data(), u32(samplers.size()), samplers.data()}));
  }
  ID3D12PipelineState* CreateComputePipeline(ID3D12RootSignature* root_signature,
                                             std::span<const u32> shader) {
    return Keep(ui::d3d12::util::CreateComputePipeline(device(), shader.data(), shader.size_bytes(),
                                                       root_signature));
  }
  ID3D12PipelineState* CreatePipeline(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
    ComPtr<ID3D12PipelineState> pipeline;
    device()->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(&pipeline));
    return Keep(pipeline);
  }

  static u8* Map(ID3D12Resource* buffer) {
    void* data = nullptr;
    // Meant for upload and readback buffers, as the CPU cannot map a default heap. The buffer is
    // not unmapped, so the pointer holds as long as the resource does.
    REQUIRE(buffer->Map(0, nullptr, &data) == S_OK);
    return static_cast<u8*>(data);
  }

 private:
  struct Layout {
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT placed;
    u32 rows;  // Of all depth slices.
    u64 row_size;
    u64 total_size;
  };

  Layout GetLayout(ID3D12Resource* texture, u32 subresource) const {
    const D3D12_RESOURCE_DESC desc = texture->GetDesc();
    Layout layout;
    device()->GetCopyableFootprints(&desc, subresource, 1, 0, &layout.placed, &layout.rows,
                                    &layout.row_size, &layout.total_size);
    // The row count is for one depth slice. A volume of 8 rows and 4 slices gets 32, so the copy
    // loops treat it as one run of rows.
    layout.rows *= layout.placed.Footprint.Depth;
    return layout;
  }

  // Declared first so that it is destroyed last, after the objects made from its device.
  const std::unique_ptr<ui::d3d12::D3D12Provider> provider_ = ui::d3d12::D3D12Provider::Create();
  std::vector<ComPtr<IUnknown>> kept_;
  ComPtr<ID3D12CommandAllocator> allocator_;
  ComPtr<ID3D12GraphicsCommandList> list_;
  ui::d3d12::D3D12SubmissionTracker tracker_;
};

}  // namespace qel::test
