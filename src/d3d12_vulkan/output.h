#pragma once

#include <chrono>
#include <vector>

#include "d3d12_vulkan/com_object.h"

namespace qel::d3d12_vulkan {

struct Display {
  // Empty until SDL's video subsystem has started. Call it on the UI thread.
  static std::vector<Display> List();

  HMONITOR id;
  std::chrono::nanoseconds refresh_period;
};

// Vulkan cannot wait for a display's vblank, so this is a timer at its refresh rate.
class Output final : public ComObject<IDXGIOutput> {
 public:
  explicit Output(const Display& display) : display_(display) {}

  HRESULT GetDesc(DXGI_OUTPUT_DESC* desc) override;
  HRESULT WaitForVBlank() override;

 private:
  const Display display_;
};

}  // namespace qel::d3d12_vulkan
