#pragma once

#include <SDL3/SDL.h>

#include <expected>
#include <string>

namespace qel::audio::sdl {

struct OutputDevice {
  SDL_AudioDeviceID id = 0;
  SDL_AudioSpec spec;
};

// The default playback device, which clients join with streams. It is opened by the first call, and
// stays open until the program ends: opening or closing it takes 0.1 s, and SDL can wait forever
// when it closes a device that is suspended or whose server has ended. The error names the call
// that failed; the next call tries again.
std::expected<OutputDevice, std::string> OpenOutputDevice();

}  // namespace qel::audio::sdl
