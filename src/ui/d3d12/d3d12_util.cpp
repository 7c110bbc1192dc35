/*
 * Creates root signatures, compute pipelines and buffer views. The raw and typed view functions
 * convert their arguments to an element range and pass it to a local helper that fills in the rest
 * of the description. Root signatures and pipelines come back null on failure, while view creation
 * in D3D12 reports no result at all.
 */
#include <qel/logging.h>
#include <qel/ui/d3d12/d3d12_util.h>

namespace qel::ui::d3d12::util {
namespace {

void CreateBufferSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                     ID3D12Resource* buffer, DXGI_FORMAT format, const D3D12_BUFFER_SRV& range) {
  // Unlike an unordered access view, a shader resource view needs a component mapping even for a
  // buffer; the default one passes the components through in order.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc = {
      .Format = format,
      .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Buffer = range};
  device->CreateShaderResourceView(buffer, &desc, handle);
}

void CreateBufferUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                     ID3D12Resource* buffer, DXGI_FORMAT format, const D3D12_BUFFER_UAV& range) {
  const D3D12_UNORDERED_ACCESS_VIEW_DESC desc = {
      .Format = format, .ViewDimension = D3D12_UAV_DIMENSION_BUFFER, .Buffer = range};
  // The null argument is the counter resource, so these views cannot be used for append or consume
  // operations.
  device->CreateUnorderedAccessView(buffer, nullptr, &desc, handle);
}

}  // namespace

ComPtr<ID3D12RootSignature> CreateRootSignature(const D3D12Provider& provider,
                                                const D3D12_ROOT_SIGNATURE_DESC& desc) {
  ComPtr<ID3DBlob> blob, error;
  if (FAILED(provider.SerializeRootSignature(&desc, D3D_ROOT_SIGNATURE_VERSION_1,
                                             blob.ReleaseAndGetAddressOf(),
                                             error.ReleaseAndGetAddressOf()))) {
    QEL_LOG_ERROR(log::core, "Failed to serialize a root signature");
    // The serializer's error blob holds readable text, but it can be absent, so it is tested
    // before use.
    if (error) QEL_LOG_ERROR(log::core, "{}", static_cast<const char*>(error->GetBufferPointer()));
    return nullptr;
  }
  ComPtr<ID3D12RootSignature> root_signature;
  // A failure here is not logged; it leaves the pointer null, and the caller has to test for that.
  provider.GetDevice()->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(),
                                            IID_PPV_ARGS(&root_signature));
  return root_signature;
}

ComPtr<ID3D12PipelineState> CreateComputePipeline(ID3D12Device* device, const void* bytecode,
                                                  size_t size,
                                                  ID3D12RootSignature* root_signature) {
  // The description points to the caller's bytecode, which has to stay valid just until the
  // pipeline has been created.
  const D3D12_COMPUTE_PIPELINE_STATE_DESC desc = {.pRootSignature = root_signature,
                                                  .CS = {bytecode, size}};
  ComPtr<ID3D12PipelineState> pipeline;
  device->CreateComputePipelineState(&desc, IID_PPV_ARGS(&pipeline));
  return pipeline;
}

// Raw views count in 32-bit words, while the arguments are in bytes: offset 256 and size 1024
// become element 64 and 256 elements. A remainder is dropped by the division, and D3D12 wants raw
// views to start on a 16-byte boundary.
void CreateBufferRawSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, u32 size, u64 offset) {
  CreateBufferSRV(
      device, handle, buffer, DXGI_FORMAT_R32_TYPELESS,
      {.FirstElement = offset / 4, .NumElements = size / 4, .Flags = D3D12_BUFFER_SRV_FLAG_RAW});
}

// The same conversion from bytes to words applies here. The buffer must have been created with the
// flag that allows unordered access.
void CreateBufferRawUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, u32 size, u64 offset) {
  CreateBufferUAV(
      device, handle, buffer, DXGI_FORMAT_R32_TYPELESS,
      {.FirstElement = offset / 4, .NumElements = size / 4, .Flags = D3D12_BUFFER_UAV_FLAG_RAW});
}

// Position and count are in elements of the format, not in bytes: with a 4-byte format, first
// element 16 starts at byte 64.
void CreateBufferTypedSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, u32 element_count,
                          u64 first_element) {
  CreateBufferSRV(device, handle, buffer, format, {first_element, element_count});
}

void CreateBufferTypedUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, u32 element_count,
                          u64 first_element) {
  CreateBufferUAV(device, handle, buffer, format, {first_element, element_count});
}

}  // namespace qel::ui::d3d12::util
