#pragma once

#include <algorithm>

#include "dxbc/test_shader.h"
#include "gpu_device.h"

namespace qel::test {

// Runs a compute shader of one thread. Its input words are both t0 (raw) and b0; u0 (raw) takes the
// results. A test may add declarations before its first instruction.
class ComputeFixture {
 public:
  static constexpr u32 kInputWords = 1024;
  static constexpr u32 kResultWords = 2048;

  ComputeFixture() {
    using graphics::dxbc::Src;
    a.OpDclConstantBuffer(Src::DclCB(0, 0, 0), 2);
    a.OpDclResourceRaw(Src::DclT(0, 0, 0));
    a.OpDclUnorderedAccessViewRaw(0, Src::DclU(0, 0, 0));
    a.OpDclTemps(8);
    a.OpDclThreadGroup(1, 1, 1);
  }

  // Emits a store of the operand's first `count` components after the earlier results.
  void Output(const graphics::dxbc::Src& value, u32 count = 1) {
    using namespace graphics::dxbc;
    a.OpStoreRaw(Dest::U(0, 0, (1u << count) - 1), Src::LU(4 * result_count_), value);
    result_count_ += count;
  }

  // Adds a root parameter: a table that starts at `base`.
  void AddTable(const D3D12_DESCRIPTOR_RANGE& range, D3D12_GPU_DESCRIPTOR_HANDLE base) {
    ranges_.push_back(range);
    bases_.push_back(base);
  }

  std::vector<u32> Run(std::vector<u32> inputs = {}) {
    namespace util = ui::d3d12::util;
    a.OpRet();
    REQUIRE(inputs.size() <= kInputWords);
    // The buffers are longer than their views, so that an access outside a view would show.
    inputs.resize(kInputWords);
    inputs.resize(2 * kInputWords, 0xBAD);
    ID3D12Resource* input = gpu.Upload(inputs);
    ID3D12Resource* results = gpu.CreateBuffer(2 * 4 * kResultWords);
    util::CreateBufferRawSRV(gpu.device(), views.cpu(0), input, 4 * kInputWords);
    util::CreateBufferRawUAV(gpu.device(), views.cpu(1), results, 4 * kResultWords);
    AddTable({D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1}, views.gpu(0));
    AddTable({D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1}, views.gpu(1));

    std::vector<D3D12_ROOT_PARAMETER> parameters;
    for (const D3D12_DESCRIPTOR_RANGE& range : ranges_)
      parameters.push_back(util::RootTable(range));
    parameters.push_back(util::RootCBV(0));
    ID3D12RootSignature* root_signature = gpu.CreateRootSignature(parameters);
    ID3D12GraphicsCommandList* list = gpu.list();
    ID3D12DescriptorHeap* heaps[] = {views.heap, samplers.heap};
    list->SetDescriptorHeaps(2, heaps);
    list->SetComputeRootSignature(root_signature);
    list->SetPipelineState(gpu.CreateComputePipeline(root_signature, shader_.Container()));
    for (u32 i = 0; i < bases_.size(); ++i) list->SetComputeRootDescriptorTable(i, bases_[i]);
    list->SetComputeRootConstantBufferView(u32(bases_.size()), input->GetGPUVirtualAddress());
    list->Dispatch(1, 1, 1);

    std::vector<u32> words = gpu.ReadBuffer(results, 2 * kResultWords);
    CHECK(std::ranges::count(std::span(words).subspan(kResultWords), 0u) == kResultWords);
    words.resize(result_count_);
    return words;
  }

 private:
  TestShader shader_{graphics::dxbc::ProgramType::kCompute};
  u32 result_count_ = 0;
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges_;
  std::vector<D3D12_GPU_DESCRIPTOR_HANDLE> bases_;

 public:
  graphics::dxbc::Assembler a = shader_.assembler();
  GpuDevice gpu;
  // The fixture takes the first two views.
  const GpuDevice::Heap views = gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 16);
  const GpuDevice::Heap samplers = gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 4);
};

}  // namespace qel::test
