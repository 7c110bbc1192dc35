/*
 * Declares what a caller needs to turn on validation, to learn why a device was removed and to
 * turn shader bytecode into text. Validation and removal data have to be enabled before the device
 * is created, and removal data is read back after the device is lost. For DXIL text from DXBC, the
 * steps feed each other: IDxbcConverter yields raw bytes, IDxcUtils wraps them in a blob, and
 * IDxcCompiler disassembles that blob.
 */
#pragma once

// Debugging interfaces. The layer implements ID3D12Debug and ID3D12InfoQueue, on Vulkan's
// validation layer. It refuses the others, and no disassembler library exists on this platform;
// callers treat all of them as optional.

#include <qel/d3d12/d3d12.h>

// Validation.

enum D3D12_MESSAGE_SEVERITY : uint32_t {
  D3D12_MESSAGE_SEVERITY_CORRUPTION = 0,
  D3D12_MESSAGE_SEVERITY_ERROR = 1,
  D3D12_MESSAGE_SEVERITY_WARNING = 2,
  D3D12_MESSAGE_SEVERITY_INFO = 3,
};

// Names no values, but the fixed underlying type lets any 32-bit message number be cast to it.
enum D3D12_MESSAGE_ID : uint32_t {};

struct D3D12_INFO_QUEUE_FILTER_DESC {
  uint32_t NumSeverities;
  const D3D12_MESSAGE_SEVERITY* pSeverityList;
  uint32_t NumIDs;
  const D3D12_MESSAGE_ID* pIDList;
};

struct D3D12_INFO_QUEUE_FILTER {
  D3D12_INFO_QUEUE_FILTER_DESC DenyList;
};

struct ID3D12Debug : IUnknown {
  // The id is the interface's own name, unlike the converter's further down, which is a GUID in
  // text form.
  static constexpr IID kIid{"ID3D12Debug"};
  // Applies to factories and devices created afterwards.
  virtual void EnableDebugLayer() = 0;
};

struct ID3D12InfoQueue : IUnknown {
  static constexpr IID kIid{"ID3D12InfoQueue"};
  virtual HRESULT PushStorageFilter(const D3D12_INFO_QUEUE_FILTER* filter) = 0;
  virtual HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, BOOL enable) = 0;
};

enum DXGI_INFO_QUEUE_MESSAGE_SEVERITY : uint32_t {
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_CORRUPTION = 0,
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_ERROR = 1,
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_WARNING = 2,
};

inline constexpr IID DXGI_DEBUG_ALL{"DXGI_DEBUG_ALL"};
inline constexpr uint32_t DXGI_DEBUG_RLO_ALL = 7;

struct IDXGIInfoQueue : IUnknown {
  static constexpr IID kIid{"IDXGIInfoQueue"};
  virtual HRESULT SetBreakOnSeverity(const IID& producer, DXGI_INFO_QUEUE_MESSAGE_SEVERITY severity,
                                     BOOL enable) = 0;
};

struct IDXGIDebug : IUnknown {
  static constexpr IID kIid{"IDXGIDebug"};
  virtual HRESULT ReportLiveObjects(const IID& producer, uint32_t flags) = 0;
};

// Exists only while a graphics analysis tool is attached.
struct IDXGraphicsAnalysis : IUnknown {
  static constexpr IID kIid{"IDXGraphicsAnalysis"};
};

// Device Removed Extended Data.

enum D3D12_DRED_ENABLEMENT : uint32_t {
  D3D12_DRED_ENABLEMENT_FORCED_ON = 2,
};

enum D3D12_AUTO_BREADCRUMB_OP : uint32_t {};

struct D3D12_AUTO_BREADCRUMB_NODE {
  uint32_t BreadcrumbCount;
  // Points to the number of operations the GPU has completed. With 3 here and a BreadcrumbCount of
  // 5, entries 0 to 2 of pCommandHistory are done and entry 3 is the first suspect; a value equal
  // to the count means that the list finished.
  const uint32_t* pLastBreadcrumbValue;
  const D3D12_AUTO_BREADCRUMB_OP* pCommandHistory;
  // Null ends the chain.
  const D3D12_AUTO_BREADCRUMB_NODE* pNext;
};

struct D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT {
  const D3D12_AUTO_BREADCRUMB_NODE* pHeadAutoBreadcrumbNode;
};

struct D3D12_DRED_PAGE_FAULT_OUTPUT {
  D3D12_GPU_VIRTUAL_ADDRESS PageFaultVA;
};

struct ID3D12DeviceRemovedExtendedDataSettings : IUnknown {
  static constexpr IID kIid{"ID3D12DeviceRemovedExtendedDataSettings"};
  // Affects devices created afterwards, so call it before creating the device to be watched.
  virtual void SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
  virtual void SetPageFaultEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
};

struct ID3D12DeviceRemovedExtendedData : IUnknown {
  static constexpr IID kIid{"ID3D12DeviceRemovedExtendedData"};
  // Has data to return once the device was removed; check the result before walking the list.
  virtual HRESULT GetAutoBreadcrumbsOutput(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT* output) = 0;
  virtual HRESULT GetPageFaultAllocationOutput(D3D12_DRED_PAGE_FAULT_OUTPUT* output) = 0;
};

// Shader disassemblers.

inline constexpr uint32_t D3D_DISASM_ENABLE_INSTRUCTION_NUMBERING = 0x04;
// Flags are bits to be combined: numbering and offsets together are 0x24.
inline constexpr uint32_t D3D_DISASM_ENABLE_INSTRUCTION_OFFSET = 0x20;

// The class ids go in as the first argument of PFN_DXC_CREATE_INSTANCE, with the wanted
// interface's kIid as the second.
inline constexpr IID CLSID_DxbcConverter{"4900391E-B752-4EDD-A885-6FB76E25ADDB"};
inline constexpr IID CLSID_DxcUtils{"6245D6AF-66E0-48FD-80B4-4D271796748C"};
inline constexpr IID CLSID_DxcCompiler{"73E22D93-E6CE-47F3-B5BF-F0664F39C1B0"};

using IDxcBlob = ID3DBlob;

struct IDxbcConverter : IUnknown {
  static constexpr IID kIid{"5F956ED5-78D1-4B15-8247-F7187614A041"};
  // The caller releases `dxil` with std::free.
  virtual HRESULT Convert(const void* dxbc, uint32_t dxbc_size, const char16_t* options,
                          void** dxil, uint32_t* dxil_size, char16_t** diagnostics) = 0;
};

struct IDxcUtils : IUnknown {
  static constexpr IID kIid{"IDxcUtils"};
  // The blob refers to `data` without copying it, so the bytes must stay alive and unchanged until
  // the blob is released.
  virtual HRESULT CreateBlobFromPinned(const void* data, uint32_t size, uint32_t code_page,
                                       IDxcBlob** blob) = 0;
  // Returns a separate blob, so the caller has both the source and the result to release.
  virtual HRESULT GetBlobAsUtf8(IDxcBlob* blob, IDxcBlob** utf8) = 0;
};

struct IDxcCompiler : IUnknown {
  static constexpr IID kIid{"IDxcCompiler"};
  virtual HRESULT Disassemble(IDxcBlob* program, IDxcBlob** text) = 0;
};

using PFN_D3D_DISASSEMBLE = HRESULT (*)(const void* dxbc, size_t size, uint32_t flags,
                                        const char* comment, ID3DBlob** text);
using PFN_DXC_CREATE_INSTANCE = HRESULT (*)(const IID& clsid, const IID& iid, void** object);
