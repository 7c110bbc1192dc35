/*
 * Lists the Vulkan devices as DXGI adapters and makes swap chains for them. Factory::Create takes
 * the shared instance and builds the whole adapter list once; the enumeration calls then only
 * index it. Each adapter holds the instance and its own copy of the device's description, which
 * device creation later reads back.
 */
#include "d3d12_vulkan/factory.h"

#include <qel/string/utf8.h>

#include <algorithm>

#include "d3d12_vulkan/command_queue.h"
#include "d3d12_vulkan/swap_chain.h"

namespace qel::d3d12_vulkan {

HRESULT Adapter::EnumOutputs(u32 index, IDXGIOutput** output) {
  // Listed at each call, so a display plugged in since the last one appears. An index past the end
  // gives null and DXGI_ERROR_NOT_FOUND, which ends a caller's loop.
  const std::vector<Display> displays = Display::List();
  *output = index < displays.size() ? new Output(displays[index]) : nullptr;
  return *output ? S_OK : DXGI_ERROR_NOT_FOUND;
}

HRESULT Adapter::GetDesc(DXGI_ADAPTER_DESC* desc) {
  *desc = {.VendorId = physical_.properties.vendorID, .DeviceId = physical_.properties.deviceID};
  // copy() writes no terminator. The assignment above zeroed the array, and leaving out its last
  // element keeps one there for long names.
  string::to_utf16(physical_.properties.deviceName)
      .copy(desc->Description, std::size(desc->Description) - 1);
  return S_OK;
}

HRESULT Adapter::GetDesc1(DXGI_ADAPTER_DESC1* desc) {
  // GetDesc assigns only the base part of the structure, so the flags survive the call.
  desc->Flags = flags_;
  return GetDesc(desc);
}

ComPtr<Factory> Factory::Create() {
  const std::shared_ptr<Instance> instance = Instance::Get();
  if (!instance) return nullptr;
  const ComPtr<Factory> factory = MakeCom<Factory>();
  const auto add = [&](const PhysicalDevice& device, u32 flags) {
    factory->adapters_.push_back(MakeCom<Adapter>(instance, device, flags));
  };
  // This entry comes first in the list but leaves has_default alone, so it does not keep the CPU
  // device from being the fallback.
  if (TestSwitches::Read().value_or(TestSwitches{}).unfit_adapter) {
    add({.properties = {.deviceName = "Unfit test adapter"}, .missing = {"everything"}}, 0);
  }

  // Relies on the instance listing software devices last. An unfit GPU and a fit CPU device give
  // three entries: the GPU, the CPU unflagged, and the CPU flagged as software.
  bool has_default = false;
  for (const PhysicalDevice& device : instance->physical_devices()) {
    // Callers skip software adapters by default. When no GPU serves, the CPU device is listed
    // unflagged as well.
    if (!device.is_software() || (!has_default && device.is_fit())) {
      add(device, 0);
      has_default |= device.is_fit();
    }
    if (device.is_software()) add(device, DXGI_ADAPTER_FLAG_SOFTWARE);
  }
  return factory;
}

HRESULT Factory::EnumAdapters(u32 index, IDXGIAdapter** adapter) {
  IDXGIAdapter1* found;
  const HRESULT result = EnumAdapters1(index, &found);
  *adapter = found;
  return result;
}

// The temporary ComPtr adds a reference, and Detach passes it to the caller.
HRESULT Factory::EnumAdapters1(u32 index, IDXGIAdapter1** adapter) {
  *adapter = index < adapters_.size() ? ComPtr(adapters_[index]).Detach() : nullptr;
  return *adapter ? S_OK : DXGI_ERROR_NOT_FOUND;
}

HRESULT Factory::CreateSwapChainForHwnd(IUnknown* queue, HWND window,
                                        const DXGI_SWAP_CHAIN_DESC1* desc,
                                        const DXGI_SWAP_CHAIN_FULLSCREEN_DESC* fullscreen_desc,
                                        IDXGIOutput* restrict_to_output,
                                        IDXGISwapChain1** swap_chain) {
  *swap_chain = nullptr;
  ComPtr<ID3D12CommandQueue> command_queue;
  if (!window || FAILED(queue->QueryInterface(IID_PPV_ARGS(&command_queue))))
    return DXGI_ERROR_INVALID_CALL;
  // The cast is unchecked, so the queue must be one of this library's own.
  Device& device = static_cast<CommandQueue&>(*command_queue).device();
  return ReturnAs(SwapChain::Create(device, window, *desc), IID_PPV_ARGS(swap_chain));
}

// A surface without the immediate present mode falls back to another.
HRESULT Factory::CheckFeatureSupport(DXGI_FEATURE feature, void* data, u32 size) {
  if (feature != DXGI_FEATURE_PRESENT_ALLOW_TEARING || size != sizeof(BOOL))
    return DXGI_ERROR_INVALID_CALL;
  *static_cast<BOOL*>(data) = true;
  return S_OK;
}

}  // namespace qel::d3d12_vulkan
