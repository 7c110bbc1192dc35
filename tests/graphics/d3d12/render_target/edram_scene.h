#pragma once

#include <catch2/catch_test_macros.hpp>
#include <functional>
#include <optional>
#include <random>

#include "edram_model.h"
#include "gpureplay/replay.h"

namespace qel::test {

namespace reg = graphics::reg;
using graphics::xenos::CompareFunction;
using graphics::xenos::StencilOp;

// The 12 color formats and the 2 depth formats, and those of them that are distinct on the host.
std::vector<TargetFormat> AllFormats();
std::vector<TargetFormat> ResourceFormats();

// The two halves of RB_DEPTHCONTROL.
constexpr u32 DepthControl(CompareFunction function, bool writes) {
  return 1 << 1 | writes << 2 | u32(function) << 4;
}
constexpr u32 StencilControl(CompareFunction function, StencilOp fail, StencilOp pass,
                             StencilOp depth_fail) {
  return 1 | u32(function) << 8 | u32(fail) << 11 | u32(pass) << 14 | u32(depth_fail) << 17;
}

// Whole rows of consecutive tiles.
struct Tiles {
  u32 base;
  u32 pitch;
  u32 rows;

  // The surface that has these rows, and its rectangle that covers them.
  Surface AsSurface(TargetFormat format, u32 samples) const;
  Rect RectOf(const Surface& surface) const;
};

enum class PixelShader {
  kNone,
  kColor,
  kColorAndDepth,
  kColorAndReversed,  // the second target gets the components in reverse order
  kKill,
  kTexture,
};

struct Quad {
  PixelShader shader = PixelShader::kColor;
  Color color{};
  // The depth at the surface's origin, and its slopes.
  float z = 0;
  float dz_dx = 0;
  float dz_dy = 0;
  float shader_depth = 0;
  float kill_from_x = 0;
  float offset = 0;  // in pixels, to the right and down
};

struct ResolveClears {
  std::optional<u64> color;
  std::optional<std::pair<Surface, u32>> depth;
};

// Drives the real plug-in and keeps a model of what its EDRAM must hold. An error in the log that
// the test has not taken fails the test.
class EdramScene {
 public:
  static constexpr u8 kBackground = 0xCD;

  struct Settings {
    std::string path = "rtv";
    Scale scale;
    // The plug-in's default, but its large heap takes seconds to set up under validation.
    bool bindless = false;
    gpureplay::Variables variables;
  };

  EdramScene() : EdramScene(Settings{}) {}
  explicit EdramScene(const Settings& settings);
  ~EdramScene();

  const std::string& path() const { return settings_.path; }
  EdramModel& model() { return model_; }
  const gpureplay::Replay& replay() const { return replay_; }
  std::vector<std::string> TakeErrors();
  u64 RandomSample() { return random_(); }

  // Takes effect with the next Run, which every draw and resolve is.
  void Set(u32 register_index, u32 value);
  void Run(const std::string& text);
  // Also turns off blending, the write mask and the depth test.
  void Bind(const std::optional<Surface>& color, const std::optional<Surface>& depth);
  // Leaves the model as it is.
  void Draw(const Rect& rect, const Quad& quad);

  // Draws a texture of random words, or of `word_at(x, y)`, over the tiles as k_8_8_8_8.
  void Load(const Tiles& tiles, const std::function<u32(u32, u32)>& word_at = {});
  // Changes the owner of the tiles with a draw that covers no pixel.
  void TakeOver(const Surface& surface, u32 height);
  void TakeOver(const Tiles& tiles, TargetFormat format, u32 samples);
  void Clear(const Surface& surface, const Rect& rect, u64 value);

  // Returns the destination, which held kBackground before. Leaves the model as it is.
  std::span<const u8> RunResolve(const Resolve& resolve, const ResolveClears& clears = {});
  // These two return the differences from the model, or nothing.
  std::string CompareResolve(const Resolve& resolve, const ResolveClears& clears = {});
  std::string CompareWords(const Tiles& tiles);
  // The actual contents of the tiles at the guest's resolution, valid until the next call.
  const EdramModel& ReadBack(const Tiles& tiles);

 private:
  void SetSurfaces(const std::optional<Surface>& color, const std::optional<Surface>& depth);
  void ApplyClears(const Resolve& resolve, const ResolveClears& clears);
  u32 Allocate(u32 size);

  const Settings settings_;
  gpureplay::Replay replay_;
  EdramModel model_;
  EdramModel actual_;
  std::mt19937_64 random_;
  std::string pending_text_;
  u32 next_address_;
  std::size_t taken_errors_ = 0;
};

void ForEachSample(const Surface& surface, const Rect& rect, auto&& visit) {
  for (u32 y = rect.y; y < rect.y + rect.height; ++y) {
    for (u32 x = rect.x; x < rect.x + rect.width; ++x) {
      for (u32 sample = 0; sample < surface.samples; ++sample) visit(x, y, sample);
    }
  }
}

}  // namespace qel::test
