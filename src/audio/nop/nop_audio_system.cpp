/*
 * An audio system without output: it can be created, but it refuses every request for a driver and
 * leaves the out parameter untouched.
 */
#include <qel/audio/nop/nop_audio_system.h>
#include <qel/status.h>

namespace qel::audio::nop {

std::unique_ptr<AudioSystem> NopAudioSystem::Create(runtime::FunctionDispatcher* dispatcher) {
  return std::make_unique<NopAudioSystem>(dispatcher);
}

X_STATUS NopAudioSystem::CreateDriver(size_t, thread::Semaphore*, AudioDriver**) {
  return status::kNotImplemented;
}

}  // namespace qel::audio::nop
