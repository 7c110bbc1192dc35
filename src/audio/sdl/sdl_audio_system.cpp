/*
 * Creates the audio system that gives each client its own SDLAudioDriver, all of them on the one
 * device from OpenOutputDevice. A driver belongs to the caller from a successful CreateDriver
 * until DestroyDriver deletes it.
 */
#include <qel/audio/sdl/sdl_audio_system.h>
#include <qel/logging.h>
#include <qel/status.h>

#include "audio/sdl/sdl_audio_driver.h"
#include "audio/sdl/sdl_output_device.h"

namespace qel::audio::sdl {

std::unique_ptr<AudioSystem> SDLAudioSystem::Create(runtime::FunctionDispatcher* dispatcher) {
  return std::make_unique<SDLAudioSystem>(dispatcher);
}

std::unique_ptr<AudioSystem> SDLAudioSystem::CreateWithSilentFallback(
    runtime::FunctionDispatcher* dispatcher) {
  if (const auto device = OpenOutputDevice(); !device) {
    QEL_LOG_WARN(log::apu, "No sound device could be opened ({}); running without sound",
                 device.error());
    // A failed opening is not remembered, so the next call starts SDL again, now with its dummy
    // driver. The override priority outranks the driver list that is set there as a default.
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
  }
  return Create(dispatcher);
}

X_STATUS SDLAudioSystem::CreateDriver(size_t, thread::Semaphore* semaphore,
                                      AudioDriver** out_driver) {
  auto driver = std::make_unique<SDLAudioDriver>(memory(), semaphore);
  // The unique_ptr deletes the driver here, and out_driver stays as it was.
  if (!driver->Initialize()) return status::kUnsuccessful;
  *out_driver = driver.release();
  return status::kSuccess;
}

void SDLAudioSystem::DestroyDriver(AudioDriver* driver) { delete driver; }

}  // namespace qel::audio::sdl
