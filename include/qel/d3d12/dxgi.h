#pragma once

// The part of DXGI that the presenter and the provider use: adapters, outputs and swap chains.
// Implemented in src/d3d12_vulkan.

#include <qel/d3d12/com.h>
#include <qel/d3d12/dxgi_format.h>

struct SDL_Window;

// The window must have been created with SDL_WINDOW_VULKAN.
using HWND = SDL_Window*;
// An SDL_DisplayID; 0 is no monitor.
using HMONITOR = uint32_t;

inline constexpr HRESULT DXGI_ERROR_INVALID_CALL = HRESULT(0x887A0001);
inline constexpr HRESULT DXGI_ERROR_NOT_FOUND = HRESULT(0x887A0002);
inline constexpr HRESULT DXGI_ERROR_UNSUPPORTED = HRESULT(0x887A0004);
inline constexpr HRESULT DXGI_ERROR_DEVICE_REMOVED = HRESULT(0x887A0005);
inline constexpr HRESULT DXGI_ERROR_DEVICE_HUNG = HRESULT(0x887A0006);
inline constexpr HRESULT DXGI_ERROR_DEVICE_RESET = HRESULT(0x887A0007);
inline constexpr HRESULT DXGI_ERROR_DRIVER_INTERNAL_ERROR = HRESULT(0x887A0020);
// A success code of Present: the window has no area, so nothing was shown.
inline constexpr HRESULT DXGI_STATUS_OCCLUDED = 0x087A0001;

inline constexpr uint32_t DXGI_CREATE_FACTORY_DEBUG = 1;
inline constexpr uint32_t DXGI_ADAPTER_FLAG_SOFTWARE = 2;
inline constexpr uint32_t DXGI_MWA_NO_ALT_ENTER = 2;
inline constexpr uint32_t DXGI_USAGE_RENDER_TARGET_OUTPUT = 0x20;
inline constexpr uint32_t DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING = 0x800;
inline constexpr uint32_t DXGI_PRESENT_RESTART = 4;
inline constexpr uint32_t DXGI_PRESENT_ALLOW_TEARING = 0x200;

enum DXGI_FEATURE : uint32_t {
  DXGI_FEATURE_PRESENT_ALLOW_TEARING = 0,
};

enum DXGI_SCALING : uint32_t {
  DXGI_SCALING_STRETCH = 0,
  DXGI_SCALING_NONE = 1,
};

enum DXGI_SWAP_EFFECT : uint32_t {
  DXGI_SWAP_EFFECT_FLIP_DISCARD = 4,
};

enum DXGI_ALPHA_MODE : uint32_t {
  DXGI_ALPHA_MODE_UNSPECIFIED = 0,
  DXGI_ALPHA_MODE_IGNORE = 3,
};

struct DXGI_ADAPTER_DESC {
  char16_t Description[128];
  uint32_t VendorId;
  uint32_t DeviceId;
};

struct DXGI_ADAPTER_DESC1 : DXGI_ADAPTER_DESC {
  uint32_t Flags;
};

struct DXGI_OUTPUT_DESC {
  HMONITOR Monitor;
};

struct DXGI_SWAP_CHAIN_DESC1 {
  uint32_t Width;
  uint32_t Height;
  DXGI_FORMAT Format;
  BOOL Stereo;
  DXGI_SAMPLE_DESC SampleDesc;
  uint32_t BufferUsage;
  uint32_t BufferCount;
  DXGI_SCALING Scaling;
  DXGI_SWAP_EFFECT SwapEffect;
  DXGI_ALPHA_MODE AlphaMode;
  uint32_t Flags;
};

struct DXGI_SWAP_CHAIN_FULLSCREEN_DESC;

struct IDXGIOutput : IUnknown {
  static constexpr IID kIid{"IDXGIOutput"};
  virtual HRESULT GetDesc(DXGI_OUTPUT_DESC* desc) = 0;
  // Sleeps until the next tick of a timer that runs at the display's refresh rate.
  virtual HRESULT WaitForVBlank() = 0;
};

struct IDXGIAdapter : IUnknown {
  static constexpr IID kIid{"IDXGIAdapter"};
  // One output for each SDL display. Call it on the UI thread.
  virtual HRESULT EnumOutputs(uint32_t index, IDXGIOutput** output) = 0;
  virtual HRESULT GetDesc(DXGI_ADAPTER_DESC* desc) = 0;
};

struct IDXGIAdapter1 : IDXGIAdapter {
  static constexpr IID kIid{"IDXGIAdapter1"};
  virtual HRESULT GetDesc1(DXGI_ADAPTER_DESC1* desc) = 0;
};

struct IDXGISwapChain1 : IUnknown {
  static constexpr IID kIid{"IDXGISwapChain1"};
  // May be called from any thread, and never waits for the UI thread.
  virtual HRESULT Present(uint32_t sync_interval, uint32_t flags) = 0;
  virtual HRESULT GetBuffer(uint32_t index, const IID& iid, void** buffer) = 0;
  // A count of 0 and DXGI_FORMAT_UNKNOWN keep the current values.
  virtual HRESULT ResizeBuffers(uint32_t buffer_count, uint32_t width, uint32_t height,
                                DXGI_FORMAT format, uint32_t flags) = 0;
};

struct IDXGISwapChain3 : IDXGISwapChain1 {
  static constexpr IID kIid{"IDXGISwapChain3"};
  virtual uint32_t GetCurrentBackBufferIndex() = 0;
};

struct IDXGIFactory1 : IUnknown {
  static constexpr IID kIid{"IDXGIFactory1"};
  virtual HRESULT EnumAdapters(uint32_t index, IDXGIAdapter** adapter) = 0;
  virtual HRESULT EnumAdapters1(uint32_t index, IDXGIAdapter1** adapter) = 0;
  virtual HRESULT MakeWindowAssociation(HWND window, uint32_t flags) = 0;
  virtual BOOL IsCurrent() = 0;
};

struct IDXGIFactory2 : IDXGIFactory1 {
  static constexpr IID kIid{"IDXGIFactory2"};
  // `queue` is the ID3D12CommandQueue that draws to the buffers. Call it on the UI thread.
  virtual HRESULT CreateSwapChainForHwnd(IUnknown* queue, HWND window,
                                         const DXGI_SWAP_CHAIN_DESC1* desc,
                                         const DXGI_SWAP_CHAIN_FULLSCREEN_DESC* fullscreen_desc,
                                         IDXGIOutput* restrict_to_output,
                                         IDXGISwapChain1** swap_chain) = 0;
};

struct IDXGIFactory5 : IDXGIFactory2 {
  static constexpr IID kIid{"IDXGIFactory5"};
  // `data` is a BOOL.
  virtual HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* data, uint32_t size) = 0;
};

// Entry points, looked up by name in the layer's library.
using PFN_CREATE_DXGI_FACTORY1 = HRESULT (*)(const IID& iid, void** factory);
using PFN_CREATE_DXGI_FACTORY2 = HRESULT (*)(uint32_t flags, const IID& iid, void** factory);
using PFN_DXGI_GET_DEBUG_INTERFACE1 = HRESULT (*)(uint32_t flags, const IID& iid, void** debug);
