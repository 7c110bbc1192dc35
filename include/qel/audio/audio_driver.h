#pragma once

#include <qel/types.h>

namespace qel::memory {
class Memory;
}

namespace qel::audio {

// A frame is what a client submits at a time: big-endian floats, one channel after another, in the
// order front left, front right, centre, LFE, surround left, surround right.
inline constexpr u32 kFrameChannels = 6;
inline constexpr u32 kFrameSamplesPerChannel = 256;
inline constexpr u32 kSampleRate = 48000;

// Plays the frames of one client, and releases the client's semaphore once for each.
class AudioDriver {
 public:
  explicit AudioDriver(memory::Memory* memory) : memory_(memory) {}
  virtual ~AudioDriver() = default;
  AudioDriver(const AudioDriver&) = delete;
  AudioDriver& operator=(const AudioDriver&) = delete;

  // Copies the frame at this guest address.
  virtual void SubmitFrame(u32 frame_address) = 0;

 protected:
  memory::Memory* const memory_;
};

}  // namespace qel::audio
