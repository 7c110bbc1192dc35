

/*
 * Tests resolves, the copies from the EDRAM to guest textures, with the scene's model as the
 * reference. In the sweeps one load of known words serves many resolves, since these carry no
 * clear. Check passes a resolve to CompareResolve, which returns an empty string on a match, and
 * captures the settings for the failure message. The first two tests sweep formats, samples and
 * byte swaps; the later ones look at 3D slices, drawn values, cut rectangles and 2x2 scaling.
 */
#include <cmath>
#include <cstring>

#include "edram_scene.h"

namespace qel::test {
namespace {

using Target = ColorRenderTargetFormat;
using enum DepthRenderTargetFormat;
using enum TextureFormat;

// Large enough for a 64-bpp surface with four samples, and crossing the end of the EDRAM.
constexpr Tiles kTiles{.base = 2030, .pitch = 8, .rows = 5};
// It begins within a tile and within a group of the destination's tiles, and ends within a thread
// group.
constexpr Rect kRect{32, 8, 40, 32};

// Selections 0 to 3 pick one sample and are cut to the samples that exist before the averages are
// added. Two samples with averages give 0, 1 and 4; four samples give 0 to 6.
std::vector<u32> SampleSelections(u32 samples, bool with_averages) {
  std::vector<u32> selections = {0, 1, 2, 3};
  selections.resize(samples);
  if (with_averages && samples >= 2) selections.push_back(4);
  if (with_averages && samples == 4) selections.insert(selections.end(), {5, 6});
  return selections;
}

// The swaps whose unit is not larger than a texel.
u32 EndianCount(const Resolve& resolve) {
  // The index is the binary logarithm of the texel size, which must be a power of two up to 16
  // bytes. A 4-byte texel has index 2 and count 4, so endian runs from 0 to 3.
  constexpr u32 kCounts[] = {1, 2, 4, 5, 6};
  return kCounts[std::countr_zero(resolve.texel_size())];
}

void Check(EdramScene& scene, const Resolve& resolve) {
  CAPTURE(resolve.source.format.name(), resolve.source.samples, resolve.format,
          resolve.sample_select, resolve.exponent_bias, resolve.swaps_red_blue, resolve.endian);
  CHECK(scene.CompareResolve(resolve) == "");
}

TEST_CASE("plain copies are exact") {
  EdramScene scene({.bindless = true});
  scene.Load(kTiles);
  // Both formats of a pair have the same bit layout, so the words must come through unchanged.
  const std::pair<TargetFormat, TextureFormat> pairs[] = {
      {Target::k_8_8_8_8, k_8_8_8_8},
      {Target::k_8_8_8_8_GAMMA, k_8_8_8_8_AS_16_16_16_16},
      {Target::k_2_10_10_10_AS_10_10_10_10, k_2_10_10_10},
      {Target::k_16_16_FLOAT, k_16_16_FLOAT},
      {Target::k_16_16_16_16_FLOAT, k_16_16_16_16_FLOAT},
      {Target::k_32_FLOAT, k_32_FLOAT},
      {Target::k_32_32_FLOAT, k_32_32_FLOAT},
      {kD24FS8, k_24_8_FLOAT},
  };
  for (const auto& [source, format] : pairs) {
    for (const u32 samples : {1, 2, 4}) {
      Resolve resolve{.source = kTiles.AsSurface(source, samples), .rect = kRect, .format = format};
      for (const u32 select : SampleSelections(samples, false)) {
        resolve.sample_select = select;
        for (resolve.endian = 0; resolve.endian < EndianCount(resolve); ++resolve.endian) {
          // The parity alternates, so with two samples or more every byte swap meets both
          // settings: endian 0 swaps red and blue for sample 1 but not for sample 0.
          resolve.swaps_red_blue = (select + resolve.endian) % 2;
          Check(scene, resolve);
        }
      }
    }
  }
}

TEST_CASE("converting copies are within one step for every pair of formats") {
  EdramScene scene;
  scene.Load(kTiles);
  constexpr TextureFormat kFormats[] = {k_8,
                                        k_8_A,
                                        k_8_B,
                                        k_1_5_5_5,
                                        k_5_6_5,
                                        k_6_5_5,
                                        k_8_8,
                                        k_4_4_4_4,
                                        k_16,
                                        k_16_FLOAT,
                                        k_8_8_8_8,
                                        k_8_8_8_8_A,
                                        k_8_8_8_8_AS_16_16_16_16,
                                        k_2_10_10_10,
                                        k_2_10_10_10_AS_16_16_16_16,
                                        k_10_11_11,
                                        k_10_11_11_AS_16_16_16_16,
                                        k_11_11_10,
                                        k_11_11_10_AS_16_16_16_16,
                                        k_16_16,
                                        k_16_16_FLOAT,
                                        k_32_FLOAT,
                                        k_16_16_16_16,
                                        k_16_16_16_16_FLOAT,
                                        k_32_32_FLOAT,
                                        k_32_32_32_32_FLOAT};
  // -32 and 31 are the ends of a six-bit signed range. Seven biases and eleven selections share no
  // factor, so their pairs repeat only after 77 turns.
  constexpr i32 kBiases[] = {0, -4, 1, -32, 0, 31, -1};
  // The other settings cycle, so that each destination format meets all of their values.
  constexpr std::pair<u32, u32> kSelections[] = {{1, 0}, {2, 0}, {2, 1}, {2, 4}, {4, 0}, {4, 1},
                                                 {4, 2}, {4, 3}, {4, 4}, {4, 5}, {4, 6}};
  // Not reset between destination formats, and not advanced for the depth formats that are
  // skipped. Turn 12 gives two samples, selection 0, bias 31 and no red-blue swap.
  u32 turn = 0;
  for (const TextureFormat format : kFormats) {
    for (const TargetFormat source : AllFormats()) {
      if (source.is_depth) continue;
      const auto [samples, select] = kSelections[turn % std::size(kSelections)];
      Resolve resolve{.source = kTiles.AsSurface(source, samples),
                      .rect = kRect,
                      .format = format,
                      .sample_select = select,
                      .exponent_bias = kBiases[turn % std::size(kBiases)],
                      .swaps_red_blue = turn % 5 < 2};
      // The increment comes last because the settings above must see the same turn, and
      // EndianCount needs the format already set.
      resolve.endian = turn++ % EndianCount(resolve);
      Check(scene, resolve);
    }
  }
}

TEST_CASE("a resolve writes the chosen slice of a 3D texture") {
  EdramScene scene;
  scene.Load(kTiles);
  for (const TextureFormat format : {k_8, k_5_6_5, k_8_8_8_8, k_32_32_32_32_FLOAT}) {
    // Tiles of a 3D texture are four slices deep, so 2 is in the first layer of tiles and 5 in the
    // second.
    for (const i32 slice : {2, 5}) {
      CAPTURE(slice);
      Check(scene, {.source = kTiles.AsSurface(Target::k_8_8_8_8, 1),
                    .rect = {136, 24, 40, 24},
                    .format = format,
                    .slice = slice});
    }
  }
}

TEST_CASE("a drawn value is resolved unchanged with the cheaper host formats too") {
  EdramScene scene({.variables = {{"snorm16_render_target_full_range", "false"},
                                  {"gamma_render_target_as_unorm16", "false"}}});
  // The gamma code of 0.25 is 127.
  for (const auto [format, expected] :
       {std::pair{Target::k_16_16, 0.25f}, std::pair{Target::k_16_16_16_16, 0.25f},
        std::pair{Target::k_8_8_8_8_GAMMA, 127 / 255.0f}}) {
    const Resolve resolve{.source = {format}, .rect = {0, 0, 8, 8}, .format = k_32_FLOAT};
    scene.Bind(resolve.source, {});
    scene.Draw(resolve.rect, {.color = {0.25f}});
    float red;
    std::memcpy(&red, scene.RunResolve(resolve).data(), sizeof(red));
    CAPTURE(format, red);
    // Gamma codes are 1/255, about 0.0039, apart, so a code of 126 or 128 would fail.
    CHECK(std::abs(red - expected) < 0.001f);
  }
}

TEST_CASE("a rectangle wider than the surface is cut") {
  EdramScene scene;
  scene.Load({.base = 0, .pitch = 1, .rows = 2});
  Resolve resolve{.source = {.pitch = 64}, .rect = {16, 0, 96, 16}};
  const std::span<const u8> dest = scene.RunResolve(resolve);
  // The request covers x from 16 to 112 but the surface ends at 64, which leaves 48 columns. The
  // rectangle is narrowed only after the wide one has run, for the comparison with the model.
  resolve.rect.width = 48;
  CHECK(scene.model().Compare(resolve, dest, EdramScene::kBackground) == "");
  CHECK(scene.TakeErrors() ==
        std::vector<std::string>{"Resolve region 16 <= x < 112 is outside the surface pitch 64"});
}

TEST_CASE("scaled copies have the words of every host pixel's guest pixel") {
  EdramScene scene({.scale = {2, 2}});
  scene.Load(kTiles);
  // The first four cases keep the bit layout and the last four convert. Selections 4 and 6 cover
  // averages at a scale above 1.
  const struct {
    TargetFormat source;
    u32 samples;
    u32 select;
    TextureFormat format;
  } cases[] = {
      {kD24S8, 2, 1, k_24_8},
      {Target::k_8_8_8_8, 4, 3, k_8_8_8_8},
      {Target::k_32_32_FLOAT, 1, 0, k_32_32_FLOAT},
      {Target::k_32_32_FLOAT, 4, 2, k_32_32_FLOAT},
      {Target::k_16_16_16_16, 4, 6, k_8},
      {Target::k_8_8_8_8, 2, 4, k_5_6_5},
      {Target::k_2_10_10_10_FLOAT, 4, 6, k_10_11_11},
      {Target::k_8_8_8_8, 1, 0, k_16_16_16_16},
  };
  for (const auto& [source, samples, select, format] : cases) {
    Check(scene, {.source = kTiles.AsSurface(source, samples),
                  .rect = kRect,
                  .format = format,
                  .sample_select = select});
  }
}

TEST_CASE("a scaled copy fills the host pixels that the half-pixel offset leaves undrawn") {
  EdramScene scene({.scale = {2, 2}});
  const Rect rect{0, 0, 32, 32};
  const struct {
    TargetFormat source;
    u64 white;
    TextureFormat format;
  } cases[] = {
      {Target::k_8_8_8_8, 0xFFFFFFFF, k_8_8_8_8},
      {Target::k_8_8_8_8, 0xFFFFFFFF, k_5_6_5},
      {Target::k_32_32_FLOAT, 0x3F800000'3F800000, k_32_32_FLOAT},
  };
  // Turns the half-pixel offset on for the draws below. Half a guest pixel is one host pixel at
  // scale 2, so a draw misses host pixels along the edge.
  scene.Set(reg::kPA_SU_VTX_CNTL, 0);
  for (const auto& [source, white, format] : cases) {
    const Surface surface{source};
    // The clear to 0 makes the missed host pixels differ from the white draw. The model is then
    // filled with white over the whole rectangle, so a hole left in the copy is a mismatch.
    scene.Clear(surface, rect, 0);
    scene.Bind(surface, {});
    scene.Draw(rect, {.color = {1, 1, 1, 1}});
    scene.model().Fill(surface, rect, white);
    Check(scene, {.source = surface, .rect = rect, .format = format});
  }
}

}  // namespace
}  // namespace qel::test
