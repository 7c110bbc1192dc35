/*
 * Carries a client's frames from guest memory to an SDL stream on the shared output device.
 * SubmitFrame copies a frame into the queue; SDL's callback takes it out, converts it to the
 * stream's channel count and gives one semaphore permit back. Buffers circulate between the queued
 * and the unused list under mutex_, so only SubmitFrame allocates, and only when no unused buffer
 * is at hand. Shutdown must destroy the stream before it clears the lists, because the callback
 * uses them.
 */
#include "audio/sdl/sdl_audio_driver.h"

#include <qel/audio/conversion.h>
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/system/xmemory.h>

#include <cstring>
#include <utility>

#include "audio/log_limit.h"
#include "audio/sdl/sdl_output_device.h"

QEL_DEFINE_FLAG(bool, audio_mute, false, "Audio", "Mute audio output");

namespace qel::audio::sdl {
namespace {

constexpr u8 kStereo = 2;

}  // namespace

bool SDLAudioDriver::Initialize() {
  // The device is shared and stays open; this driver owns only the stream that it binds to it.
  const auto device = OpenOutputDevice();
  if (!device) {
    QEL_LOG_ERROR(log::apu, "{}", device.error());
    return false;
  }
  // Use our own fold, which the game can adjust, instead of SDL's downmix.
  channel_count_ = device->spec.channels <= kStereo ? kStereo : kFrameChannels;
  const SDL_AudioSpec spec = {SDL_AUDIO_F32LE, channel_count_, kSampleRate};
  // The output format is left open, because binding the stream to the device sets it.
  stream_ = SDL_CreateAudioStream(&spec, nullptr);
  if (!stream_ || !SDL_SetAudioStreamGetCallback(stream_, SDLCallback, this) ||
      !SDL_BindAudioStream(device->id, stream_)) {
    // A stream that was created but not bound stays in stream_, where Shutdown finds and destroys
    // it.
    QEL_LOG_ERROR(log::apu, "No stream could be added to the sound device: {}", SDL_GetError());
    return false;
  }
  const char* name = SDL_GetAudioDeviceName(device->id);
  QEL_LOG_INFO(log::apu, "audio endpoint '{}': {} ch, {} Hz, format 0x{:04X}; submitting {} ch",
               name ? name : "?", device->spec.channels, device->spec.freq,
               static_cast<u32>(device->spec.format), channel_count_);
  return true;
}

// May run twice, as the destructor calls it too: the exchange leaves stream_ null, so the second
// call destroys nothing.
void SDLAudioDriver::Shutdown() {
  // This waits for a running callback.
  if (stream_) SDL_DestroyAudioStream(std::exchange(stream_, nullptr));
  const std::lock_guard lock(mutex_);
  frames_queued_.clear();
  frames_unused_.clear();
}

void SDLAudioDriver::SubmitFrame(u32 frame_address) {
  // A local list holds the buffer while it belongs to neither queue, so the copy from guest memory
  // runs without the lock and does not hold up the audio callback.
  std::list<Frame> frame;
  std::unique_lock lock(mutex_);
  if (!frames_unused_.empty()) frame.splice(frame.end(), frames_unused_, frames_unused_.begin());
  lock.unlock();
  if (frame.empty()) frame.emplace_back();
  std::memcpy(frame.front().data(), memory_->TranslateVirtual(frame_address), sizeof(Frame));

  lock.lock();
  frames_queued_.splice(frames_queued_.end(), frame);
  const size_t depth = frames_queued_.size();
  lock.unlock();
  perf::SetCounter(perf::CounterId::kBufferQueueDepth, static_cast<i64>(depth));
  QEL_LOG_AUDIO_FIRST_TEN("SDLAudioDriver::SubmitFrame: frame_ptr={:08X} queued_count={}",
                          frame_address, depth);
}

void SDLAudioDriver::SDLCallback(void* userdata, SDL_AudioStream* stream, int wanted_bytes, int) {
  if (!userdata || !stream) {
    QEL_LOG_ERROR(log::apu, "SDLAudioDriver::SDLCallback called with nullptr.");
    return;
  }
  static_cast<SDLAudioDriver*>(userdata)->FillStream(stream, wanted_bytes);
}

void SDLAudioDriver::FillStream(SDL_AudioStream* stream, int wanted_bytes) {
  const StereoFold fold = GetStereoFold();
  const SurroundMix mix = GetSurroundMix();
  const float gain = GetOutputGain();
  const int block_bytes = channel_count_ * kFrameSamplesPerChannel * sizeof(float);
  Frame block;

  // Only whole blocks are put, so the last one may overshoot. With 256 samples per channel in
  // stereo, a block is 2,048 bytes, and a request for 3,000 gets two blocks, 4,096 bytes.
  for (; wanted_bytes > 0; wanted_bytes -= block_bytes) {
    const std::lock_guard lock(mutex_);
    const bool starved = frames_queued_.empty();
    // A muted frame is still taken from the queue and its permit returned below, so muting does
    // not stall the client.
    if (starved || FLAGS_audio_mute_storage_()) {
      block.fill(0);
    } else if (channel_count_ == kStereo) {
      conversion::sequential_6_BE_to_interleaved_2_LE(block.data(), frames_queued_.front().data(),
                                                      kFrameSamplesPerChannel, fold, gain);
    } else {
      conversion::sequential_6_BE_to_interleaved_6_LE(block.data(), frames_queued_.front().data(),
                                                      kFrameSamplesPerChannel, mix, gain);
    }

    if (starved) {
      QEL_LOG_AUDIO_FIRST_TEN("SDLCallback: no frames queued (silence)");
    } else {
      // Even if the put fails: a permit that is not returned is lost for good.
      frames_unused_.splice(frames_unused_.begin(), frames_queued_, frames_queued_.begin());
      semaphore_->Release(1, nullptr);
    }
    if (!SDL_PutAudioStreamData(stream, block.data(), block_bytes)) {
      QEL_LOG_ERROR(log::apu, "SDL_PutAudioStreamData() failed{}: {}",
                    starved ? " while filling silence" : "", SDL_GetError());
      return;
    }
  }
}

}  // namespace qel::audio::sdl
