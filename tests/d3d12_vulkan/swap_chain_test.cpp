#include <SDL3/SDL.h>

#include <chrono>
#include <future>
#include <utility>

#include "captured_log.h"
#include "d3d12_vulkan/device.h"
#include "gpu_device.h"

namespace qel::test {
namespace {

// SDL's offscreen driver gives a headless Vulkan surface, so no display is needed.
struct OffscreenWindow {
  OffscreenWindow() {
    SDL_SetHintWithPriority(SDL_HINT_VIDEO_DRIVER, "offscreen", SDL_HINT_OVERRIDE);
    REQUIRE(SDL_Init(SDL_INIT_VIDEO));
    window = SDL_CreateWindow("", 64, 48, SDL_WINDOW_VULKAN);
    REQUIRE(window);
  }
  ~OffscreenWindow() { SDL_Quit(); }

  SDL_Window* window;
};

struct Presenting : OffscreenWindow, GpuDevice {
  ComPtr<IDXGISwapChain3> CreateSwapChain() {
    ComPtr<IDXGISwapChain1> created;
    REQUIRE(provider().GetDXGIFactory()->CreateSwapChainForHwnd(
                queue(), window, &desc, nullptr, nullptr, created.ReleaseAndGetAddressOf()) ==
            S_OK);
    ComPtr<IDXGISwapChain3> chain;
    REQUIRE(created->QueryInterface(IID_PPV_ARGS(&chain)) == S_OK);
    return chain;
  }

  const DXGI_SWAP_CHAIN_DESC1 desc = {.Width = 64,
                                      .Height = 48,
                                      .Format = DXGI_FORMAT_B8G8R8A8_UNORM,
                                      .SampleDesc = {1},
                                      .BufferCount = 3,
                                      .Scaling = DXGI_SCALING_NONE};
};

TEST_CASE_METHOD(
    Presenting,
    "a swap chain rotates and resizes its buffers, from any thread, until the device is lost") {
  const ComPtr<IDXGISwapChain3> chain = CreateSwapChain();
  for (u32 frame = 0; frame < 10; ++frame) {
    CHECK(chain->GetCurrentBackBufferIndex() == frame % 3);
    CHECK(std::async(std::launch::async, [&] { return chain->Present(0, 0); }).get() == S_OK);
  }

  REQUIRE(chain->ResizeBuffers(0, 100, 20, DXGI_FORMAT_UNKNOWN,
                               DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING) == S_OK);
  ComPtr<ID3D12Resource> buffer;
  CHECK(FAILED(chain->GetBuffer(3, IID_PPV_ARGS(&buffer))));
  REQUIRE(chain->GetBuffer(2, IID_PPV_ARGS(&buffer)) == S_OK);
  CHECK(buffer->GetDesc().Width == 100);
  CHECK(buffer->GetDesc().Format == desc.Format);
  CHECK(chain->Present(0, DXGI_PRESENT_ALLOW_TEARING) == S_OK);

  const LayerSwitches switches("lose_device");
  CHECK(chain->Present(0, 0) == DXGI_ERROR_DEVICE_REMOVED);
}

// Lets the layer's Vulkan functions answer as another driver, or a window in trouble, would.
struct AlteredDriver : Presenting {
  AlteredDriver() {
    real = vk;
    chains = lost_surfaces = 0;
    is_always_suboptimal = false;
    vk.CreateSwapchainKHR = [](auto... arguments) {
      ++chains;
      return real.CreateSwapchainKHR(arguments...);
    };
    vk.AcquireNextImageKHR = [](auto... arguments) {
      return lost_surfaces ? VK_ERROR_SURFACE_LOST_KHR : real.AcquireNextImageKHR(arguments...);
    };
    vk.DestroySurfaceKHR = [](auto... arguments) {
      if (lost_surfaces) --lost_surfaces;
      real.DestroySurfaceKHR(arguments...);
    };
    vk.QueuePresentKHR = [](auto... arguments) {
      const VkResult result = real.QueuePresentKHR(arguments...);
      return result == VK_SUCCESS && is_always_suboptimal ? VK_SUBOPTIMAL_KHR : result;
    };
  }

  d3d12_vulkan::VulkanApi& vk = const_cast<d3d12_vulkan::VulkanApi&>(
      static_cast<d3d12_vulkan::Device*>(device())->logical().vk());
  static inline d3d12_vulkan::VulkanApi real;
  static inline int chains;
  static inline int lost_surfaces;  // The present one and those that follow it.
  static inline bool is_always_suboptimal;
};

TEST_CASE_METHOD(AlteredDriver, "a lost surface is made again, and one that stays lost logs once") {
  const ComPtr<IDXGISwapChain3> chain = CreateSwapChain();
  lost_surfaces = 1;
  CHECK(chain->Present(0, 0) == S_OK);

  const CapturedLog log;
  lost_surfaces = 100;
  for (int frame = 0; frame < 5; ++frame) CHECK(FAILED(chain->Present(0, 0)));
  CHECK(log.Messages().size() == 1);
  lost_surfaces = 0;
  CHECK(chain->Present(0, 0) == S_OK);
}

TEST_CASE_METHOD(AlteredDriver, "a suboptimal chain is replaced once for each size") {
  const ComPtr<IDXGISwapChain3> chain = CreateSwapChain();
  is_always_suboptimal = true;
  for (const int expected : {2, 4}) {
    for (int frame = 0; frame < 5; ++frame) CHECK(chain->Present(0, 0) == S_OK);
    CHECK(chains == expected);
    REQUIRE(chain->ResizeBuffers(0, 100, 20, DXGI_FORMAT_UNKNOWN, 0) == S_OK);
  }
}

TEST_CASE_METHOD(OffscreenWindow,
                 "a display is an output whose vblank comes 60 times a second if it has no rate") {
  ComPtr<IDXGIAdapter> adapter;
  REQUIRE(ui::d3d12::D3D12Provider::CreateDXGIFactory1()->EnumAdapters(
              0, adapter.ReleaseAndGetAddressOf()) == S_OK);
  ComPtr<IDXGIOutput> output;
  CHECK(adapter->EnumOutputs(1, output.ReleaseAndGetAddressOf()) == DXGI_ERROR_NOT_FOUND);
  REQUIRE(adapter->EnumOutputs(0, output.ReleaseAndGetAddressOf()) == S_OK);
  DXGI_OUTPUT_DESC desc;
  REQUIRE(output->GetDesc(&desc) == S_OK);
  CHECK(desc.Monitor == SDL_GetDisplayForWindow(window));

  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 4; ++i) CHECK(output->WaitForVBlank() == S_OK);
  CHECK(std::chrono::steady_clock::now() - start >= std::chrono::milliseconds(49));
}

}  // namespace
}  // namespace qel::test
