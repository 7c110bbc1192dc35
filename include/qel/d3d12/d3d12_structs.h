/*
 * Defines the plain structs through which a caller describes heaps, resources, views, root
 * signatures, pipelines and command arguments to Direct3D 12. None has a constructor or a default
 * value, so a caller zeroes one with `= {}` before it sets fields; a few fields, such as
 * SampleMask, have no useful zero. Pointers are raw and own nothing: an array travels as a pointer
 * beside its element count, and must live as long as the call that reads it. Where a struct holds
 * a union, the enum or format ahead of it tells which member is valid. Some layouts are pinned by
 * the assertions at the end, so adding or reordering fields can break the build.
 */
#pragma once

// Structures of Direct3D 12. Include d3d12.h.

#include <qel/d3d12/d3d12_enums.h>
#include <qel/d3d12/dxgi_format.h>

// The structs below hold just pointers to these, so the interfaces can be defined after this
// header.
struct ID3D12Resource;
struct ID3D12RootSignature;

using D3D12_GPU_VIRTUAL_ADDRESS = uint64_t;

// Device and queue.

struct D3D12_FEATURE_DATA_D3D12_OPTIONS {
  D3D12_TILED_RESOURCES_TIER TiledResourcesTier;
  D3D12_RESOURCE_BINDING_TIER ResourceBindingTier;
  BOOL PSSpecifiedStencilRefSupported;
  BOOL ROVsSupported;
  // Not in Direct3D. Without it, D24_UNORM_S8_UINT stores rasterized depth as 32-bit floats.
  BOOL ExactD24S8Supported;
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS2 {
  D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER ProgrammableSamplePositionsTier;
};

// Only the success of this query matters: it shows that D3D12_HEAP_FLAG_CREATE_NOT_ZEROED is known.
struct D3D12_FEATURE_DATA_D3D12_OPTIONS7 {};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS8 {
  BOOL UnalignedBlockTexturesSupported;
};

struct D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT {
  uint32_t MaxGPUVirtualAddressBitsPerResource;
};

// A query that runs both ways: the caller fills in Format, SampleCount and Flags, and the answer
// comes back in NumQualityLevels, where 0 means the combination is unsupported.
struct D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS {
  DXGI_FORMAT Format;
  uint32_t SampleCount;
  D3D12_MULTISAMPLE_QUALITY_LEVEL_FLAGS Flags;
  uint32_t NumQualityLevels;
};

struct D3D12_COMMAND_QUEUE_DESC {
  D3D12_COMMAND_LIST_TYPE Type;
  int32_t Priority;
  D3D12_COMMAND_QUEUE_FLAGS Flags;
  uint32_t NodeMask;
};

struct D3D12_QUERY_HEAP_DESC {
  D3D12_QUERY_HEAP_TYPE Type;
  uint32_t Count;
  uint32_t NodeMask;
};

// Resources.

struct D3D12_HEAP_PROPERTIES {
  D3D12_HEAP_TYPE Type;
  // This and MemoryPoolPreference stay UNKNOWN unless Type is CUSTOM; the other heap types imply
  // both.
  D3D12_CPU_PAGE_PROPERTY CPUPageProperty;
  D3D12_MEMORY_POOL MemoryPoolPreference;
  uint32_t CreationNodeMask;
  uint32_t VisibleNodeMask;
};

struct D3D12_HEAP_DESC {
  uint64_t SizeInBytes;
  D3D12_HEAP_PROPERTIES Properties;
  // 0 stands for the default of 64 KB; a heap for multisampled textures needs 4 MB.
  uint64_t Alignment;
  D3D12_HEAP_FLAGS Flags;
};

struct D3D12_RESOURCE_DESC {
  D3D12_RESOURCE_DIMENSION Dimension;
  uint64_t Alignment;
  // 64 bits wide because a buffer gives its size in bytes here, with Height, DepthOrArraySize and
  // MipLevels all 1.
  uint64_t Width;
  uint32_t Height;
  // Depth for a 3D texture, otherwise the number of array slices; a cube map counts its six faces
  // as slices.
  uint16_t DepthOrArraySize;
  // 0 asks for the full chain: a 256x256 texture gets 9 levels, from 256 down to 1.
  uint16_t MipLevels;
  DXGI_FORMAT Format;
  DXGI_SAMPLE_DESC SampleDesc;
  D3D12_TEXTURE_LAYOUT Layout;
  D3D12_RESOURCE_FLAGS Flags;
};

struct D3D12_RESOURCE_ALLOCATION_INFO {
  uint64_t SizeInBytes;
  uint64_t Alignment;
};

struct D3D12_DEPTH_STENCIL_VALUE {
  float Depth;
  uint8_t Stencil;
};

struct D3D12_CLEAR_VALUE {
  DXGI_FORMAT Format;
  // Format decides which member counts. They share storage, with Depth lying over Color[0], so
  // write just one of them.
  union {
    float Color[4];
    D3D12_DEPTH_STENCIL_VALUE DepthStencil;
  };
};

// Half-open: End is one past the last byte. Equal values make an empty range, which tells Map that
// the CPU will read nothing, whereas a null range pointer stands for the whole subresource.
struct D3D12_RANGE {
  size_t Begin;
  size_t End;
};

struct D3D12_SUBRESOURCE_FOOTPRINT {
  DXGI_FORMAT Format;
  uint32_t Width;
  uint32_t Height;
  uint32_t Depth;
  // Must be a multiple of 256 bytes: a row of 100 texels of 4 bytes fills 400 bytes, so its pitch
  // is 512.
  uint32_t RowPitch;
};

struct D3D12_PLACED_SUBRESOURCE_FOOTPRINT {
  uint64_t Offset;
  D3D12_SUBRESOURCE_FOOTPRINT Footprint;
};

// X, Y and Z count tiles, not texels.
struct D3D12_TILED_RESOURCE_COORDINATE {
  uint32_t X;
  uint32_t Y;
  uint32_t Z;
  uint32_t Subresource;
};

struct D3D12_TILE_REGION_SIZE {
  uint32_t NumTiles;
  // When true, NumTiles must equal Width * Height * Depth, so a box of 4x2x1 needs 8. When false,
  // the three are ignored and NumTiles tiles are taken in order from the start coordinate.
  BOOL UseBox;
  uint32_t Width;
  uint16_t Height;
  uint16_t Depth;
};

// Descriptors.

struct D3D12_CPU_DESCRIPTOR_HANDLE {
  // Advance it by index times the device's increment for that heap type: with an increment of 32,
  // descriptor 3 is at ptr + 96. The increment varies between devices, so never hard-code it.
  size_t ptr;
};

struct D3D12_GPU_DESCRIPTOR_HANDLE {
  uint64_t ptr;
};

struct D3D12_DESCRIPTOR_HEAP_DESC {
  D3D12_DESCRIPTOR_HEAP_TYPE Type;
  uint32_t NumDescriptors;
  D3D12_DESCRIPTOR_HEAP_FLAGS Flags;
  uint32_t NodeMask;
};

struct D3D12_BUFFER_SRV {
  // Counted in elements, not bytes: with a stride of 16, element 4 starts at byte 64.
  uint64_t FirstElement;
  uint32_t NumElements;
  // Nonzero for a structured buffer, whose Format is then UNKNOWN; 0 for typed and raw buffers.
  uint32_t StructureByteStride;
  D3D12_BUFFER_SRV_FLAGS Flags;
};

struct D3D12_TEX2D_SRV {
  uint32_t MostDetailedMip;
  // UINT32_MAX takes every level from MostDetailedMip down.
  uint32_t MipLevels;
  uint32_t PlaneSlice;
  float ResourceMinLODClamp;
};

struct D3D12_TEX2D_ARRAY_SRV {
  uint32_t MostDetailedMip;
  uint32_t MipLevels;
  uint32_t FirstArraySlice;
  uint32_t ArraySize;
  uint32_t PlaneSlice;
  float ResourceMinLODClamp;
};

struct D3D12_TEX3D_SRV {
  uint32_t MostDetailedMip;
  uint32_t MipLevels;
  float ResourceMinLODClamp;
};

using D3D12_TEXCUBE_SRV = D3D12_TEX3D_SRV;

struct D3D12_SHADER_RESOURCE_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_SRV_DIMENSION ViewDimension;
  // Zero is not the identity; set D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING to read the channels in
  // their own order.
  uint32_t Shader4ComponentMapping;
  union {
    D3D12_BUFFER_SRV Buffer;
    D3D12_TEX2D_SRV Texture2D;
    D3D12_TEX2D_ARRAY_SRV Texture2DArray;
    D3D12_TEX3D_SRV Texture3D;
    D3D12_TEXCUBE_SRV TextureCube;
  };
};

struct D3D12_BUFFER_UAV {
  uint64_t FirstElement;
  uint32_t NumElements;
  uint32_t StructureByteStride;
  // In bytes, unlike FirstElement, and a multiple of 4096.
  uint64_t CounterOffsetInBytes;
  D3D12_BUFFER_UAV_FLAGS Flags;
};

struct D3D12_TEX2D_UAV {
  uint32_t MipSlice;
  uint32_t PlaneSlice;
};

struct D3D12_UNORDERED_ACCESS_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_UAV_DIMENSION ViewDimension;
  union {
    D3D12_BUFFER_UAV Buffer;
    D3D12_TEX2D_UAV Texture2D;
  };
};

struct D3D12_TEX2D_RTV {
  uint32_t MipSlice;
  uint32_t PlaneSlice;
};

struct D3D12_RENDER_TARGET_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_RTV_DIMENSION ViewDimension;
  D3D12_TEX2D_RTV Texture2D;
};

struct D3D12_TEX2D_DSV {
  uint32_t MipSlice;
};

struct D3D12_DEPTH_STENCIL_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_DSV_DIMENSION ViewDimension;
  D3D12_DSV_FLAGS Flags;
  D3D12_TEX2D_DSV Texture2D;
};

struct D3D12_SAMPLER_DESC {
  D3D12_FILTER Filter;
  D3D12_TEXTURE_ADDRESS_MODE AddressU;
  D3D12_TEXTURE_ADDRESS_MODE AddressV;
  D3D12_TEXTURE_ADDRESS_MODE AddressW;
  float MipLODBias;
  uint32_t MaxAnisotropy;
  D3D12_COMPARISON_FUNC ComparisonFunc;
  // Free values here, while a static sampler has to pick one of the fixed colors of
  // D3D12_STATIC_BORDER_COLOR.
  float BorderColor[4];
  float MinLOD;
  float MaxLOD;
};

// Root signatures.

// A NumDescriptors of UINT32_MAX is unbounded.
struct D3D12_DESCRIPTOR_RANGE {
  D3D12_DESCRIPTOR_RANGE_TYPE RangeType;
  uint32_t NumDescriptors;
  uint32_t BaseShaderRegister;
  uint32_t RegisterSpace;
  // UINT32_MAX places the range straight after the previous one: behind a range of 4 descriptors
  // at offset 0, it starts at 4. That cannot follow an unbounded range, which has no end.
  uint32_t OffsetInDescriptorsFromTableStart;
};

struct D3D12_ROOT_DESCRIPTOR_TABLE {
  uint32_t NumDescriptorRanges;
  const D3D12_DESCRIPTOR_RANGE* pDescriptorRanges;
};

struct D3D12_ROOT_CONSTANTS {
  uint32_t ShaderRegister;
  uint32_t RegisterSpace;
  // Each value costs one of the 64 DWORDs of a root signature; a table also costs one and a root
  // descriptor two. So 16 constants, 2 descriptors and 4 tables take 24.
  uint32_t Num32BitValues;
};

struct D3D12_ROOT_DESCRIPTOR {
  uint32_t ShaderRegister;
  uint32_t RegisterSpace;
};

struct D3D12_ROOT_PARAMETER {
  D3D12_ROOT_PARAMETER_TYPE ParameterType;
  union {
    D3D12_ROOT_DESCRIPTOR_TABLE DescriptorTable;
    D3D12_ROOT_CONSTANTS Constants;
    D3D12_ROOT_DESCRIPTOR Descriptor;
  };
  D3D12_SHADER_VISIBILITY ShaderVisibility;
};

struct D3D12_STATIC_SAMPLER_DESC {
  D3D12_FILTER Filter;
  D3D12_TEXTURE_ADDRESS_MODE AddressU;
  D3D12_TEXTURE_ADDRESS_MODE AddressV;
  D3D12_TEXTURE_ADDRESS_MODE AddressW;
  float MipLODBias;
  uint32_t MaxAnisotropy;
  D3D12_COMPARISON_FUNC ComparisonFunc;
  D3D12_STATIC_BORDER_COLOR BorderColor;
  float MinLOD;
  float MaxLOD;
  uint32_t ShaderRegister;
  uint32_t RegisterSpace;
  D3D12_SHADER_VISIBILITY ShaderVisibility;
};

struct D3D12_ROOT_SIGNATURE_DESC {
  uint32_t NumParameters;
  const D3D12_ROOT_PARAMETER* pParameters;
  uint32_t NumStaticSamplers;
  const D3D12_STATIC_SAMPLER_DESC* pStaticSamplers;
  D3D12_ROOT_SIGNATURE_FLAGS Flags;
};

// Pipelines.

// A DXBC container, or the SPIR-V of a built-in GLSL shader.
struct D3D12_SHADER_BYTECODE {
  const void* pShaderBytecode;
  // A stage that the pipeline does not use has a null pointer and a length of 0.
  size_t BytecodeLength;
};

struct D3D12_RENDER_TARGET_BLEND_DESC {
  BOOL BlendEnable;
  BOOL LogicOpEnable;
  D3D12_BLEND SrcBlend;
  D3D12_BLEND DestBlend;
  D3D12_BLEND_OP BlendOp;
  D3D12_BLEND SrcBlendAlpha;
  D3D12_BLEND DestBlendAlpha;
  D3D12_BLEND_OP BlendOpAlpha;
  D3D12_LOGIC_OP LogicOp;
  uint8_t RenderTargetWriteMask;
};

struct D3D12_BLEND_DESC {
  BOOL AlphaToCoverageEnable;
  // When false, RenderTarget[0] applies to all targets and the other entries are ignored.
  BOOL IndependentBlendEnable;
  D3D12_RENDER_TARGET_BLEND_DESC RenderTarget[D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT];
};

struct D3D12_RASTERIZER_DESC {
  D3D12_FILL_MODE FillMode;
  D3D12_CULL_MODE CullMode;
  BOOL FrontCounterClockwise;
  int32_t DepthBias;
  float DepthBiasClamp;
  float SlopeScaledDepthBias;
  BOOL DepthClipEnable;
  BOOL MultisampleEnable;
  BOOL AntialiasedLineEnable;
  uint32_t ForcedSampleCount;
  D3D12_CONSERVATIVE_RASTERIZATION_MODE ConservativeRaster;
};

struct D3D12_DEPTH_STENCILOP_DESC {
  D3D12_STENCIL_OP StencilFailOp;
  D3D12_STENCIL_OP StencilDepthFailOp;
  D3D12_STENCIL_OP StencilPassOp;
  D3D12_COMPARISON_FUNC StencilFunc;
};

struct D3D12_DEPTH_STENCIL_DESC {
  BOOL DepthEnable;
  D3D12_DEPTH_WRITE_MASK DepthWriteMask;
  D3D12_COMPARISON_FUNC DepthFunc;
  BOOL StencilEnable;
  uint8_t StencilReadMask;
  uint8_t StencilWriteMask;
  D3D12_DEPTH_STENCILOP_DESC FrontFace;
  D3D12_DEPTH_STENCILOP_DESC BackFace;
};

// A GLSL vertex shader reads an element at the location that equals the element's index in the
// layout.
struct D3D12_INPUT_ELEMENT_DESC {
  const char* SemanticName;
  uint32_t SemanticIndex;
  DXGI_FORMAT Format;
  uint32_t InputSlot;
  // UINT32_MAX packs the element behind the previous one in its slot, so one after a 12-byte
  // position lands at 12.
  uint32_t AlignedByteOffset;
  D3D12_INPUT_CLASSIFICATION InputSlotClass;
  uint32_t InstanceDataStepRate;
};

struct D3D12_INPUT_LAYOUT_DESC {
  const D3D12_INPUT_ELEMENT_DESC* pInputElementDescs;
  uint32_t NumElements;
};

struct D3D12_GRAPHICS_PIPELINE_STATE_DESC {
  ID3D12RootSignature* pRootSignature;
  D3D12_SHADER_BYTECODE VS;
  D3D12_SHADER_BYTECODE PS;
  D3D12_SHADER_BYTECODE DS;
  D3D12_SHADER_BYTECODE HS;
  D3D12_SHADER_BYTECODE GS;
  D3D12_BLEND_DESC BlendState;
  // A zeroed mask discards every sample and nothing is drawn; UINT32_MAX keeps them all.
  uint32_t SampleMask;
  D3D12_RASTERIZER_DESC RasterizerState;
  D3D12_DEPTH_STENCIL_DESC DepthStencilState;
  D3D12_INPUT_LAYOUT_DESC InputLayout;
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE IBStripCutValue;
  D3D12_PRIMITIVE_TOPOLOGY_TYPE PrimitiveTopologyType;
  uint32_t NumRenderTargets;
  // Entries from NumRenderTargets on must be DXGI_FORMAT_UNKNOWN.
  DXGI_FORMAT RTVFormats[D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT];
  DXGI_FORMAT DSVFormat;
  DXGI_SAMPLE_DESC SampleDesc;
  uint32_t NodeMask;
  D3D12_PIPELINE_STATE_FLAGS Flags;
};

struct D3D12_COMPUTE_PIPELINE_STATE_DESC {
  ID3D12RootSignature* pRootSignature;
  D3D12_SHADER_BYTECODE CS;
  uint32_t NodeMask;
  D3D12_PIPELINE_STATE_FLAGS Flags;
};

// Command arguments.

struct D3D12_RECT {
  int32_t left;
  int32_t top;
  int32_t right;
  int32_t bottom;
};

struct D3D12_BOX {
  uint32_t left;
  uint32_t top;
  uint32_t front;
  uint32_t right;
  uint32_t bottom;
  uint32_t back;
};

struct D3D12_VIEWPORT {
  float TopLeftX;
  float TopLeftY;
  float Width;
  float Height;
  float MinDepth;
  float MaxDepth;
};

// Sixteenths of a pixel from its center, from -8 to 7; an X of 4 is a quarter pixel to the right.
struct D3D12_SAMPLE_POSITION {
  int8_t X;
  int8_t Y;
};

struct D3D12_INDEX_BUFFER_VIEW {
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  uint32_t SizeInBytes;
  DXGI_FORMAT Format;
};

struct D3D12_VERTEX_BUFFER_VIEW {
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  uint32_t SizeInBytes;
  uint32_t StrideInBytes;
};

struct D3D12_TEXTURE_COPY_LOCATION {
  ID3D12Resource* pResource;
  // Selects the union member: a footprint for data laid out in a buffer, an index for a texture.
  D3D12_TEXTURE_COPY_TYPE Type;
  union {
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT PlacedFootprint;
    // Counts mips first, then slices: with 5 mips, mip 2 of slice 1 is 2 + 1 * 5 = 7.
    uint32_t SubresourceIndex;
  };
};

struct D3D12_RESOURCE_TRANSITION_BARRIER {
  ID3D12Resource* pResource;
  // UINT32_MAX transitions all subresources at once.
  uint32_t Subresource;
  D3D12_RESOURCE_STATES StateBefore;
  D3D12_RESOURCE_STATES StateAfter;
};

struct D3D12_RESOURCE_ALIASING_BARRIER {
  ID3D12Resource* pResourceBefore;
  ID3D12Resource* pResourceAfter;
};

struct D3D12_RESOURCE_UAV_BARRIER {
  // Null makes the barrier cover unordered accesses to any resource.
  ID3D12Resource* pResource;
};

struct D3D12_RESOURCE_BARRIER {
  D3D12_RESOURCE_BARRIER_TYPE Type;
  D3D12_RESOURCE_BARRIER_FLAGS Flags;
  union {
    D3D12_RESOURCE_TRANSITION_BARRIER Transition;
    D3D12_RESOURCE_ALIASING_BARRIER Aliasing;
    D3D12_RESOURCE_UAV_BARRIER UAV;
  };
};

// The deferred command list's records embed these.
static_assert(sizeof(D3D12_TEXTURE_COPY_LOCATION) == 48 && sizeof(D3D12_RESOURCE_BARRIER) == 32);
// These consist of 4-byte fields alone, so they have no padding: six fields give 24 bytes, four
// give 16.
static_assert(sizeof(D3D12_BOX) == 24 && sizeof(D3D12_VIEWPORT) == 24 && sizeof(D3D12_RECT) == 16);
static_assert(sizeof(D3D12_INDEX_BUFFER_VIEW) == 16 && sizeof(D3D12_VERTEX_BUFFER_VIEW) == 16);
