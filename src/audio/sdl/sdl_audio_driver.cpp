#include "audio/sdl/sdl_audio_driver.h"

#include <qel/audio/conversion.h>
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/system/xmemory.h>
#include <qel/thread/exit_hook.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "audio/log_limit.h"

QEL_DEFINE_FLAG(bool, audio_mute, false, "Audio", "Mute audio output");

namespace qel::audio::sdl {
namespace {

constexpr u8 kStereo = 2;

// SDL counts a subsystem's users without a lock, and clients open and close on several threads.
std::mutex subsystem_mutex;

SDL_AudioSpec MakeSpec(u8 channel_count) { return {SDL_AUDIO_F32LE, channel_count, kSampleRate}; }

// A sound server accepts any number of channels and mixes them down itself, so its device shows its
// own format only before it is opened. Other devices show theirs only after that.
bool IsKnownToBeStereo() {
  const std::string_view driver = SDL_GetCurrentAudioDriver();
  SDL_AudioSpec spec;
  return (driver == "pulseaudio" || driver == "pipewire") &&
         SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, nullptr) &&
         spec.channels <= kStereo;
}

// A film that follows the sound is smooth only if the device takes few samples at once.
void ChooseDeviceBuffer() {
  const std::string_view driver = SDL_GetCurrentAudioDriver();
  if (driver == "pipewire") return;
  // Three of the guest's frames, or 16 ms, because SDL's dummy device waits for whole milliseconds.
  int sample_count = 768;
  SDL_AudioSpec spec;
  if (driver == "pulseaudio" &&
      SDL_GetAudioDeviceFormat(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, nullptr)) {
    // Here it is the size of the server's buffer, which is taken in small pieces. With SDL's own
    // choice, half of this, the sound has gaps on a busy machine.
    sample_count = 2048 * std::max<int>(spec.freq, kSampleRate) / kSampleRate;
  }
  SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, std::to_string(sample_count).c_str());
}

}  // namespace

bool InitAudioSubsystem() {
  // Guest threads open and close streams, and SDL frees thread-local data only on its own threads.
  thread::SetExitHook(SDL_CleanupTLS);
  // Without a window, this is what starts SDL's events, which would take over SIGINT and SIGTERM.
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
  SDL_SetHint(SDL_HINT_AUDIO_CATEGORY, "playback");
  SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_NAME_STRING, "qelvane");
  // SDL's own driver for PipeWire takes 1,024 samples at once, and if told to take fewer, it leaves
  // gaps where the server wants more. PipeWire also serves SDL's PulseAudio driver, which takes
  // few.
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "pulseaudio,pipewire,alsa", SDL_HINT_DEFAULT);
  const std::lock_guard lock(subsystem_mutex);
  if (!SDL_InitSubSystem(SDL_INIT_AUDIO)) return false;
  ChooseDeviceBuffer();
  return true;
}

void QuitAudioSubsystem() {
  const std::lock_guard lock(subsystem_mutex);
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

bool SDLAudioDriver::Initialize() {
  subsystem_initialized_ = InitAudioSubsystem();
  if (!subsystem_initialized_) {
    QEL_LOG_ERROR(log::apu, "SDL_InitSubSystem(SDL_INIT_AUDIO) failed: {}", SDL_GetError());
    return false;
  }
  SDL_AudioDeviceID device = OpenStream(IsKnownToBeStereo() ? kStereo : kFrameChannels);
  if (!device) return false;

  SDL_AudioSpec device_spec;
  if (!SDL_GetAudioDeviceFormat(device, &device_spec, nullptr)) {
    QEL_LOG_WARN(log::apu, "SDL_GetAudioDeviceFormat() failed: {}", SDL_GetError());
    device_spec = MakeSpec(kFrameChannels);
  }
  // Use our own fold, which the game can adjust, instead of SDL's downmix.
  if (device_spec.channels <= kStereo && channel_count_ != kStereo) {
    device = OpenStream(kStereo);
    if (!device) return false;
  }

  const char* name = SDL_GetAudioDeviceName(device);
  QEL_LOG_INFO(log::apu, "audio endpoint '{}': {} ch, {} Hz, format 0x{:04X}; submitting {} ch",
               name ? name : "?", device_spec.channels, device_spec.freq,
               static_cast<u32>(device_spec.format), channel_count_);
  if (!SDL_ResumeAudioDevice(device)) {
    QEL_LOG_ERROR(log::apu, "SDL_ResumeAudioDevice() failed: {}", SDL_GetError());
    return false;
  }
  return true;
}

SDL_AudioDeviceID SDLAudioDriver::OpenStream(u8 channel_count) {
  const bool is_fallback = stream_ != nullptr;
  if (is_fallback) SDL_DestroyAudioStream(stream_);
  channel_count_ = channel_count;
  const SDL_AudioSpec spec = MakeSpec(channel_count);
  stream_ = SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, SDLCallback, this);
  if (!stream_) {
    QEL_LOG_ERROR(log::apu, "SDL_OpenAudioDeviceStream(){} failed: {}",
                  is_fallback ? " stereo fallback" : "", SDL_GetError());
    return 0;
  }
  const SDL_AudioDeviceID device = SDL_GetAudioStreamDevice(stream_);
  if (!device) {
    QEL_LOG_ERROR(log::apu, "SDL_GetAudioStreamDevice() failed{}: {}",
                  is_fallback ? " after stereo fallback" : "", SDL_GetError());
  }
  return device;
}

void SDLAudioDriver::Shutdown() {
  // This waits for a running callback.
  if (stream_) SDL_DestroyAudioStream(std::exchange(stream_, nullptr));
  if (std::exchange(subsystem_initialized_, false)) QuitAudioSubsystem();
  const std::lock_guard lock(mutex_);
  frames_queued_.clear();
  frames_unused_.clear();
}

void SDLAudioDriver::SubmitFrame(u32 frame_address) {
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

  for (; wanted_bytes > 0; wanted_bytes -= block_bytes) {
    const std::lock_guard lock(mutex_);
    const bool starved = frames_queued_.empty();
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
