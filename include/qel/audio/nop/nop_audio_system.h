#pragma once

#include <qel/audio/audio_system.h>

namespace qel::audio::nop {

// Refuses every render client, so the game runs silently. XMA decoding still works.
class NopAudioSystem final : public AudioSystem {
 public:
  static std::unique_ptr<AudioSystem> Create(runtime::FunctionDispatcher* dispatcher);

  explicit NopAudioSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}
  ~NopAudioSystem() override { Shutdown(); }

 private:
  X_STATUS CreateDriver(size_t index, thread::Semaphore* semaphore,
                        AudioDriver** out_driver) override;
  void DestroyDriver(AudioDriver*) override {}
};

}  // namespace qel::audio::nop
