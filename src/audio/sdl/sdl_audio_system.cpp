#include <qel/audio/sdl/sdl_audio_system.h>
#include <qel/logging.h>
#include <qel/status.h>

#include <optional>
#include <string>

#include "audio/sdl/sdl_audio_driver.h"

namespace qel::audio::sdl {
namespace {

// Returns SDL's error text if the default device cannot be opened.
std::optional<std::string> ProbeDevice() {
  if (!InitAudioSubsystem()) return SDL_GetError();
  std::optional<std::string> error;
  if (const auto device = SDL_OpenAudioDevice(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr)) {
    SDL_CloseAudioDevice(device);
  } else {
    error = SDL_GetError();
  }
  QuitAudioSubsystem();
  return error;
}

}  // namespace

std::unique_ptr<AudioSystem> SDLAudioSystem::Create(runtime::FunctionDispatcher* dispatcher) {
  return std::make_unique<SDLAudioSystem>(dispatcher);
}

std::unique_ptr<AudioSystem> SDLAudioSystem::CreateWithSilentFallback(
    runtime::FunctionDispatcher* dispatcher) {
  if (const auto error = ProbeDevice()) {
    QEL_LOG_WARN(log::apu, "No sound device could be opened ({}); running without sound", *error);
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
  }
  return Create(dispatcher);
}

X_STATUS SDLAudioSystem::CreateDriver(size_t, thread::Semaphore* semaphore,
                                      AudioDriver** out_driver) {
  auto driver = std::make_unique<SDLAudioDriver>(memory(), semaphore);
  if (!driver->Initialize()) return status::kUnsuccessful;
  *out_driver = driver.release();
  return status::kSuccess;
}

void SDLAudioSystem::DestroyDriver(AudioDriver* driver) { delete driver; }

}  // namespace qel::audio::sdl
