#include "audio/sdl/sdl_output_device.h"

#include <fmt/format.h>
#include <qel/audio/audio_driver.h>
#include <qel/logging.h>
#include <qel/thread/exit_hook.h>

#include <algorithm>
#include <mutex>
#include <string_view>

namespace qel::audio::sdl {
namespace {

constexpr SDL_AudioDeviceID kDefaultDevice = SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK;

bool InitSubsystem() {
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
  return SDL_InitSubSystem(SDL_INIT_AUDIO);
}

// A film that follows the sound is smooth only if the device takes few samples at once.
void ChooseDeviceBuffer() {
  const std::string_view driver = SDL_GetCurrentAudioDriver();
  if (driver == "pipewire") return;
  // Three of the guest's frames, or 16 ms, because SDL's dummy device waits for whole milliseconds.
  int sample_count = 768;
  SDL_AudioSpec spec;
  if (driver == "pulseaudio" && SDL_GetAudioDeviceFormat(kDefaultDevice, &spec, nullptr)) {
    // Here it is the size of the server's buffer, which is taken in small pieces. With SDL's own
    // choice, half of this, the sound has gaps on a busy machine.
    sample_count = 2048 * std::max<int>(spec.freq, kSampleRate) / kSampleRate;
  }
  SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, std::to_string(sample_count).c_str());
}

// A sound server accepts any number of channels and mixes them down itself, so its device shows its
// own format only before it is opened. Other devices show theirs only after that.
bool IsKnownToBeStereo() {
  const std::string_view driver = SDL_GetCurrentAudioDriver();
  SDL_AudioSpec spec;
  return (driver == "pulseaudio" || driver == "pipewire") &&
         SDL_GetAudioDeviceFormat(kDefaultDevice, &spec, nullptr) && spec.channels <= 2;
}

std::unexpected<std::string> Failure(std::string_view call) {
  return std::unexpected(fmt::format("{} failed: {}", call, SDL_GetError()));
}

}  // namespace

std::expected<OutputDevice, std::string> OpenOutputDevice() {
  static std::mutex mutex;
  static OutputDevice device;  // guarded by mutex
  const std::lock_guard lock(mutex);
  if (device.id) return device;

  if (!InitSubsystem()) return Failure("SDL_InitSubSystem(SDL_INIT_AUDIO)");
  ChooseDeviceBuffer();
  const SDL_AudioSpec wanted = {SDL_AUDIO_F32LE, IsKnownToBeStereo() ? 2 : int{kFrameChannels},
                                kSampleRate};
  const SDL_AudioDeviceID id = SDL_OpenAudioDevice(kDefaultDevice, &wanted);
  if (!id) {
    const auto failure = Failure("SDL_OpenAudioDevice()");
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
    return failure;
  }
  device = {id, wanted};
  if (!SDL_GetAudioDeviceFormat(id, &device.spec, nullptr)) {
    QEL_LOG_WARN(log::apu, "SDL_GetAudioDeviceFormat() failed: {}", SDL_GetError());
  }
  return device;
}

}  // namespace qel::audio::sdl
