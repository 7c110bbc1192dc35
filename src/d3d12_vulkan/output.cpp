/*
 * Lists SDL's displays with their refresh periods, and lets an output sleep until the next tick of
 * its display's period.
 */
#include "d3d12_vulkan/output.h"

#include <SDL3/SDL_init.h>
#include <SDL3/SDL_video.h>

#include <thread>

namespace qel::d3d12_vulkan {

std::vector<Display> Display::List() {
  constexpr double kDefaultRate = 60;
  if (!SDL_WasInit(SDL_INIT_VIDEO)) return {};
  int count = 0;
  SDL_DisplayID* ids = SDL_GetDisplays(&count);
  std::vector<Display> displays;
  for (int i = 0; i < count; ++i) {
    const SDL_DisplayMode* mode = SDL_GetCurrentDisplayMode(ids[i]);
    // A missing mode or a rate of 0 counts as 60 Hz, which truncates to 16666666 ns.
    const double rate = mode && mode->refresh_rate > 0 ? mode->refresh_rate : kDefaultRate;
    displays.push_back({ids[i], std::chrono::nanoseconds(i64(1e9 / rate))});
  }
  SDL_free(ids);
  return displays;
}

HRESULT Output::GetDesc(DXGI_OUTPUT_DESC* desc) {
  desc->Monitor = display_.id;
  return S_OK;
}

// The ticks are multiples of the period, so that a late wake-up does not delay the following ones.
HRESULT Output::WaitForVBlank() {
  // With a period of 16 and a time of 50, the remainder 2 gives a wake-up at 64. On an exact
  // multiple it waits one whole period.
  const auto now = std::chrono::steady_clock::now();
  std::this_thread::sleep_until(
      now + (display_.refresh_period - now.time_since_epoch() % display_.refresh_period));
  return S_OK;
}

}  // namespace qel::d3d12_vulkan
