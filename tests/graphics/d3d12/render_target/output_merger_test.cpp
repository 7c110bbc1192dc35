// Draws over known words on both paths. The interlock path implements all of this in its pixel
// shaders, and the host render targets must agree with it.

#include <fmt/format.h>
#include <qel/graphics/float_formats.h>

#include <catch2/generators/catch_generators.hpp>
#include <cmath>
#include <limits>

#include "edram_scene.h"

namespace qel::test {
namespace {

namespace xenos = graphics::xenos;
using enum ColorRenderTargetFormat;
using enum DepthRenderTargetFormat;
using xenos::BlendFactor;
using xenos::BlendOp;

// The second surface, if any, is in the last two rows.
constexpr Tiles kTiles{.base = 2046, .pitch = 4, .rows = 4};
// Two rows of four tiles after the base is 2046 + 8 = 2054, which wraps around the 2048 tiles of
// the EDRAM to 6. In words of the whole area, this surface begins at y = 32.
constexpr u32 kSecondBase = 6;
constexpr Color kSource = {0.8f, 0.3f, 0.55f, 0.6f};
constexpr Color kConstant = {0.2f, 0.9f, 0.4f, 0.7f};

// A place of its own for each of 160 cases in a single-sampled 32-bpp surface.
Rect Cell(u32 index) { return {index % 40 * 8, index / 40 * 8, 8, 8}; }

// One half of a blend control register, for color or for alpha. The defaults replace what is
// stored with the source.
struct Blend {
  BlendFactor source = BlendFactor::kOne;
  BlendOp op = BlendOp::kAdd;
  BlendFactor dest = BlendFactor::kZero;

  // The alpha half has the same layout 16 bits higher. Multiplying by 0x10001 therefore puts one
  // blend in both halves.
  u32 bits() const { return u32(source) | u32(op) << 5 | u32(dest) << 8; }

  // Computes component i of the blended result in floats, from source s and stored color d. The
  // result is not clamped, so a caller whose format has a limited range has to do that.
  float Apply(const Color& s, const Color& d, u32 i) const {
    const auto weight = [&](BlendFactor factor) {
      // Has no entry in the table below, so it must return first. For alpha the factor is 1, and
      // for the colors it is the smaller of the source's alpha and what is left above the stored
      // alpha.
      if (factor == BlendFactor::kSrcAlphaSaturate) return i == 3 ? 1 : std::min(s[3], 1 - d[3]);
      // An odd code is one minus the even one.
      const float values[] = {0, 0, s[i], s[3], d[i], d[3], kConstant[i], kConstant[3]};
      // Code 7, for example, picks values[3], the source's alpha, and being odd gives one minus
      // it. Codes 0 and 1 share the first entry and give 0 and 1.
      const float value = values[u32(factor) / 2];
      return u32(factor) % 2 ? 1 - value : value;
    };
    const float a = s[i] * weight(source), b = d[i] * weight(dest);
    // In the order of the operation codes. Minimum and maximum take the colors without their
    // factors.
    const float results[] = {a + b, a - b, std::min(s[i], d[i]), std::max(s[i], d[i]), b - a};
    return results[u32(op)];
  }
};

// The function code is a mask of the outcomes that pass: bit 0 for less, bit 1 for equal and bit 2
// for greater. Code 5 passes when the values differ, and code 0 does not pass at all.
bool Passes(CompareFunction function, u32 incoming, u32 stored) {
  return u32(function) >> (incoming < stored ? 0 : incoming == stored ? 1 : 2) & 1;
}

// Takes an 8-bit value and indexes the results by the operation's code. The clamping operations
// stop at 255 and 0, while the last two wrap: the final mask turns 255 + 1 into 0 and 0 - 1 into
// 0xFF. It also cuts the inverted value down to 8 bits.
u32 ApplyStencilOp(StencilOp op, u32 value, u32 reference) {
  const u32 results[] = {
      value,  0,         reference, std::min(value + 1, 255u), value - (value != 0),
      ~value, value + 1, value - 1};
  return results[u32(op)] & 0xFF;
}

// Returns the number of samples in `rect` for which `is_right(x, y, sample)` is false.
u32 CountWrong(const Surface& surface, const Rect& rect, auto&& is_right) {
  u32 wrong = 0;
  ForEachSample(surface, rect, [&](u32 x, u32 y, u32 sample) { wrong += !is_right(x, y, sample); });
  return wrong;
}

// Each case draws into a cell of its own over random words. The model is not told about the draws,
// so it still has the words from before them, and the expected result is computed from those.
TEST_CASE("blend factors, blend operations and write masks") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  struct Case {
    Blend color, alpha;
    u32 mask = 0b1111;
  };
  std::vector<Case> cases;
  // Every factor appears in each of the four places, under the three operations that use factors.
  const auto factor = [](u32 i) { return BlendFactor(i % 15 < 2 ? i % 15 : i % 15 + 2); };
  constexpr BlendOp kOps[] = {BlendOp::kAdd, BlendOp::kSubtract, BlendOp::kRevSubtract};
  // The four places are 0, 4, 7 and 9 steps apart in the cycle of 15 factors, so each place goes
  // through all of them. In the first case the color is blended with zero and the source's alpha,
  // and the alpha with one minus the stored color and one minus the stored alpha.
  for (u32 i = 0; i < 15; ++i) {
    cases.push_back({{factor(i), kOps[i % 3], factor(i + 4)},
                     {factor(i + 7), kOps[(i + 1) % 3], factor(i + 9)}});
  }
  cases.push_back({{.op = BlendOp::kMin}, {.op = BlendOp::kMax}});
  cases.push_back({{.op = BlendOp::kMax}, {.op = BlendOp::kMin}});
  // Bit i of the mask enables component i, so this one writes the first and the third. The next
  // case lets the other two through, with blending on.
  cases.push_back({.mask = 0b0101});
  cases.push_back({cases[5].color, cases[5].alpha, 0b1010});

  const Surface surface = kTiles.AsSurface(k_8_8_8_8, 1);
  scene.Load(kTiles);
  scene.Bind(surface, {});
  for (u32 i = 0; i < 4; ++i) scene.Set(reg::kRB_BLEND_RED + i, std::bit_cast<u32>(kConstant[i]));
  for (u32 i = 0; i < cases.size(); ++i) {
    // Set after Bind, which would have reset both registers.
    scene.Set(reg::kRB_BLENDCONTROL0, cases[i].color.bits() | cases[i].alpha.bits() << 16);
    scene.Set(reg::kRB_COLOR_MASK, cases[i].mask);
    scene.Draw(Cell(i), {.color = kSource});
  }

  const EdramModel& result = scene.ReadBack(kTiles);
  for (u32 index = 0; index < cases.size(); ++index) {
    const auto& [color, alpha, mask] = cases[index];
    CAPTURE(scene.path(), index);
    CHECK(CountWrong(surface, Cell(index), [&](u32 x, u32 y, u32) {
            const Color before = DecodeColor(surface.format, scene.model().Read(surface, x, y));
            const Color after = DecodeColor(surface.format, result.Read(surface, x, y));
            for (u32 i = 0; i < 4; ++i) {
              // The factors are computed from the stored color as the format holds it, so rounding
              // on the way into the EDRAM does not count as an error.
              const float blended = (i == 3 ? alpha : color).Apply(kSource, before, i);
              // The host may round the source and the factors to 8 bits before it blends.
              const float error = std::abs(after[i] - std::clamp(blended, 0.0f, 1.0f));
              // A component that the mask lets through may be two 8-bit steps off. One that it
              // holds back must be exactly as before.
              if (mask >> i & 1 ? error > 2.0f / 255 : after[i] != before[i]) return false;
            }
            return true;
          }) == 0);
  }
}

// Draws a known color, blends a second one over it and compares with the same formula in floats.
// If the host multiplied two colors that are stored as 32nds without correction, the result would
// have the wrong scale: 0.3 * 0.8 = 0.24 would read back as 0.24 / 32 = 0.0075.
TEST_CASE("colors blend as on the guest where the host stores them in another range") {
  using enum BlendFactor;
  using enum BlendOp;
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  // The alpha is a third because two bits can hold that exactly.
  constexpr Color kStored = {0.8f, 0.1f, 0.45f, 1 / 3.0f};
  constexpr Blend kOver = {kSrcAlpha, kAdd, kOneMinusSrcAlpha};
  const struct {
    TargetFormat format;
    Blend color, alpha;
    float source_alpha = 0.6f;
  } cases[] = {
      // The guest's alpha has two bits, and the host's is a float.
      {k_2_10_10_10_FLOAT, kOver, {}, 2},
      {k_2_10_10_10_FLOAT, kOver, {}, -1},
      // The host stores a 32nd of these colors.
      {k_16_16_16_16, kOver, {kOne, kAdd, kOneMinusSrcAlpha}},
      {k_16_16_16_16, {kSrcAlpha, kRevSubtract, kOne}, {kOne, kSubtract, kOne}},
      {k_16_16_16_16, {kOne, kAdd, kOneMinusSrcAlpha}, {kZero, kAdd, kOne}},
      {k_16_16_16_16, {kConstantAlpha, kAdd, kOneMinusConstantAlpha}, {}},
      {k_16_16_16_16, {kDstColor, kAdd, kZero}, {}},
      {k_16_16_16_16, {kDstColor, kAdd, kSrcColor}, {kDstAlpha, kAdd, kZero}},
      {k_16_16_16_16, {kZero, kAdd, kOneMinusSrcColor}, {kOne, kAdd, kOne}},
      {k_16_16_16_16, {kOne, kAdd, kOneMinusSrcColor}, {kOne, kAdd, kOneMinusSrcAlpha}},
      {k_16_16_16_16, {kSrcAlpha, kAdd, kSrcColor}, {}},
      {k_16_16_16_16, {kSrcColor, kAdd, kConstantColor}, {kSrcAlpha, kAdd, kConstantAlpha}},
      {k_16_16_16_16, {kZero, kMax, kZero}, {kZero, kMin, kZero}},
  };
  for (u32 i = 0; i < 4; ++i) scene.Set(reg::kRB_BLEND_RED + i, std::bit_cast<u32>(kConstant[i]));
  for (const auto& [format, color, alpha, source_alpha] : cases) {
    CAPTURE(scene.path(), format.name(), color.source, color.dest, source_alpha);
    const Surface surface = kTiles.AsSurface(format, 1);
    Color source = {0.3f, 0.9f, 0.55f, source_alpha};
    // Besides choosing the surface, this takes back the blend of the previous case, so that the
    // first draw stores its color unblended.
    scene.Bind(surface, {});
    scene.Draw(Cell(0), {.color = kStored});
    scene.Set(reg::kRB_BLENDCONTROL0, color.bits() | alpha.bits() << 16);
    scene.Draw(Cell(0), {.color = source});

    const Color result = DecodeColor(format, scene.ReadBack(kTiles).Read(surface, 0, 0));
    // The source's alpha counts as clamped, both as a factor and as the stored alpha. An alpha of
    // 2 acts as 1, so the new color replaces the old one, and -1 acts as 0, so the old color
    // stays.
    if (format == k_2_10_10_10_FLOAT) source[3] = std::clamp(source_alpha, 0.0f, 1.0f);
    for (u32 i = 0; i < 4; ++i) {
      CAPTURE(i);
      CHECK(std::abs(result[i] - (i == 3 ? alpha : color).Apply(source, kStored, i)) < 0.005f);
    }
  }
}

// The layers of a case are drawn over each other in one cell. A value that the guest would have
// clamped when storing it shows up in a later layer, which starts from the stored value.
TEST_CASE("a 7e3 target holds only colors that the guest can store") {
  using enum BlendFactor;
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  constexpr float kNan = std::numeric_limits<float>::quiet_NaN(), kInf = INFINITY, kMax = 31.875f;
  // kHalved drops the source's color and weighs the stored one by the source's alpha, so that an
  // alpha of 0.5 halves what is there. After a draw of 100, this tells whether 31.875 was stored:
  // half of that is 15.9375, while half of 100 is still beyond the range.
  constexpr Blend kAdded = {.dest = kOne}, kHalved = {kZero, BlendOp::kAdd, kSrcAlpha};
  // The source is weighed before anything is clamped. In the case with 100 in the middle, green
  // becomes 100 * 0.125 + 1 * 0.875 = 13.375, and red becomes 0.5 * 0.875 = 0.4375.
  constexpr Blend kOver = {kSrcAlpha, BlendOp::kAdd, kOneMinusSrcAlpha};
  using Layers = std::vector<std::pair<Blend, Color>>;
  const struct {
    Layers layers;
    Color expected;
  } cases[] = {
      {{{{}, {-2, kNan, 100, 1}}, {kAdded, {0.5f, 0.5f, 0}}}, {0.5f, 0.5f, kMax}},
      {{{{}, {kInf, -kInf, 100, 1}}, {kHalved, {0, 0, 0, 0.5f}}}, {kMax / 2, 0, kMax / 2}},
      {{{{}, {1, 1, 1}}, {{.op = BlendOp::kMin}, {-1, kNan, 0.5f}}, {kAdded, {1, 1, 1}}},
       {1, 2, 1.5f}},
      {{{{}, {0, 0, 0}}, {kAdded, {100, kInf, 1}}, {kHalved, {0, 0, 0, 0.5f}}},
       {kMax / 2, kMax / 2, 0.5f}},
      // A mixed color may be negative, or larger than the sum.
      {{{{}, {1, 1, 1}}, {kAdded, {-0.5f, 0, 0}}, {kOver, {0, 100, 0, 0.125f}}},
       {0.4375f, 13.375f, 0.875f}},
      // What is not a number, or soon becomes none, gives way to later colors.
      {{{{}, {0, 0, 0}}, {kAdded, {kNan, kInf, -kInf}}, {kOver, {0.5f, 0.5f, 0.5f, 1}}},
       {0.5f, 0.5f, 0.5f}},
      {{{{}, {0, 0, 0}}, {kAdded, {kNan, kNan, kNan}}, {kAdded, {0.5f, 1, 2}}}, {0.5f, 1, 2}},
  };
  const Surface target = kTiles.AsSurface(k_2_10_10_10_FLOAT, 1);
  const Surface other{k_16_16_16_16_FLOAT, kSecondBase, target.pitch};
  scene.Bind(target, {});
  scene.Set(reg::kRB_COLOR1_INFO, other.base | other.format.code << 16);
  scene.Set(reg::kRB_BLENDCONTROL1, Blend{}.bits() * 0x10001);
  // Four bits for each target, so this opens the first two.
  scene.Set(reg::kRB_COLOR_MASK, 0xFF);
  for (u32 i = 0; i < std::size(cases); ++i) {
    for (const auto& [blend, color] : cases[i].layers) {
      scene.Set(reg::kRB_BLENDCONTROL0, blend.bits() | Blend{}.bits() << 16);
      scene.Draw(Cell(i), {.shader = PixelShader::kColorAndReversed, .color = color});
    }
  }
  // The second target gets 0, 100, 0 and -1, two of which a 7e3 format could not hold.
  scene.Draw(Cell(20), {.shader = PixelShader::kColorAndReversed, .color = {-1, 0, 100, 0}});

  const EdramModel& result = scene.ReadBack(kTiles);
  for (u32 i = 0; i < std::size(cases); ++i) {
    const Color color = DecodeColor(target.format, result.Read(target, Cell(i).x, Cell(i).y));
    for (u32 j = 0; j < 3; ++j) {
      CAPTURE(scene.path(), i, j);
      // The error allowed is relative, so an expected 0 must be exactly 0. The comparison is also
      // false for a NaN, which therefore fails.
      CHECK(std::abs(color[j] - cases[i].expected[j]) <= cases[i].expected[j] / 64);
    }
  }
  // The other target keeps its own range.
  CHECK(DecodeColor(other.format, result.Read(other, Cell(20).x, Cell(20).y)) ==
        Color{0, 100, 0, -1});
}

// Both targets share one blend constant. The first needs none for its own blend, while the second
// takes its alpha as a factor, so a host that used the constant to rescale the first would spoil
// the second.
TEST_CASE("a target blends by the constant's alpha beside one that the host stores divided") {
  using enum BlendFactor;
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const Surface divided = kTiles.AsSurface(k_16_16, 1);
  const Surface other{k_8_8_8_8, kSecondBase, divided.pitch};
  constexpr Blend kByAlpha = {kSrcAlpha, BlendOp::kAdd,
                              kDstAlpha};  // which it lacks, so that it is 1
  constexpr Blend kByConstant = {kConstantAlpha, BlendOp::kAdd, kZero};
  scene.Bind(divided, {});
  // k_8_8_8_8 has code 0, so the base alone describes the surface.
  scene.Set(reg::kRB_COLOR1_INFO, other.base);
  scene.Set(reg::kRB_BLEND_RED + 3, std::bit_cast<u32>(0.25f));
  scene.Set(reg::kRB_BLENDCONTROL0, kByAlpha.bits() | Blend{}.bits() << 16);
  scene.Set(reg::kRB_BLENDCONTROL1, kByConstant.bits() * 0x10001);
  scene.Set(reg::kRB_COLOR_MASK, 0xFF);
  scene.Draw(Cell(0), {.shader = PixelShader::kColorAndReversed, .color = {1, 1, 1, 0.5f}});
  const EdramModel& result = scene.ReadBack(kTiles);
  // The source is 1 * 0.5, and the stored color is added with a weight of 1. The expected sum
  // takes the surface to hold 0 before the draw.
  CHECK(std::abs(DecodeColor(divided.format, result.Read(divided, 0, 0))[0] - 0.5f) < 0.002f);
  // The second component of the reversed color is 1, and the constant's alpha makes it 0.25.
  CHECK(std::abs(DecodeColor(other.format, result.Read(other, 0, 0))[1] - 0.25f) < 0.005f);
}

// Writes one color, then adds another under a mask that leaves out the second component. For
// k_16_16_16_16, with a range of 30, the first component becomes 12 + 10.5 = 22.5 and the second
// stays at 3.
TEST_CASE("every color format is written, added to and masked") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const struct {
    TargetFormat format;
    u32 components;
    float range;  // of the test's colors
    float step;
  } cases[] = {
      {k_8_8_8_8, 4, 1, 1 / 255.0f},
      {k_8_8_8_8_GAMMA, 4, 1, 8 / 1023.0f},
      {k_2_10_10_10, 4, 1, 1 / 1023.0f},
      {k_2_10_10_10_AS_10_10_10_10, 4, 1, 1 / 1023.0f},
      {k_2_10_10_10_FLOAT, 4, 30, 1 / 8.0f},
      {k_2_10_10_10_FLOAT_AS_16_16_16_16, 4, 0.25f, 1 / 512.0f},
      {k_16_16, 2, -30, 1 / 1024.0f},
      {k_16_16_16_16, 4, 30, 1 / 1024.0f},
      {k_16_16_FLOAT, 2, 1000, 0.5f},
      {k_16_16_16_16_FLOAT, 4, -1000, 0.5f},
      {k_32_FLOAT, 1, 1e9f, 64},
      {k_32_32_FLOAT, 2, -1e9f, 64},
  };
  // The alphas add up to two thirds, so that two bits can hold them before and after.
  constexpr Color kFirst = {0.4f, 0.1f, 0.27f, 1 / 3.0f};
  constexpr Color kAdded = {0.35f, 0.6f, 0.05f, 1 / 3.0f};
  constexpr u32 kAddMask = 0b1101;
  // Crosses into the second row of tiles at y = 16 and, for a 64-bpp format, into the second
  // column at x = 40.
  const Rect rect{32, 8, 16, 16};
  for (const auto& [format, components, range, step] : cases) {
    CAPTURE(scene.path(), format.name());
    const auto widen = [&](Color color) {
      // Alpha is not scaled in the 32-bpp formats with four components, since it ends at 1 even
      // where the colors go further.
      const bool has_two_bit_alpha = components == 4 && !format.is_64bpp();
      for (u32 i = 0; i < (has_two_bit_alpha ? 3 : 4); ++i) color[i] *= range;
      return color;
    };
    const Surface surface = kTiles.AsSurface(format, 1);
    scene.Bind(surface, {});
    scene.Draw(rect, {.color = widen(kFirst)});
    // Has to come after the first draw, which relies on the plain replacement that Bind sets up.
    scene.Set(reg::kRB_BLENDCONTROL0, Blend{.dest = BlendFactor::kOne}.bits() * 0x10001);
    scene.Set(reg::kRB_COLOR_MASK, kAddMask);
    scene.Draw(rect, {.color = widen(kAdded)});

    const EdramModel& result = scene.ReadBack(kTiles);
    CHECK(CountWrong(surface, rect, [&](u32 x, u32 y, u32) {
            Color color = DecodeColor(format, result.Read(surface, x, y));
            for (u32 i = 0; i < components; ++i) {
              // The decoded color still has the guest's gamma curve, while the colors drawn are
              // linear. Alpha has no curve.
              if (format == k_8_8_8_8_GAMMA && i != 3) color[i] = xenos::PWLGammaToLinear(color[i]);
              const float expected = widen(kFirst)[i] + (kAddMask >> i & 1) * widen(kAdded)[i];
              // Written as a negated comparison so that a NaN counts as wrong.
              if (!(std::abs(color[i] - expected) <= 2 * step)) return false;
            }
            return true;
          }) == 0);
  }
}

// Sampling decodes the gamma curve and writing to the target encodes it again. The round trip has
// to give back each of the 256 codes exactly, in all four components.
TEST_CASE("every gamma code that is read from a texture is drawn unchanged") {
  const auto [path, as_unorm16] = GENERATE(
      table<std::string, std::string>({{"rtv", "true"}, {"rtv", "false"}, {"rov", "true"}}));
  CAPTURE(path, as_unorm16);
  EdramScene scene({.path = path, .variables = {{"gamma_render_target_as_unorm16", as_unorm16}}});
  std::string codes;
  // Repeats the code in each byte of the texel: 0x12 becomes 0x12121212.
  for (u32 code = 0; code < 256; ++code) codes += fmt::format(" {:#x}", code * 0x01010101);
  const Surface surface = kTiles.AsSurface(k_8_8_8_8_GAMMA, 1);
  scene.Bind(surface, {});
  // The texture lies below the memory that the scene allocates from, so the destination of
  // ReadBack cannot overwrite it.
  scene.Run("memory 0x03000000" + codes +
            "\ntexture tf1 0x03000000 256x1 sign_x=Gamma sign_y=Gamma sign_z=Gamma");
  scene.Draw({0, 0, 256, 1}, {.shader = PixelShader::kTexture});
  const EdramModel& result = scene.ReadBack(kTiles);
  // Collected in a list, so that a failure shows which codes changed.
  std::vector<u64> changed;
  for (u32 code = 0; code < 256; ++code) {
    if (result.Read(surface, code, 0) != code * 0x01010101) changed.push_back(code);
  }
  CHECK(changed == std::vector<u64>{});
}

// Draws every case at the same depth over stored depths around it. The color tells whether a pixel
// passed and the depth word tells whether it was written, and both are checked against the words
// from before the draws.
TEST_CASE("depth functions, with the depth from each of its three sources") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  // A depth that both formats and the host hold exactly, and its field in each.
  constexpr float kDepth = 0.25f;
  // As a 24-bit fraction, 0.25 * 0xFFFFFF is 4194303.75, which rounds to 0x400000. The float
  // format has its exponent in the top four bits, where 13 stands for 2^-2, and the fraction below
  // it is 0.
  const auto [format, field] =
      GENERATE(std::pair{kD24S8, 0x400000u}, std::pair{kD24FS8, 0xD00000u});
  const Surface color = kTiles.AsSurface(k_8_8_8_8, 1);
  const Surface depth{format, kSecondBase, color.pitch};
  // The interlock path tests early, late without a pixel shader, or late with the shader's depth.
  constexpr PixelShader kShaders[] = {PixelShader::kColor, PixelShader::kNone,
                                      PixelShader::kColorAndDepth};
  // Used for drawing and again for checking, so that both passes visit the same cells with the
  // same settings.
  const auto for_each_case = [&](auto&& visit) {
    for (u32 i = 0; i < 8 * std::size(kShaders); ++i) {
      // Each function is a pipeline with host render targets, so one shader tries them all.
      const auto function = CompareFunction(i % 8);
      if (i >= 8 && scene.path() == "rtv" && function != CompareFunction::kLess) continue;
      // One function runs with writes off, to show that the test alone decides about the color and
      // that the depth then stays.
      visit(Cell(i), function, kShaders[i / 8], function != CompareFunction::kNotEqual);
    }
  };

  // The stored depths are just below, at and just above the drawn one.
  scene.Load(kTiles, [&](u32 x, u32 y) {
    // The color half starts at 0. In the depth half, columns 0, 1 and 2 hold field - 16, field and
    // field + 16, and so on in turn. The stencil is the low byte of x, which shows whether a depth
    // write preserves it.
    return y < 32 ? 0 : (field + (x % 3 - 1) * 16) << 8 | (x & 0xFF);
  });
  scene.Bind(color, depth);
  for_each_case([&](Rect cell, CompareFunction function, PixelShader shader, bool writes) {
    scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(function, writes));
    // If the shader exports the depth, the quad itself lies at 0.9, so that a test with the
    // rasterizer's depth would give other results.
    scene.Draw(cell, {.shader = shader,
                      .color = {1, 1, 1, 1},
                      .z = shader == PixelShader::kColorAndDepth ? 0.9f : kDepth,
                      .shader_depth = kDepth});
  });

  const EdramModel& result = scene.ReadBack(kTiles);
  for_each_case([&](Rect cell, CompareFunction function, PixelShader shader, bool writes) {
    CAPTURE(scene.path(), format, function, shader);
    CHECK(CountWrong(depth, cell, [&](u32 x, u32 y, u32) {
            const u32 before = static_cast<u32>(scene.model().Read(depth, x, y));
            // Where the layer emulates 24-bit depth, it does not round the rasterizer's.
            if (scene.path() == "rtv" && format == kD24S8 && before >> 8 == field) return true;
            // With kLess and a field of 0x400000, column 2 holds 0x400010 and passes, while column
            // 0 holds 0x3FFFF0 and fails.
            const bool passes = Passes(function, field, before >> 8);
            const bool is_white = result.Read(color, x, y) == 0xFFFFFFFF;
            // Without a pixel shader the color has to stay at 0 even where the test passes. The
            // depth word takes the new depth but keeps its stencil.
            return is_white == (passes && shader != PixelShader::kNone) &&
                   result.Read(depth, x, y) ==
                       (passes && writes ? field << 8 | (before & 0xFF) : before);
          }) == 0);
  });
}

// Each function is drawn twice, with different operations and write masks. Every cell has columns
// with eight stencils and rows in which the depth test passes or fails, so that all three
// operations are reached where the function allows it.
TEST_CASE("stencil functions and operations") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const Surface color = kTiles.AsSurface(k_8_8_8_8, 1);
  const Surface depth{kD24S8, kSecondBase, color.pitch};
  // The read mask drops bits 4 and 5. The stored stencil 0x75 therefore counts as 0x45 and equals
  // the reference, though the full bytes differ.
  constexpr u32 kReference = 0x45, kReadMask = 0xCF;
  const auto write_mask = [](u32 i) { return i < 8 ? 0xFFu : 0x3Cu; };
  // The places are 0 for a failed stencil test, 1 for a pass and 2 for a failed depth test. Case 0
  // uses operations 0, 3 and 6. Case 8 has the same function but uses 1, 4 and 7, because i / 8
  // shifts them by one.
  const auto op = [](u32 i, u32 place) { return StencilOp((i + i / 8 + 3 * place) % 8); };

  // The depth test passes in every other row.
  scene.Load(kTiles, [&](u32 x, u32 y) {
    constexpr u32 kStencils[] = {0, 1, 0x44, 0x45, 0x75, 0x46, 0xFE, 0xFF};
    // The depths are 0.75 in odd rows and 0.0625 in even ones, and the quad at 0.25 is less than
    // the first alone.
    return y < 32 ? 0 : (y % 2 ? 0xC0000000 : 0x10000000) | kStencils[x % 8];
  });
  scene.Bind(color, depth);
  for (u32 i = 0; i < 16; ++i) {
    scene.Set(reg::kRB_STENCILREFMASK, kReference | kReadMask << 8 | write_mask(i) << 16);
    scene.Set(reg::kRB_DEPTHCONTROL,
              DepthControl(CompareFunction::kLess, true) |
                  StencilControl(CompareFunction(i % 8), op(i, 0), op(i, 1), op(i, 2)));
    scene.Draw(Cell(i), {.color = {1, 1, 1, 1}, .z = 0.25f});
  }

  const EdramModel& result = scene.ReadBack(kTiles);
  for (u32 i = 0; i < 16; ++i) {
    CAPTURE(scene.path(), i);
    CHECK(CountWrong(depth, Cell(i), [&](u32 x, u32 y, u32) {
            const u32 before = static_cast<u32>(scene.model().Read(depth, x, y));
            // The stencil test comes first, and the result of the depth test matters only where it
            // passes. The comparison has the reference on the left.
            const u32 place =
                !Passes(CompareFunction(i % 8), kReference & kReadMask, before & kReadMask) ? 0
                : y % 2                                                                     ? 1
                                                                                            : 2;
            const u32 changed = ApplyStencilOp(op(i, place), before & 0xFF, kReference);
            // Bits outside the write mask keep their old values. In case 8, whose function does
            // not pass, the operation gives 0, and a stored 0xFF becomes 0xC3 under the mask 0x3C.
            const u32 stencil = (changed & write_mask(i)) | (before & 0xFF & ~write_mask(i));
            // Only a pixel that passes both tests is colored and gets the new depth, while the
            // stencil may change in all three places.
            return result.Read(color, x, y) == (place == 1 ? 0xFFFFFFFF : 0) &&
                   result.Read(depth, x, y) ==
                       ((place == 1 ? 0x40000000 : before & ~0xFFu) | stencil);
          }) == 0);
  }
}

// Four columns of each cell combine two stored stencils with a passing and a failing depth test.
// The front and back states give different results in them, so the stencils read back tell which
// state was used.
TEST_CASE("back faces have their own stencil state") {
  using enum StencilOp;
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const Surface depth = kTiles.AsSurface(kD24S8, 1);
  // What becomes of the stencils 0x11 and 0x22 where the depth test passes, and where it fails.
  using Stencils = std::array<u64, 4>;
  constexpr Stencils kFront = {0x00, 0x23, 0x00, 0x22}, kBack = {0x15, 0x21, 0x15, 0x2D};
  // Host render targets have one reference and one pair of masks for both faces.
  constexpr Stencils kBackWithFrontMasks = {0x10, 0x11, 0xEE, 0x11};
  const struct {
    const char* mode;  // the quad is clockwise
    bool two_sided;
    Stencils expected;
  } cases[] = {{"front_is_clockwise=1", true, kFront},
               {"", false, kFront},
               {"cull_front=1", true, kBack},
               {"", true, scene.path() == "rov" ? kBack : kBackWithFrontMasks}};
  // With reference 0x11, the stencil 0x11 is not greater and becomes 0 whatever the depth. 0x22
  // passes and becomes 0x23, or stays where the depth test fails.
  const u32 front = StencilControl(CompareFunction::kLess, kZero, kIncrementClamp, kKeep);
  // With the back's own reference 0x25, read mask 0xF0 and write mask 0x0F, 0x11 fails and takes
  // just the low digit of the reference: 0x15. 0x22 passes and is decremented to 0x21, or inverted
  // to 0x2D where the depth test fails. With the front's reference and full masks, it is 0x11 that
  // passes instead.
  const u32 back = StencilControl(CompareFunction::kEqual, kReplace, kDecrementClamp, kInvert);

  // Bit 0 of x chooses the stencil and bit 1 the depth, which gives the columns the order of
  // Stencils.
  scene.Load(kTiles, [](u32 x, u32) { return (x & 2 ? 0 : 0xC0000000) | (x & 1 ? 0x22 : 0x11); });
  scene.Bind({}, depth);
  scene.Set(reg::kRB_STENCILREFMASK, 0xFF'FF'11);
  scene.Set(reg::kRB_STENCILREFMASK_BF, 0x0F'F0'25);
  for (u32 i = 0; i < std::size(cases); ++i) {
    // The back's function and operations start at bit 20, in the order that the front's have from
    // bit 8. Shifting down by 8 first drops the enable bit. Bit 7 turns the back's state on.
    scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(CompareFunction::kLess, false) | front |
                                         cases[i].two_sided << 7 | back >> 8 << 20);
    scene.Run(std::string("set PA_SU_SC_MODE_CNTL 0 ") + cases[i].mode);
    scene.Draw(Cell(i), {.shader = PixelShader::kNone, .z = 0.25f});
  }
  // Keeps the face and cull modes of the cases from carrying over into the resolve of ReadBack.
  scene.Run("set PA_SU_SC_MODE_CNTL 0");

  const EdramModel& result = scene.ReadBack(kTiles);
  for (u32 i = 0; i < std::size(cases); ++i) {
    CAPTURE(scene.path(), i);
    Stencils stencils;
    for (u32 x = 0; x < 4; ++x) stencils[x] = result.Read(depth, Cell(i).x + x, 0) & 0xFF;
    CHECK(stencils == cases[i].expected);
  }
}

// The front and back offsets have opposite signs and different sizes, so that the stored depth
// shows which was applied. In the third case neither face is enabled, and the separate bit for
// other primitives must not move the quad.
TEST_CASE("the polygon offset of the drawn face is added to the depth") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const Surface depth = kTiles.AsSurface(kD24S8, 1);
  // The scales are in sixteenths, and the steeper slope is 2^-8.
  const struct {
    const char* mode;  // the quad is clockwise
    double offset;
  } cases[] = {{"poly_offset_front_enable=1 front_is_clockwise=1", 2 * 0x1p-8 + 0x1p-10},
               {"poly_offset_front_enable=1 cull_front=1", -0x1p-8 - 0x1p-11},
               {"poly_offset_back_enable=0 poly_offset_para_enable=1", 0}};
  scene.Bind({}, depth);
  scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(CompareFunction::kAlways, true));
  // In order, the front's scale and offset, then the back's. A scale of 32 counts as 2, so the
  // front moves by twice the slope of 2^-8 plus 2^-10.
  scene.Run("set PA_SU_POLY_OFFSET_FRONT_SCALE 32.0 0.0009765625 -16.0 -0.00048828125");
  // Where 24-bit depth is stored as floats, a sloped offset's constant part is exact only from 0.5.
  const Quad quad{.shader = PixelShader::kNone, .z = 0.75f, .dz_dx = 0x1p-10f, .dz_dy = 0x1p-8f};
  for (const auto& [mode, offset] : cases) {
    CAPTURE(scene.path(), mode);
    // The case's own fields come last, so that the third one can turn the back's offset off again.
    scene.Run(std::string("set PA_SU_SC_MODE_CNTL 0 poly_offset_back_enable=1 ") + mode);
    scene.Draw(Cell(0), quad);
    scene.Run("set PA_SU_SC_MODE_CNTL 0");
    const double actual = (scene.ReadBack(kTiles).Read(depth, 0, 0) >> 8) / double{0xFFFFFF};
    // The pixel's center is half a pixel from the origin, which adds half of each slope. The
    // tolerance is about eight steps of a 24-bit depth.
    CHECK(std::abs(actual - (quad.z + (quad.dz_dx + quad.dz_dy) / 2 + offset)) < 0x1p-21);
  }
}

// Draws the same depth twice, the second time passing only where the stored depth is equal. The
// stencil records whether that worked, so the test covers both the size of the offset and its
// repeatability.
TEST_CASE("a constant polygon offset moves every depth equally far") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const DepthRenderTargetFormat format = GENERATE(kD24S8, kD24FS8);
  const Surface depth = kTiles.AsSurface(format, 1);
  scene.Bind({}, depth);
  const auto draw = [&](float z, CompareFunction function, StencilOp pass) {
    scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(function, true) |
                                         StencilControl(CompareFunction::kAlways, {}, pass, {}));
    scene.Draw(Cell(0), {.shader = PixelShader::kNone, .z = z});
  };
  // The reference is 1 and both masks are full, so the second draw leaves a stencil of 1 where its
  // depth is equal.
  scene.Set(reg::kRB_STENCILREFMASK, 0xFFFF01);
  for (const float offset : {0.0001f, -0.0001f, 0.0000003f, 0.25f}) {
    scene.Run(
        fmt::format("set PA_SU_POLY_OFFSET_FRONT_SCALE 0.0 {0:.9f} 0.0 {0:.9f}\n"
                    "set PA_SU_SC_MODE_CNTL 0 poly_offset_front_enable=1 poly_offset_back_enable=1",
                    offset));
    for (const float z : {0.7f, 0.25f, 0.0625f, 0.001f, 0x1p-20f}) {
      // The host's largest bias of a float depth is 128 times that depth.
      if (format == kD24FS8 && std::abs(offset) > 128 * z) continue;
      CAPTURE(scene.path(), format, offset, z);
      draw(z, CompareFunction::kAlways, StencilOp::kZero);
      // A second pass has the same offset.
      draw(z, CompareFunction::kEqual, StencilOp::kReplace);
      const u64 word = scene.ReadBack(kTiles).Read(depth, 0, 0);
      // The sum can leave the range: 2^-20 - 0.0001 is below 0 and must be stored as 0.
      const double expected = std::clamp(z + offset, 0.0f, 1.0f);
      if (format == kD24S8) {
        CHECK(std::abs((word >> 8) - expected * 0xFFFFFF) <= 2);
      } else {
        // Host render targets round the offset, so that it needs few pipelines.
        const float rounding = std::min(std::abs(offset) / 256, 0x1p-21f);
        // The first term allows for the 20-bit fraction and shrinks with the depth. The second
        // leaves some room where the expected depth is 0 or close to it.
        CHECK(std::abs(xenos::Float20e4To32(word >> 8) - expected) <=
              expected * 0x1p-19 + 0x1p-33 + rounding);
      }
      // The first draw set the stencil to 0, so a 1 means that the second one computed exactly the
      // same depth.
      CHECK((word & 0xFF) == 1);
    }
  }
}

// The model is changed just where a pixel should survive. The comparison at the end covers all the
// tiles, so a depth or color written by a rejected pixel shows up as well.
TEST_CASE("a pixel that is killed or fails the alpha test writes no depth") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const Surface color = kTiles.AsSurface(k_8_8_8_8, 1);
  const Surface depth{kD24S8, kSecondBase, color.pitch};
  scene.Load(kTiles);
  scene.Bind(color, depth);
  scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(CompareFunction::kAlways, true));
  // Records a white color and a depth of 0.25 in the model. The stencil stays, as no stencil
  // operation is enabled.
  const auto expect_drawn = [&](const Rect& rect) {
    scene.model().Fill(color, rect, 0xFFFFFFFF);
    ForEachSample(depth, rect, [&](u32 x, u32 y, u32) {
      scene.model().Write(depth, x, y, 0, 0x40000000 | (scene.model().Read(depth, x, y) & 0xFF));
    });
  };

  // An odd column splits quads between killed and living pixels.
  scene.Draw({0, 0, 16, 8},
             {.shader = PixelShader::kKill, .color = {1, 1, 1, 1}, .z = 0.25f, .kill_from_x = 5});
  // The shader kills from column 5 on, so columns 0 to 4 remain of the 16.
  expect_drawn({0, 0, 5, 8});

  // The function is in the low bits and bit 3 enables the test. An alpha of 0.4 is not greater
  // than 0.5, so nothing is expected in Cell(2), while the alpha of 1 passes in Cell(3).
  scene.Set(reg::kRB_COLORCONTROL, u32(CompareFunction::kGreater) | 1 << 3);
  scene.Set(reg::kRB_ALPHA_REF, std::bit_cast<u32>(0.5f));
  scene.Draw(Cell(2), {.color = {1, 1, 1, 0.4f}, .z = 0.25f});
  scene.Draw(Cell(3), {.color = {1, 1, 1, 1}, .z = 0.25f});
  expect_drawn(Cell(3));
  CHECK(scene.CompareWords(kTiles) == "");
}

// The quad's edges run through pixel centers, from 16.5 to 48.5 across and from 2.5 to 10.5 down.
// Pixels on the border are then covered in part, and the model gets only the samples on the
// inside.
TEST_CASE("an edge through a pixel writes the samples on its inner side") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  // Of the four samples, the first two are left of the pixel's center and the even ones above it.
  // Of two, the first is the upper left one and the second the lower right one.
  for (const u32 samples : {1, 2, 4}) {
    // The wide format has two components, and 0x3F800000 is 1.0 as a float.
    for (const auto [format, white] : {std::pair{k_8_8_8_8, u64{0xFFFFFFFF}},
                                       std::pair{k_32_32_FLOAT, u64{0x3F800000'3F800000}}}) {
      CAPTURE(scene.path(), samples, format);
      const Surface color = kTiles.AsSurface(format, samples);
      const Surface depth{kD24FS8, kSecondBase, color.pitch, samples};
      // The low byte is 0 in every word, so the depth surface starts with a stencil of 0. The
      // depth words expected below rely on that.
      scene.Load(kTiles, [&](u32 x, u32 y) { return x << 16 | y << 8; });
      scene.Bind(color, depth);
      scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(CompareFunction::kAlways, true));
      scene.Draw({16, 2, 32, 8}, {.color = {1, 1, 1, 1}, .z = 0.25f, .offset = 0.5f});

      ForEachSample(color, {16, 2, 33, 9}, [&](u32 x, u32 y, u32 sample) {
        // A single sample lies in the center, exactly on the edges. It counts as right and lower
        // because the rasterizer includes left and top edges but not right and bottom ones.
        const bool is_right = samples == 1 || (samples == 2 ? sample == 1 : sample >= 2);
        const bool is_lower = samples == 1 || sample % 2 == 1;
        // Samples right of the center are covered from column 16 to 47, and those left of it from
        // 17 to 48. The rows work the same way with 2 and 10.
        if (x == (is_right ? 48 : 16) || y == (is_lower ? 10 : 2)) return;
        scene.model().Write(color, x, y, sample, white);
        // This is 0.25 in the float depth format, shifted above a stencil of 0.
        scene.model().Write(depth, x, y, sample, 0xD0000000);
      });
      CHECK(scene.CompareWords(kTiles) == "");
      if (samples != 4 || format != k_8_8_8_8) continue;
      // Resolves the average of the samples over a rectangle that reaches past both side edges, so
      // that it has pixels of which only some samples are white.
      CHECK(scene.CompareResolve({.source = color, .rect = {8, 0, 48, 16}, .sample_select = 6}) ==
            "");
    }
  }
}

// The steps in depth between samples are thousands of times the tolerance, so that a sample with
// another one's position is noticed. Four sixteenths across alone change the depth by 2^-8, or
// about 65536 steps of the 24-bit format.
TEST_CASE("each sample has the depth of the plane at its position") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  for (const u32 samples : {1, 2, 4}) {
    CAPTURE(scene.path(), samples);
    const Surface depth = kTiles.AsSurface(kD24S8, samples);
    const Rect rect{0, 0, 16, 16};
    const Quad quad{.shader = PixelShader::kNone, .z = 0.25f, .dz_dx = 0x1p-6f, .dz_dy = 0x1p-9f};
    scene.Bind({}, depth);
    scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(CompareFunction::kAlways, true));
    scene.Draw(rect, quad);

    const EdramModel& result = scene.ReadBack(kTiles);
    CHECK(CountWrong(depth, rect, [&](u32 x, u32 y, u32 sample) {
            // In the order of the sample numbers: down the left side, then down the right. Two
            // samples use the first and the last of these positions, hence 3 * sample, and a
            // single one is in the center.
            constexpr std::pair<int, int> kSixteenths[] = {{6, 2}, {2, 10}, {14, 6}, {10, 14}};
            const auto [dx, dy] =
                samples == 1 ? std::pair{8, 8} : kSixteenths[samples == 2 ? 3 * sample : sample];
            const double z = quad.z + quad.dz_dx * (x + dx / 16.0) + quad.dz_dy * (y + dy / 16.0);
            return std::abs((result.Read(depth, x, y, sample) >> 8) - z * 0xFFFFFF) <= 8;
          }) == 0);
  }
}

// Each section first draws with both targets apart, then moves the second one onto the base of the
// first and draws again. After that, the first target must have the second draw's color, and the
// place where the other target was must have kept what the first draw left.
TEST_CASE("a draw neither tests nor writes a target whose base an earlier color target has") {
  EdramScene scene({.path = GENERATE("rtv", "rov")});
  const u32 samples = GENERATE(1, 4);
  CAPTURE(scene.path(), samples);
  const Surface color = kTiles.AsSurface(k_8_8_8_8, samples);
  const Surface depth{kD24S8, kSecondBase, color.pitch, samples};
  const Surface second_color{k_8_8_8_8, kSecondBase, color.pitch, samples};
  // As depth words these hold the largest depth with a stencil of 0, so the first draw passes its
  // test.
  scene.Load(kTiles, [](u32, u32) { return 0xFFFFFF00; });
  scene.Bind(color, depth);

  // The first draw writes the slot's surface, where the next one must not look for it.
  SECTION("depth") {
    scene.Set(reg::kRB_DEPTHCONTROL, DepthControl(CompareFunction::kLess, true));
    scene.Draw(Cell(0), {.z = 0.25f});
    // kD24S8 has code 0, so this is the color surface's base alone.
    scene.Set(reg::kRB_DEPTH_INFO, color.base);
    // This is behind the 0.25 of the first draw. If it were still tested against that depth, it
    // would fail and the color would stay at 0.
    scene.Draw(Cell(0), {.color = {0, 1, 0, 0}, .z = 0.5f});
    scene.model().Fill(depth, Cell(0), 0x40000000);
  }
  SECTION("the second color") {
    scene.Set(reg::kRB_BLENDCONTROL1, Blend{}.bits() * 0x10001);
    scene.Set(reg::kRB_COLOR_MASK, 0xFF);
    scene.Set(reg::kRB_COLOR1_INFO, second_color.base);
    scene.Draw(Cell(0), {.shader = PixelShader::kColorAndReversed, .color = {1, 0, 0, 0}});
    scene.Set(reg::kRB_COLOR1_INFO, color.base);
    // The second output is blue here. Were it written to the shared base, it would show up as
    // 0x00FF0000 instead of the green of the first.
    scene.Draw(Cell(0), {.shader = PixelShader::kColorAndReversed, .color = {0, 1, 0, 0}});
    // Comes from the first draw, whose red arrives in the second target's alpha.
    scene.model().Fill(second_color, Cell(0), 0xFF000000);
  }
  // Both sections end with green in the first target, over whatever their first draw put there.
  scene.model().Fill(color, Cell(0), 0x0000FF00);
  CHECK(scene.CompareWords(kTiles) == "");
}

}  // namespace
}  // namespace qel::test
