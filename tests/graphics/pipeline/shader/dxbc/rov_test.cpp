// The interlock path: what a draw leaves in the EDRAM.

#include <cmath>

#include "graphics/pipeline/shader/dxbc/draw_fixture.h"

namespace qel::graphics {
namespace {

using test::Float4;
using Format = xenos::ColorRenderTargetFormat;

constexpr u32 kTile = 1280;
// The words of pixel (0, 0): depth is in tile 0, with its halves exchanged, and color from tile 1.
constexpr u32 kDepth = 40, kColor = kTile;

// The factors and the operation fit in 13 bits, and the multiplication repeats them in the upper
// half for alpha. Factors 1 and 6 with an operation of value 0 give 0x06010601.
constexpr u32 BlendControl(u32 source, xenos::BlendOp op, u32 destination) {
  return (source | u32(op) << 5 | destination << 8) * 0x10001;
}

class RovDraw : public test::DrawFixture {
 public:
  // The comma expression sets the interlock in the copied options before the base class gets them;
  // the constructor's body would be too late. The defaults make a draw replace the first color
  // word with 1.0.
  explicit RovDraw(std::string_view shader = "exece\n max oC0, c0, c0", Options options = {})
      : DrawFixture(shader, (options.interlock = true, options)) {
    system.edram_rt_base_dwords_scaled[0] = kColor * options.scale * options.scale;
    system.edram_rt_blend_factors_ops[0] = BlendControl(1, xenos::BlendOp::kAdd, 0);
    SetFormat(Format::k_32_FLOAT, NAN, NAN);
    constants[0] = {1, 1, 1, 1};
  }

  void SetFormat(Format format, float minimum, float maximum) {
    system.edram_rt_format_flags[0] = GetRtFormatFlags(format);
    system.edram_rt_clamp[0] = {minimum, minimum, maximum, maximum};
  }
  // Keeps only the flags below the depth and stencil one, so that no setting above it stays behind
  // from a former call. This relies on SystemFlagRovDepthStencil being a single bit.
  void EnableDepth(u32 flags) {
    system.flags &= SystemFlagRovDepthStencil - 1;
    system.flags |= SystemFlagRovDepthStencil | flags;
  }
  // 0x3F800000 is 1.0, so this works only for a 32-bit float target and a red of 1. The offset
  // counts words.
  bool color_written(u32 offset = 0) const { return edram[kColor + offset] == 0x3F800000; }
};

constexpr u32 kDepthAlways = 7 << kSystemFlagRovDepthFunctionShift;

TEST_CASE("Colors are packed in every format, and survive unpacking") {
  // In 8_8_8_8, 0.5 * 255 rounds up to 0x80, -1 clamps to 0 and 2 to 0xFF. In the gamma format
  // green 0.25 becomes 0x7F, but alpha 0.25 stays linear at 0x40. In 16_16, 1 out of 32 is 0x0400
  // and -32 is 0x8001.
  const struct {
    Format format;
    float minimum, maximum;
    Float4 color;
    std::array<u32, 2> words;  // a 32-bit format fills the second from the next pixel
  } cases[] = {
      {Format::k_8_8_8_8, 0, 1, {1, 0.5f, -1, 2}, {0xFF0080FF, 0xFF0080FF}},
      {Format::k_8_8_8_8_GAMMA, 0, 1, {1, 0.25f, 33.0f / 1023, 0.25f}, {0x40217FFF, 0x40217FFF}},
      {Format::k_2_10_10_10_AS_10_10_10_10, 0, 1, {1, 0, 0.5f, 0.4f}, {0x600003FF, 0x600003FF}},
      {Format::k_2_10_10_10_FLOAT, 0, 31.875f, {99, 1, -0.0f, 1}, {0xC00603FF, 0xC00603FF}},
      {Format::k_16_16, -32, 32, {-32, 1}, {0x04008001, 0x04008001}},
      {Format::k_16_16_16_16, -32, 32, {32, 0, -1, 1}, {0x00007FFF, 0x0400FC00}},
      {Format::k_16_16_FLOAT, -65504, 65504, {1, -2}, {0xC0003C00, 0xC0003C00}},
      {Format::k_16_16_16_16_FLOAT, -65504, 65504, {1, -2, 0.5f, 0}, {0xC0003C00, 0x00003800}},
      {Format::k_32_32_FLOAT, NAN, NAN, {1, -2}, {0x3F800000, 0xC0000000}},
  };
  RovDraw draw;
  for (const auto& [format, minimum, maximum, color, words] : cases) {
    draw.SetFormat(format, minimum, maximum);
    draw.constants[0] = color;
    // The second draw blends the destination alone.
    for (const u32 source_factor : {1, 0}) {
      CAPTURE(format, source_factor);
      // The first draw stores the source and the second must rewrite what it left, so bits lost
      // between unpacking and packing show up there.
      draw.system.edram_rt_blend_factors_ops[0] =
          BlendControl(source_factor, xenos::BlendOp::kAdd, !source_factor);
      draw.Draw();
      CHECK(std::array{draw.edram[kColor], draw.edram[kColor + 1]} == words);
    }
  }
}

TEST_CASE("Blending applies every factor and operation, then the keep mask") {
  using enum xenos::BlendOp;
  // Red and alpha, as half floats that hold every result exactly.
  const auto decode = [](u32 half) {
    // Handles zeros and normal numbers only. 0x3B00 has exponent 14 - 15 = -1 and mantissa 768 /
    // 1024, so it is 1.75 / 2 = 0.875.
    return half & 0x7FFF ? std::ldexp((half & 0x8000 ? -1 : 1) * (1 + (half & 1023) / 1024.0f),
                                      i32(half >> 10 & 31) - 15)
                         : 0.0f;
  };
  RovDraw draw;
  draw.SetFormat(Format::k_16_16_16_16_FLOAT, -65504, 65504);
  draw.constants[0] = {2, 0, 0, 0.25f};
  draw.system.edram_blend_constant = {3, 0, 0, 5};
  const auto blend = [&](u32 control) {
    draw.edram[kColor] = 0x4400;          // red 4
    draw.edram[kColor + 1] = 0x3B000000;  // alpha 0.875
    draw.system.edram_rt_blend_factors_ops[0] = control;
    draw.Draw();
    return std::pair{decode(draw.edram[kColor] & 0xFFFF), decode(draw.edram[kColor + 1] >> 16)};
  };

  // Indexed by the factor's code. Codes 4 to 7 are source color, its complement, source alpha and
  // its complement: 2, -1, 0.25, 0.75. The same four follow for the destination and then for the
  // blend constant. Code 16 is the smaller of source alpha 0.25 and 1 - 0.875.
  const float color[] = {0, 1, 0, 0, 2, -1, .25f, .75f, 4, -3, .875f, .125f, 3, -2, 5, -4, .125f};
  const float alpha[] = {0,     1,     0,     0, .25f, .75f, .25f, .75f, .875f,
                         .125f, .875f, .125f, 5, -4,   5,    -4,   1};
  for (u32 factor = 0; factor < std::size(color); ++factor) {
    CAPTURE(factor);
    CHECK(blend(BlendControl(factor, kAdd, 1)) ==
          std::pair{2 * color[factor] + 4, 0.25f * alpha[factor] + 0.875f});
  }
  // Red is 2 - 4 * 0.25 = 1, alpha 0.25 - 0.875 * 0.25 = 0.03125.
  CHECK(blend(BlendControl(1, kSubtract, 6)) == std::pair{1.0f, 0.03125f});
  CHECK(blend(BlendControl(1, kRevSubtract, 1)) == std::pair{2.0f, 0.625f});
  // Both factors are 0, yet the operands come out whole: minimum and maximum ignore the factors.
  CHECK(blend(BlendControl(0, kMin, 0)) == std::pair{2.0f, 0.25f});
  CHECK(blend(BlendControl(0, kMax, 0)) == std::pair{4.0f, 0.875f});

  // The mask covers the low half of the first word, so red keeps its 4 while alpha is replaced.
  draw.system.edram_rt_keep_mask[0] = {0xFFFF, 0};
  CHECK(blend(BlendControl(1, kAdd, 0)) == std::pair{4.0f, 0.25f});
}

TEST_CASE("Samples land at their tiled addresses") {
  SECTION("one sample, at scale 2") {
    RovDraw draw("exece\n max oC0, r1, r1",
                 {.scale = 2, .width = 100, .height = 4, .modification = {1, 0, 1, 1}});
    draw.EnableDepth(kDepthAlways | SystemFlagRovDepthWrite);
    draw.vertex_depths.fill(1);
    draw.SetFormat(Format::k_32_32_FLOAT, NAN, NAN);
    draw.Draw();
    // Host pixel (90, 3) is in the right half of a depth tile, and in the second 64-bit tile.
    CHECK(draw.edram[3 * 160 + 10] == 0xFFFFFF00);
    // Exchanging the halves of a depth tile moves columns by 80, so this is column 100, one past
    // the right edge.
    CHECK(draw.edram[3 * 160 + 20] == 0);
    // A 64-bit tile is 80 host pixels wide at scale 2, so pixel 90 is column 10 of the second one,
    // with two words per pixel. The guest position is (90, 3) / 2.
    CHECK(std::bit_cast<float>(draw.edram[2 * 4 * kTile + 3 * 160 + 20]) == 45);
    CHECK(std::bit_cast<float>(draw.edram[2 * 4 * kTile + 3 * 160 + 21]) == 1.5f);
  }
  SECTION("four samples, thinned by alpha to mask") {
    RovDraw draw("exece\n max oC0, c0, c0", {.samples = 4, .width = 1, .height = 1});
    draw.system.sample_count_log2 = {1, 1};
    draw.system.alpha_to_mask = 0x100;
    draw.constants[0][3] = 0.6f;
    draw.EnableDepth(kDepthAlways | SystemFlagRovDepthWrite);
    draw.Draw();
    for (const auto [offset, covered] :
         {std::pair{0, false}, {80, true}, {1, true}, {81, false}, {2, false}}) {
      CAPTURE(offset);
      CHECK(draw.color_written(offset) == covered);
      // Depth must be thinned along with color. Offsets 1 and 80 are the samples to the right and
      // below; offset 2 lies outside the single pixel.
      CHECK((draw.edram[kDepth + offset] != 0) == covered);
    }
  }
}

TEST_CASE("The depth test works in its early and both late forms") {
  for (const char* shader :
       {"exece\n max oC0, c0, c0", "exece\n max oC0, c0, c0\n max oDepth.x, c1, c1",
        "exece\n max oC0, c0, c0\n max eM0, c1, c1"}) {
    RovDraw draw(shader);
    // Equals the depth that the vertices give, so one set of expectations serves all three
    // shaders.
    draw.constants[1][0] = 0.5f;
    const auto test = [&](u32 flags, u32 stored) {
      draw.EnableDepth(flags);
      draw.edram[kDepth] = stored;
      draw.edram[kColor] = 0;
      draw.Draw();
      return std::pair{draw.color_written(), draw.edram[kDepth]};
    };
    CAPTURE(shader);
    constexpr u32 kLess = SystemFlagRovDepthPassIfLess, kWrite = SystemFlagRovDepthWrite;
    // Depth 0.5 is 0x800000, which is less than the stored 0x900000. The low byte is the stencil,
    // which a depth write must preserve.
    CHECK(test(kLess | kWrite, 0x90000012) == std::pair{true, 0x80000012u});
    CHECK(test(kLess | kWrite | SystemFlagRovDepthStencilEarlyWrite, 0x90000012) ==
          std::pair{true, 0x80000012u});
    CHECK(test(kLess, 0x90000012) == std::pair{true, 0x90000012u});
    CHECK(test(kLess | kWrite, 0x80000012) == std::pair{false, 0x80000012u});
    CHECK(test(SystemFlagRovDepthPassIfEqual, 0x80000012) == std::pair{true, 0x80000012u});
    CHECK(test(SystemFlagRovDepthPassIfGreater | kWrite | SystemFlagDepthFloat24, 0x12) ==
          std::pair{true, 0xE0000012u});
  }
}

TEST_CASE("Polygon offset follows the slope and the face") {
  RovDraw draw("exece");
  draw.EnableDepth(kDepthAlways | SystemFlagRovDepthWrite | SystemFlagDepthFloat24);
  draw.vertex_depths = {0.25f, 0.75f, 0.25f};  // 0.125 per pixel; 0.3125 at the first
  draw.system.edram_poly_offset_front = {1, 0.0625f};
  draw.system.edram_poly_offset_back = {0, -0.0625f};
  // Front: 0.3125 + 1 * 0.125 + 0.0625 = 0.5. Back: the slope has factor 0, so 0.3125 - 0.0625 =
  // 0.25.
  draw.Draw();
  CHECK(draw.edram[kDepth] == 0xE0000000);  // 0.5
  draw.is_back_face = true;
  draw.Draw();
  CHECK(draw.edram[kDepth] == 0xD0000000);  // 0.25
}

TEST_CASE("The stencil test picks its operation by the outcome and the face") {
  using enum xenos::StencilOp;
  RovDraw draw;
  constexpr u32 kStencil = SystemFlagRovStencilTest | SystemFlagRovDepthWrite;
  const auto run = [&](u32 flags, u32 stencil) {
    draw.EnableDepth(kStencil | flags);
    // The odd stored depth tells a kept value from the 0x800000 that a passing draw writes.
    draw.edram[kDepth] = 0x11111100 | stencil;
    draw.Draw();
    return draw.edram[kDepth];
  };

  const std::tuple<xenos::StencilOp, u32, u32> operations[] = {{kKeep, 5, 5},
                                                               {kZero, 5, 0},
                                                               {kReplace, 5, 0x42},
                                                               {kIncrementClamp, 5, 6},
                                                               {kIncrementClamp, 255, 255},
                                                               {kDecrementClamp, 0, 0},
                                                               {kInvert, 5, 0xFA},
                                                               {kIncrementWrap, 255, 0},
                                                               {kDecrementWrap, 0, 255}};
  for (const auto [operation, before, after] : operations) {
    CAPTURE(operation);
    draw.system.edram_stencil[0] = {0x42, 0xFF, 0xFF, 7 | u32(operation) << 6};
    CHECK(run(kDepthAlways, before) == (0x80000000 | after));
  }

  // "Less" on the low nibble. Fail: zero, pass: replace, depth fail: invert; only in the high one.
  draw.system.edram_stencil[1] = {0x42, 0x0F, 0xF0,
                                  1 | u32(kZero) << 3 | u32(kReplace) << 6 | u32(kInvert) << 9};
  draw.is_back_face = true;
  // Low nibbles 2 < 3 pass, so the high nibble of 0x42 replaces that of 0x13.
  CHECK(run(kDepthAlways, 0x13) == 0x80000043);
  // 2 < 2 fails: the high nibble is zeroed and the stored depth stays.
  CHECK(run(kDepthAlways, 0x92) == 0x11111102);
  // The stencil passes but no depth function bit is set, so the high nibble comes from 0x13
  // inverted, 0xEC.
  CHECK(run(0, 0x13) == 0x111111E3);
}

TEST_CASE("A pixel that is dropped after the early test writes nothing") {
  RovDraw draw(R"(
    exece
      kill_gt r1._, r0.x, c1.x
      setp_gt r1._, c1.y
      (p0) max oC0, c0, c0)");
  // Pixel 0 has x 0.25 and survives, pixel 1 has 0.75 and is killed. A c1.y of 1 sets the
  // predicate, so the color is written.
  draw.constants[1] = {0.5f, 1};
  draw.EnableDepth(kDepthAlways | SystemFlagRovDepthWrite | SystemFlagRovDepthStencilEarlyWrite);
  const auto run = [&] {
    std::ranges::fill(draw.edram, 0);
    draw.Draw();
    return std::array{draw.edram[kDepth] != 0, draw.color_written(), draw.edram[kDepth + 1] != 0,
                      draw.color_written(1)};
  };
  CHECK(run() == std::array{true, true, false, false});

  // Function 0 never passes, so pixel 0 must lose its depth as well, despite the early write flag.
  draw.system.flags &= ~(7u << kSystemFlagAlphaFunctionShift);
  CHECK(run() == std::array{false, false, false, false});

  // Without a color there is no alpha test.
  draw.constants[1][1] = 0;
  CHECK(run() == std::array{true, false, false, false});
}

}  // namespace
}  // namespace qel::graphics
