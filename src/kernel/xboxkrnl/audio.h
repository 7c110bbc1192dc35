#pragma once

#include <qel/audio/audio_system.h>
#include <qel/runtime.h>
#include <qel/system/kernel_state.h>

namespace qel::kernel::xboxkrnl {

// Null if the runtime has none, or one of the game's own that lacks clients and the XMA decoder.
inline audio::AudioSystem* GetAudioSystem() {
  return dynamic_cast<audio::AudioSystem*>(system::kernel_state()->emulator()->audio_system());
}

}  // namespace qel::kernel::xboxkrnl
