// The only symbols that the library exports; exports.map names them.

#include "d3d12_vulkan/factory.h"
#include "d3d12_vulkan/root_signature.h"

// C linkage keeps the exported names unmangled, so that the plain names in exports.map can match
// them.
#define ENTRY_POINT extern "C" HRESULT

namespace qel::d3d12_vulkan {
namespace {

// Owns a copy of its bytes, because the serializer's results are locals that die when the entry
// point returns.
class Blob final : public ComObject<ID3DBlob> {
 public:
  explicit Blob(std::span<const std::byte> bytes) : bytes_(bytes.begin(), bytes.end()) {}

  void* GetBufferPointer() override { return bytes_.data(); }
  size_t GetBufferSize() override { return bytes_.size(); }

 private:
  std::vector<std::byte> bytes_;
};

// Holds no state: the flag it sets is shared by the process and outlasts the object. It only
// affects later calls of Instance::Get, so callers enable it before they create a factory.
class Debug final : public ComObject<ID3D12Debug> {
 public:
  void EnableDebugLayer() override { Instance::EnableValidation(); }
};

}  // namespace

ENTRY_POINT CreateDXGIFactory1(const IID& iid, void** factory) {
  return ReturnAs(Factory::Create(), iid, factory);
}

// Validation covers swap chains too, so the debug flag has nothing left to turn on.
ENTRY_POINT CreateDXGIFactory2(u32 flags, const IID& iid, void** factory) {
  return CreateDXGIFactory1(iid, factory);
}

ENTRY_POINT DXGIGetDebugInterface1(u32 flags, const IID& iid, void** debug) {
  *debug = nullptr;
  return E_NOINTERFACE;
}

ENTRY_POINT D3D12GetDebugInterface(const IID& iid, void** debug) {
  *debug = nullptr;
  // Without the installed layer the interface is refused here, before a caller can turn on
  // validation that would make creating the instance fail.
  if (iid != ID3D12Debug::kIid || !Instance::IsValidationAvailable()) return E_NOINTERFACE;
  return ReturnAs(MakeCom<Debug>(), iid, debug);
}

ENTRY_POINT D3D12CreateDevice(IUnknown* adapter, D3D_FEATURE_LEVEL level, const IID& iid,
                              void** device) {
  // A null device pointer is a valid question: would this adapter do? The answer is then S_FALSE,
  // and no device is created.
  if (device) *device = nullptr;
  ComPtr<IDXGIAdapter1> interface;
  if (!adapter || FAILED(adapter->QueryInterface(IID_PPV_ARGS(&interface)))) return E_INVALIDARG;
  // The cast is unchecked, so the adapter must be one that this library's Factory handed out.
  const auto& chosen = static_cast<Adapter&>(*interface);
  if (!chosen.physical().is_fit()) return DXGI_ERROR_UNSUPPORTED;
  return device ? ReturnAs(Device::Create(chosen.instance(), chosen.physical()), iid, device)
                : S_FALSE;
}

ENTRY_POINT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* desc,
                                        D3D_ROOT_SIGNATURE_VERSION version, ID3DBlob** blob,
                                        ID3DBlob** error_blob) {
  const auto ranges = FlattenRootSignature(*desc);
  *blob = ranges ? new Blob(std::as_bytes(std::span(*ranges))) : nullptr;
  // The extra byte keeps the terminating null, so callers can print the blob as a C string: a
  // message of 20 characters gives 21 bytes.
  if (error_blob) {
    *error_blob =
        ranges
            ? nullptr
            : new Blob(std::as_bytes(std::span(ranges.error().c_str(), ranges.error().size() + 1)));
  }
  return ranges ? S_OK : E_INVALIDARG;
}

}  // namespace qel::d3d12_vulkan
