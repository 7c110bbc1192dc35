/*
 * Fills in Direct3D 12 descriptions that would otherwise be spelled out at their point of use, and
 * declares helpers that create root signatures, compute pipelines and buffer views. The inline
 * helpers only build values: they call no device, check no arguments and leave unnamed fields
 * zero. Some results hold pointers to the caller's data, which must stay alive until the API has
 * consumed the description.
 */
#pragma once

#include <qel/ui/d3d12/d3d12_provider.h>

#include <span>

namespace qel::ui::d3d12::util {

// Only the type is given. The zero page property and memory pool are the UNKNOWN values that
// Direct3D requires for heap types other than CUSTOM.
inline constexpr D3D12_HEAP_PROPERTIES kHeapPropertiesDefault = {D3D12_HEAP_TYPE_DEFAULT};
inline constexpr D3D12_HEAP_PROPERTIES kHeapPropertiesUpload = {D3D12_HEAP_TYPE_UPLOAD};
inline constexpr D3D12_HEAP_PROPERTIES kHeapPropertiesReadback = {D3D12_HEAP_TYPE_READBACK};

constexpr D3D12_RESOURCE_DESC BufferDesc(u64 size,
                                         D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE) {
  // Direct3D accepts a buffer only with these fixed values and the UNKNOWN format that the omitted
  // field gives. The width is the size in bytes.
  return {.Dimension = D3D12_RESOURCE_DIMENSION_BUFFER,
          .Width = size,
          .Height = 1,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .SampleDesc = {.Count = 1},
          .Layout = D3D12_TEXTURE_LAYOUT_ROW_MAJOR,
          .Flags = flags};
}

// One mip level, one layer.
constexpr D3D12_RESOURCE_DESC Texture2DDesc(DXGI_FORMAT format, u32 width, u32 height,
                                            D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE,
                                            u32 samples = 1) {
  // The omitted layout is UNKNOWN, which lets the driver choose the texel order. One mip level is
  // explicit because 0 would request a full chain.
  return {.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
          .Width = width,
          .Height = height,
          .DepthOrArraySize = 1,
          .MipLevels = 1,
          .Format = format,
          .SampleDesc = {.Count = samples},
          .Flags = flags};
}

constexpr D3D12_RESOURCE_BARRIER TransitionBarrier(ID3D12Resource* resource,
                                                   D3D12_RESOURCE_STATES before,
                                                   D3D12_RESOURCE_STATES after) {
  // Covers all subresources at once, so they must all be in the before state. The two states must
  // differ.
  return {.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION,
          .Transition = {resource, D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES, before, after}};
}

constexpr D3D12_SHADER_BYTECODE Bytecode(std::span<const u32> words) {
  // The length is in bytes: 4 words give 16. The words are referenced, not copied.
  return {words.data(), words.size_bytes()};
}

// Root parameters in register space 0. A table points to its range, which must outlive it.
constexpr D3D12_ROOT_PARAMETER RootTable(
    const D3D12_DESCRIPTOR_RANGE& range,
    D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
          .DescriptorTable = {1, &range},
          .ShaderVisibility = visibility};
}
// A const reference would also bind to a temporary range and leave the parameter with a dangling
// pointer. This overload turns such a call into a compile error.
void RootTable(D3D12_DESCRIPTOR_RANGE&&, D3D12_SHADER_VISIBILITY = {}) = delete;
constexpr D3D12_ROOT_PARAMETER RootConstants(
    u32 shader_register, u32 count,
    D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  // The count is in 32-bit values, not bytes, so a float4 takes 4. These count towards the root
  // signature's limit of 64.
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
          .Constants = {shader_register, 0, count},
          .ShaderVisibility = visibility};
}
constexpr D3D12_ROOT_PARAMETER RootCBV(
    u32 shader_register, D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
          .Descriptor = {shader_register, 0},
          .ShaderVisibility = visibility};
}

// A static sampler in register s0 that clamps its coordinates and reads only the first mip level.
constexpr D3D12_STATIC_SAMPLER_DESC ClampSampler(
    D3D12_FILTER filter, D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL) {
  // The omitted MinLOD and MaxLOD are both 0, which holds sampling to the first mip level.
  return {.Filter = filter,
          .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .MaxAnisotropy = 1,
          .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
          .BorderColor = D3D12_STATIC_BORDER_COLOR_OPAQUE_BLACK,
          .ShaderVisibility = visibility};
}

// Both return null on failure, which the caller reports.
ComPtr<ID3D12RootSignature> CreateRootSignature(const D3D12Provider& provider,
                                                const D3D12_ROOT_SIGNATURE_DESC& desc);
ComPtr<ID3D12PipelineState> CreateComputePipeline(ID3D12Device* device, const void* bytecode,
                                                  size_t size, ID3D12RootSignature* root_signature);

// A raw view's size and offset are in bytes, and multiples of 16. A null buffer makes a null view.
void CreateBufferRawSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, u32 size, u64 offset = 0);
void CreateBufferRawUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                        ID3D12Resource* buffer, u32 size, u64 offset = 0);
// Typed views count in elements of the format, not bytes: with a 4-byte format, first element 4
// starts at byte 16.
void CreateBufferTypedSRV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, u32 element_count,
                          u64 first_element = 0);
void CreateBufferTypedUAV(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                          ID3D12Resource* buffer, DXGI_FORMAT format, u32 element_count,
                          u64 first_element = 0);

}  // namespace qel::ui::d3d12::util
