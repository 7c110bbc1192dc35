#pragma once

#include "gpu_device.h"

namespace qel::test {

// Runs compute shaders with constants in b0, a source in t0, a result buffer in u0 and a sampler in
// s0.
class LayerCompute : public GpuDevice {
 public:
  enum Parameter : u32 { kConstants, kSource, kResults, kSampler };

  // With more than one descriptor, the source and sampler tables are read from the heaps.
  explicit LayerCompute(u32 table_size = 1, u32 heap_size = 8)
      : views(CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, heap_size)) {
    using namespace ui::d3d12::util;
    const D3D12_DESCRIPTOR_RANGE source = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, table_size};
    const D3D12_DESCRIPTOR_RANGE dest = {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1};
    const D3D12_DESCRIPTOR_RANGE sampler = {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, table_size};
    root_signature = CreateRootSignature(
        {RootConstants(0, 5), RootTable(source), RootTable(dest), RootTable(sampler)});
    CreateBufferRawUAV(device(), views.cpu(0), results, 64);
  }

  // Binds the results from view 0, the source from view 1 and sampler 0.
  void Bind(std::span<const u32> shader) {
    ID3D12DescriptorHeap* heaps[] = {views.heap, samplers.heap};
    list()->SetDescriptorHeaps(2, heaps);
    list()->SetComputeRootSignature(root_signature);
    list()->SetPipelineState(CreateComputePipeline(root_signature, shader));
    list()->SetComputeRootDescriptorTable(kResults, views.gpu(0));
    list()->SetComputeRootDescriptorTable(kSource, views.gpu(1));
    list()->SetComputeRootDescriptorTable(kSampler, samplers.gpu(0));
  }

  void Run(const auto& constants) {
    list()->SetComputeRoot32BitConstants(kConstants, sizeof(constants) / 4, &constants, 0);
    list()->Dispatch(1, 1, 1);
    Barrier();
  }

  const Heap views;
  const Heap samplers = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 8);
  ID3D12Resource* const results = CreateBuffer(64);
  ID3D12RootSignature* root_signature;
};

}  // namespace qel::test
