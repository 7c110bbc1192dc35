#include <algorithm>
#include <array>
#include <catch2/catch_test_macros.hpp>
#include <cmath>
#include <csignal>
#include <fstream>
#include <numbers>

#include "virtual_display.h"

namespace {

using namespace qel::test;
using Sample = std::array<float, 6>;

// Runs the sample with SDL's disk driver, which records in real time.
struct Recording {
  explicit Recording(const std::string& option)
      // The longest queue rides out the stalls of a loaded machine.
      : game({TONE_SAMPLE, "--game_data_root=" GUEST_FOLDER, "--audio_maxqframes=64", option},
             {"QEL_HEADLESS=true", "SDL_AUDIO_DRIVER=disk",
              "SDL_AUDIO_DISK_OUTPUT_FILE=" + file.string()}) {}

  std::vector<Sample> Finish() {
    REQUIRE(game.WaitForExit(std::chrono::seconds(100)) == 0);
    std::vector<Sample> samples(std::filesystem::file_size(file) / sizeof(Sample));
    std::ifstream(file).read(reinterpret_cast<char*>(samples.data()),
                             samples.size() * sizeof(Sample));
    return samples;
  }

  const TempDir folder;
  const std::filesystem::path file = folder.path() / "out.raw";
  Process game;
};

bool IsAudible(const Sample& sample) { return sample != Sample{}; }

TEST_CASE("a guest's tone plays without a gap, and muting keeps its pace") {
  Recording loud("--no-audio_mute"), muted("--audio_mute");
  const std::vector<Sample> tone = loud.Finish();
  const std::vector<Sample> silence = muted.Finish();

  // The sine's first sample is 0.
  const size_t start = std::ranges::find_if(tone, IsAudible) - tone.begin() - 1;
  constexpr size_t kTenSeconds = 480000;
  REQUIRE(start < tone.size());
  REQUIRE(tone.size() - start >= kTenSeconds);
  size_t matching = 0;
  for (; matching < kTenSeconds; ++matching) {
    const Sample& sample = tone[start + matching];
    const double expected = 0.5 * std::sin(2 * std::numbers::pi * 440 * matching / 48000);
    if (std::abs(sample[0] - expected) > 1e-5) break;
    if (sample != Sample{sample[0], 0, 0, 0, 0, sample[0]}) break;
  }
  CHECK(matching == kTenSeconds);

  // The guest ends after a fixed number of callbacks, so the lengths compare the paces.
  CHECK(std::ranges::none_of(silence, IsAudible));
  CHECK(silence.size() >= kTenSeconds);
  CHECK(silence.size() < tone.size() * 5 / 4);
}

TEST_CASE("without a sound device a guest still gets its client, after one warning") {
  Process game({TONE_SAMPLE, "--game_data_root=" GUEST_FOLDER},
               {"QEL_HEADLESS=true", "SDL_AUDIO_DRIVER=disk",
                "SDL_AUDIO_DISK_OUTPUT_FILE=/dev/null/no/such/device"});
  REQUIRE(game.WaitForOutput("playing through driver 41550000"));
  const std::string output = game.Output();
  const size_t warning = output.find("No sound device");
  CHECK((warning != std::string::npos && warning == output.rfind("No sound device")));
  // SDL must not have taken over the signal.
  game.Signal(SIGTERM);
  CHECK(game.WaitForExit().has_value());
}

}  // namespace
