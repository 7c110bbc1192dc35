// Every subsystem at once, as a player meets them: the sample game, from its disc to its save.

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <complex>
#include <cstdio>
#include <fstream>
#include <numbers>

#include "launcher_window.h"

namespace orrun::test {
namespace {

using qel::test::Rectangle;
using qel::test::Screenshot;
using qel::test::VirtualDisplay;
using qel::test::WaitUntil;

constexpr int kWidth = 1280, kHeight = 720;
// The order matters: the game prints a brick as a digit, and Shows takes the first colour as '1'
// and the sixth as '6'.
constexpr u32 kBrickColors[] = {0x508CFF, 0x3CC8D2, 0x5AD264, 0xFAD746, 0xFF9132, 0xF04650};
constexpr u32 kPaddleColor = 0xC8AAFF, kBallColor = 0xFFFFFF;
// Paddle positions are centres, so at 240 the left edge of the paddle is at 160.
constexpr int kPaddleY = 610, kPaddleWidth = 160, kLeftmostPaddle = 240;
constexpr Rectangle kToastIcon = {944, 624, 70, 70};
constexpr Rectangle kDialog = {540, 325, 200, 70};

// What the game prints when it pauses.
struct Position {
  int score, paddle_x, ball_x, ball_y;
  char bricks[128];
};

// Takes the last pause in the log. Wait for the message first, because a log without it fails the
// test.
Position LastPosition(const RunningGame& game) {
  const std::string log = game.Log();
  Position p;
  // The step is matched but not stored, so five conversions are expected. The width of 127 leaves
  // the last byte of bricks for the terminator.
  REQUIRE(std::sscanf(log.c_str() + log.rfind("paused at"),
                      "paused at step %*d: score %d, paddle %d, ball %d %d, bricks %127s", &p.score,
                      &p.paddle_x, &p.ball_x, &p.ball_y, p.bricks) == 5);
  return p;
}

bool ShowsPaddle(const Screenshot& screen, int x) {
  const auto is_paddle = [&](int offset) {
    return screen.Pixel(x + offset, kPaddleY) == kPaddleColor;
  };
  constexpr int kHalf = kPaddleWidth / 2;
  // Looks 4 pixels to either side of both edges, at offsets -76, 76, -84 and 84, so a paddle that
  // is 5 pixels off is already rejected.
  return is_paddle(4 - kHalf) && is_paddle(kHalf - 4) && !is_paddle(-4 - kHalf) &&
         !is_paddle(kHalf + 4);
}

bool Shows(const Screenshot& screen, const Position& position) {
  for (int row = 0; row < 8; ++row) {
    for (int column = 0; column < 12; ++column) {
      // Samples one point per brick, 80 pixels apart across and 32 down. Row 1, column 2 is the
      // pixel at 360, 182.
      const u32* color =
          std::ranges::find(kBrickColors, screen.Pixel(200 + 80 * column, 150 + 32 * row));
      const char shown = color == std::end(kBrickColors) ? '.' : '1' + (color - kBrickColors);
      // A printed row takes 13 characters, 12 bricks and a separator, so row 1, column 2 is
      // character 15.
      if (shown != position.bricks[13 * row + column]) return false;
    }
  }
  return screen.Pixel(position.ball_x, position.ball_y) == kBallColor &&
         ShowsPaddle(screen, position.paddle_x);
}

// The icon has bricks too.
bool ShowsToast(const Screenshot& screen) { return screen.Count(kToastIcon, kBrickColors[5]) > 0; }

bool ShowsDialog(const Screenshot& screen) {
  const auto is_title_bar = [](u32 pixel) {
    // Pixels are 0xRRGGBB: this asks for much green and hardly any blue.
    return (pixel >> 8 & 0xFF) > 128 && (pixel & 0xFF) < 32;
  };
  // Out of the 200 * 70 = 14000 pixels of the region, so a few stray ones in the game's own
  // picture do not count as a dialog.
  return screen.Count(kDialog, is_title_bar) > 1000;
}

// Below the scores, which a later game does not share.
int LargestDifference(const Screenshot& a, const Screenshot& b) {
  int largest = 0;
  // Skips the top 64 rows. Both pictures must have the same size, since the second is read at the
  // indexes of the first.
  for (size_t i = 64 * kWidth; i < a.pixels.size(); ++i) {
    for (const int shift : {0, 8, 16}) {
      largest = std::max(
          largest, std::abs(int(a.pixels[i] >> shift & 0xFF) - int(b.pixels[i] >> shift & 0xFF)));
    }
  }
  return largest;
}

// The loudest that a frequency gets in the left channel of a recording of six.
float PeakAmplitude(const fs::path& recording, float hertz) {
  constexpr size_t kChannels = 6, kWindow = 1024;
  std::ifstream file(recording, std::ios::binary);
  float peak = 0;
  // Reads from the start on every call, because the recording grows while the game runs. A last
  // window that is not yet complete ends the loop and is left out.
  for (float samples[kWindow][kChannels];
       file.read(reinterpret_cast<char*>(samples), sizeof(samples));) {
    std::complex<float> sum;
    for (size_t i = 0; i < kWindow; ++i) {
      // One term of a Fourier sum at the single frequency asked for. At 48000 samples a second a
      // window holds exactly 32 periods of 1500 Hz.
      sum += samples[i][0] * std::polar(1.0f, 2 * std::numbers::pi_v<float> * hertz * i / 48000);
    }
    // The factor 2 / kWindow turns the sum back into an amplitude: a steady sine of 0.5 gives
    // about 0.5.
    peak = std::max(peak, 2 * std::abs(sum) / kWindow);
  }
  return peak;
}

// The game looks at the keys once a frame, however long that takes.
bool HoldUntil(const VirtualDisplay& display, const std::string& key,
               const std::function<bool()>& condition) {
  display.Xdotool("keydown " + key);
  const bool happened = WaitUntil(condition);
  // Released even when the wait failed, or the key would stay down for the steps that follow.
  display.Xdotool("keyup " + key);
  return happened;
}

// Waits until the game has played itself to the step in the pause file.
Screenshot PictureOfPause(const VirtualDisplay& display, const RunningGame& game) {
  REQUIRE(game.WaitForLog("paused at step 200:"));
  const Position position = LastPosition(game);
  Screenshot picture;
  REQUIRE(display.WaitForScreen(
      [&](const Screenshot& screen) {
        // Kept on every attempt, so that the picture returned is the very one that met the
        // condition.
        picture = screen;
        // Outside the walls both sides look the same, once the toast has faded completely.
        return Shows(screen, position) && screen.Pixel(1200, 690) == screen.Pixel(20, 690) &&
               screen.Pixel(1263, 630) == screen.Pixel(20, 630);
      },
      "bricks_paused"));
  return picture;
}

TEST_CASE("the sample game is built, played, heard and saved, and continues in a second session") {
  const VirtualDisplay display({.width = kWidth, .height = kHeight, .window_manager = true});
  const LauncherHome home;
  const fs::path recording = home.path() / "sound.raw";
  std::vector<std::string> environment = {"SDL_AUDIO_DRIVER=disk",
                                          "SDL_AUDIO_DISK_OUTPUT_FILE=" + recording.string()};
  Screenshot first_picture;
  int score;
  {
    const LauncherWindow launcher(display, home, environment);
    launcher.ExtractAndBuild();
    // Has to be there before the game starts. It stays in the home, so the second session pauses
    // at the same step and its picture can be compared.
    std::ofstream(home.assets / "bricks/pause.txt") << 200;
    const RunningGame game = launcher.Play();
    REQUIRE(game.WaitForLog("Bricks: high score 0, 0 of 1 achievements"));
    CHECK(display.WaitForScreen(ShowsToast, "bricks_toast"));
    first_picture = PictureOfPause(display, game);
    score = LastPosition(game).score;
    CHECK(score > 0);
    // The tone must be clearly audible, and 3500 Hz nearly silent, so noise across the spectrum
    // would not pass.
    CHECK(WaitUntil([&] { return PeakAmplitude(recording, 1500) > 0.1f; }));
    CHECK(PeakAmplitude(recording, 3500) < 0.02f);

    const auto logs = [&](const char* text) {
      return [&game, text] { return game.Log().contains(text); };
    };
    const auto shows = [&](auto condition) {
      return [&display, condition] { return condition(display.Capture()); };
    };
    CHECK(HoldUntil(display, "Return", logs("resumed")));
    CHECK(HoldUntil(display, "a", logs("a player takes over")));
    // Depends on the two steps before: the game has to be running again and under the player's
    // control for the key to move the paddle to the wall.
    CHECK(HoldUntil(display, "Left", shows([](const Screenshot& screen) {
                      return ShowsPaddle(screen, kLeftmostPaddle);
                    })));
    CHECK(HoldUntil(display, "Tab", shows(ShowsDialog)));
    CHECK(HoldUntil(display, "Return", logs("goodbye")));
    INFO(game.Log());
    // The log is searched for errors after the exit, so that those from shutting down count too.
    REQUIRE(game.WaitForExit());
    CHECK_FALSE(game.Log().contains("[error]"));
  }

  // Added after the first launcher and game are gone with their block. The second session draws by
  // another path, and its picture may differ by at most 2 in a colour channel.
  environment.push_back("QEL_RENDER_TARGET_PATH_D3D12=rov");
  const LauncherWindow launcher(display, home, environment);
  const RunningGame game = launcher.Play();
  CHECK(LargestDifference(first_picture, PictureOfPause(display, game)) <= 2);
  const std::string log = game.Log();
  INFO(log);
  int high_score = 0;
  CHECK(std::sscanf(log.c_str() + log.find("Bricks:"), "Bricks: high score %d", &high_score) == 1);
  // Not equality, because the game went on after the pause at which the score was read and may
  // have earned more.
  CHECK(high_score >= score);
  CHECK(log.contains(", 1 of 1 achievements"));
  CHECK(fs::exists(home.assets / "cache/shaders/shareable/51454C02.rov.d3d12.xpso"));
}

}  // namespace
}  // namespace orrun::test
