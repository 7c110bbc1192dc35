/*
 * Takes guest audio from big-endian samples to SDL: the sample conversion by itself, then a driver
 * whose callback is called by hand, then drivers on SDL's dummy device. The fixture owns one guest
 * frame and the semaphore; Submit fills the frame and hands it to the driver, and the callback
 * puts frames into a stream and gives a permit back for each. The tests read the semaphore's count
 * to see how many frames were taken.
 */
#include "audio/sdl/sdl_audio_driver.h"

#include <dlfcn.h>
#include <qel/audio/conversion.h>
#include <qel/cvar.h>

#include <cmath>

#include "captured_log.h"
#include "heap_operations.h"
#include "system/kernel_fixture.h"
#include "wait_until.h"

namespace {

using namespace qel;
using namespace qel::audio;
using sdl::SDLAudioDriver;

constexpr int kFrameBytes = 6144;

// Four samples of each channel, all with the channel's level.
std::vector<float> GuestSamples(std::array<float, 6> levels) {
  std::vector<float> samples;
  // The guest keeps a channel's samples together and in big-endian order, so each level is swapped
  // and stored four times in a row.
  for (const float level : levels) samples.insert(samples.end(), 4, byte_swap(level));
  return samples;
}

TEST_CASE("SDL's PulseAudio driver finds the runtime's overrides") {
  // SDL has loaded it.
  void* const library = dlopen("libpulse.so.0", RTLD_NOW | RTLD_NOLOAD);
  // RTLD_NOLOAD gives a handle only if the library is already in the process. The handle still
  // counts as a reference, which dlclose gives up.
  REQUIRE(library);
  for (const char* name : {"pa_context_set_subscribe_callback", "pa_stream_connect_playback"}) {
    // The two searches differ only if another module that comes earlier in the global order
    // defines the name.
    CHECK(dlsym(RTLD_DEFAULT, name) != dlsym(library, name));
  }
  dlclose(library);
}

TEST_CASE("six channels are weighted, clamped and interleaved") {
  std::vector<float> out(24);
  // Only the last of the four output frames is checked. With the gain of 2, -3 is clamped to -1,
  // the fourth channel gives 0.5 * 0.125 * 2 = 0.125, and the last one 9 * 0.25 * 2 = 4.5, which
  // is clamped to 1.
  conversion::sequential_6_BE_to_interleaved_6_LE(
      out.data(), GuestSamples({0.25, -3, 0.5, 0.5, 0.5, 9}).data(), 4,
      {.center = 0.5, .surround = 0.25, .lfe = 0.125}, 2);
  CHECK(std::vector(out.end() - 6, out.end()) == std::vector<float>{0.5, -1, 0.5, 0.125, 0.25, 1});

  // 0.58578646 is 1 / (1 + 0.70710677). In the third case the centre and the last channel have the
  // same weight, so 1 and -1 cancel on the right. NaN comes out of the clamp as -1.
  const struct {
    std::array<float, 6> levels;
    float left, right;
  } cases[] = {
      {{1, 1, 1, 1, 1, 1}, 1, 1},
      {{1, 0, 0, 1, 0, 0}, 0.58578646f, 0},
      {{0, 0, 1, 0, 0, -1}, 0.70710677f * 0.58578646f, 0},
      {{NAN, 0, 0, 0, 0, 0}, -1, 0},
  };
  for (const auto& [levels, left, right] : cases) {
    conversion::sequential_6_BE_to_interleaved_2_LE(out.data(), GuestSamples(levels).data(), 4, {},
                                                    1);
    CHECK((out[6] == left && out[7] == right));
  }
}

struct Fixture : test::KernelFixture {
  void Submit(float level) {
    std::fill_n(memory.TranslateVirtual<float*>(frame), kFrameBytes / 4, byte_swap(level));
    driver.SubmitFrame(frame);
  }

  const u32 frame = memory.SystemHeapAlloc(kFrameBytes);
  const std::unique_ptr<thread::Semaphore> permits = thread::Semaphore::Create(0, 64);
  // Declared last, so that it is built after the semaphore it points to and destroyed before it.
  SDLAudioDriver driver{&memory, permits.get()};
};

TEST_CASE_METHOD(Fixture, "the audio callback returns a permit for each frame it takes") {
  using Stream = std::unique_ptr<SDL_AudioStream, decltype(&SDL_DestroyAudioStream)>;
  const SDL_AudioSpec spec = {SDL_AUDIO_F32LE, 6, 48000};
  const Stream stream(SDL_CreateAudioStream(&spec, &spec), SDL_DestroyAudioStream);
  // The level of each block.
  const auto pull = [&](int bytes) {
    // Only the callback itself is measured, since the checks and the vector below may allocate.
    const test::HeapOperations before = test::CountHeapOperations();
    SDLAudioDriver::SDLCallback(&driver, stream.get(), bytes, bytes);
    const bool uses_heap = test::CountHeapOperations() != before;
    CHECK_FALSE(uses_heap);
    std::vector<float> levels;
    for (float block[kFrameBytes / 4]; SDL_GetAudioStreamData(stream.get(), block, kFrameBytes);) {
      levels.push_back(block[100]);
    }
    return levels;
  };
  Submit(0.25);
  Submit(0.5);
  // One byte more than two frames asks for a third block, which is silence and returns no permit.
  CHECK(pull(2 * kFrameBytes + 1) == std::vector<float>{0.25, 0.5, 0});
  CHECK(permits->signal_state() == 2);

  Submit(0.25);
  cvar::SetFlagByName("audio_mute", "true");
  CHECK(pull(1) == std::vector<float>{0});
  cvar::ResetToDefault("audio_mute");
  CHECK(permits->signal_state() == 3);

  Submit(0.25);
  // The gain is not part of the driver, so it is put back for the tests that follow.
  SetOutputGain(2);
  CHECK(pull(1) == std::vector<float>{0.5});
  SetOutputGain(1);

  // A stream without a format refuses the data.
  const Stream broken(SDL_CreateAudioStream(nullptr, nullptr), SDL_DestroyAudioStream);
  Submit(0.25);
  Submit(0.5);
  // The refused frame is lost but its permit comes back, and the callback stops there: the frame
  // of 0.5 is still queued for the next pull.
  SDLAudioDriver::SDLCallback(&driver, broken.get(), 2 * kFrameBytes, 0);
  CHECK(permits->signal_state() == 5);
  CHECK(pull(1) == std::vector<float>{0.5});
}

TEST_CASE_METHOD(Fixture, "clients join a device that stays open") {
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
  REQUIRE(SDL_InitSubSystem(SDL_INIT_AUDIO));
  // The dummy device keeps the format of the first open call.
  const SDL_AudioSpec stereo = {SDL_AUDIO_F32LE, 2, 48000};
  REQUIRE(SDL_OpenAudioDevice(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &stereo));
  SDLAudioDriver other(&memory, permits.get());
  const test::CapturedLog log;
  for (SDLAudioDriver* client : {&driver, &other}) {
    REQUIRE(client->Initialize());
    CHECK(log.Messages().back().ends_with("submitting 2 ch"));
  }
  Submit(0.25);
  // The device calls back on its own thread, so the count has to be waited for. The other client
  // has no frame and adds no permit.
  CHECK(test::WaitUntil([&] { return permits->signal_state() == 1; }));
  other.Shutdown();
  Submit(0.25);
  CHECK(test::WaitUntil([&] { return permits->signal_state() == 2; }));
}

}  // namespace
