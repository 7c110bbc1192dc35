#pragma once

#include <SDL3/SDL.h>
#include <qel/audio/audio_driver.h>
#include <qel/thread/wait.h>

#include <array>
#include <list>
#include <mutex>

namespace qel::audio::sdl {

// Queues a client's frames, and converts them on SDL's audio thread when the device wants more.
class SDLAudioDriver final : public AudioDriver {
 public:
  SDLAudioDriver(memory::Memory* memory, thread::Semaphore* semaphore)
      : AudioDriver(memory), semaphore_(semaphore) {}
  ~SDLAudioDriver() override { Shutdown(); }

  // Joins the device, and plays silence until frames arrive. Failures are logged.
  [[nodiscard]] bool Initialize();
  void SubmitFrame(u32 frame_address) override;
  void Shutdown();

  // Puts whole frames into the stream until it has `wanted_bytes` more. Allocates nothing.
  static void SDLCallback(void* userdata, SDL_AudioStream* stream, int wanted_bytes,
                          int total_bytes);

 private:
  using Frame = std::array<float, kFrameChannels * kFrameSamplesPerChannel>;

  void FillStream(SDL_AudioStream* stream, int wanted_bytes);

  thread::Semaphore* const semaphore_;
  SDL_AudioStream* stream_ = nullptr;
  u8 channel_count_ = kFrameChannels;

  // Lists, because splicing moves a buffer between them without allocating.
  std::mutex mutex_;  // guards both
  std::list<Frame> frames_queued_;
  std::list<Frame> frames_unused_;
};

}  // namespace qel::audio::sdl
