#pragma once

#include <qel/audio/audio_system.h>

namespace qel::audio::sdl {

// Plays each client through an SDL stream on the default playback device.
class SDLAudioSystem final : public AudioSystem {
 public:
  static std::unique_ptr<AudioSystem> Create(runtime::FunctionDispatcher* dispatcher);
  // Tries the device first. If there is none, it switches SDL to its dummy driver, which consumes
  // frames in real time, because a game may not start when its client is refused.
  static std::unique_ptr<AudioSystem> CreateWithSilentFallback(
      runtime::FunctionDispatcher* dispatcher);

  explicit SDLAudioSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}
  ~SDLAudioSystem() override { Shutdown(); }

 private:
  X_STATUS CreateDriver(size_t index, thread::Semaphore* semaphore,
                        AudioDriver** out_driver) override;
  void DestroyDriver(AudioDriver* driver) override;
};

}  // namespace qel::audio::sdl
