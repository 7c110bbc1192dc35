/*
 * Declares the DXGI side of the layer: a factory that owns a fixed list of adapters, and adapters
 * that each describe one Vulkan device. A caller gets a factory from Create, picks an adapter by
 * index and passes it to device creation, which reads the instance and the physical device from
 * it.
 */
#pragma once

#include "d3d12_vulkan/com_object.h"
#include "d3d12_vulkan/instance.h"
#include "d3d12_vulkan/output.h"

namespace qel::d3d12_vulkan {

class Adapter final : public ComObject<IDXGIAdapter1, IDXGIAdapter> {
 public:
  // The flags belong to the list entry and not to the device, since one CPU device can be listed
  // twice, with and without the software flag.
  Adapter(std::shared_ptr<Instance> instance, PhysicalDevice physical, u32 flags)
      : instance_(std::move(instance)), physical_(std::move(physical)), flags_(flags) {}

  const std::shared_ptr<Instance>& instance() const { return instance_; }
  const PhysicalDevice& physical() const { return physical_; }

  HRESULT EnumOutputs(u32 index, IDXGIOutput** output) override;
  HRESULT GetDesc(DXGI_ADAPTER_DESC* desc) override;
  HRESULT GetDesc1(DXGI_ADAPTER_DESC1* desc) override;

 private:
  // Keeps the Vulkan instance alive for as long as a caller holds the adapter, even after the
  // factory is gone.
  const std::shared_ptr<Instance> instance_;
  const PhysicalDevice physical_;
  const u32 flags_;
};

class Factory final : public ComObject<IDXGIFactory5, IDXGIFactory2, IDXGIFactory1> {
 public:
  // Null on failure.
  static ComPtr<Factory> Create();

  HRESULT EnumAdapters(u32 index, IDXGIAdapter** adapter) override;
  HRESULT EnumAdapters1(u32 index, IDXGIAdapter1** adapter) override;
  // The layer never handles a window's keys, so there is nothing to turn off.
  HRESULT MakeWindowAssociation(HWND window, u32 flags) override { return S_OK; }
  // Adapters never change, and they list the displays anew at each call.
  BOOL IsCurrent() override { return true; }
  HRESULT CreateSwapChainForHwnd(IUnknown* queue, HWND window, const DXGI_SWAP_CHAIN_DESC1* desc,
                                 const DXGI_SWAP_CHAIN_FULLSCREEN_DESC* fullscreen_desc,
                                 IDXGIOutput* restrict_to_output,
                                 IDXGISwapChain1** swap_chain) override;
  HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* data, u32 size) override;

 private:
  // Filled by Create and only read afterwards, so an index keeps its meaning for the factory's
  // lifetime.
  std::vector<ComPtr<Adapter>> adapters_;
};

}  // namespace qel::d3d12_vulkan
