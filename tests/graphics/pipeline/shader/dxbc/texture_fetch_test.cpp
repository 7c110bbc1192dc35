/*
 * Runs the guest's texture fetch instructions in a pixel shader and checks what the first pixel
 * receives. The fixture places the instruction text between a copy of c0 to r1 and an export of
 * r2; a test then describes the texture and its fetch constant, and each draw takes new
 * coordinates through c0. Where the texels hold their own positions, the returned color names the
 * texel, layer or blend that was picked. Settings persist between the draws of one fixture, and
 * several tests build on that.
 */
#include <catch2/catch_approx.hpp>

#include "graphics/pipeline/shader/dxbc/draw_fixture.h"

namespace qel::graphics {
namespace {

using Catch::Approx;
using test::DrawFixture;
using test::Float4;

// Filter weights come out higher than the exact fraction by this amount, so the expectations add
// it.
constexpr float kRoundingOffset = 3.0f / 2048;

// Runs instructions that read the coordinates in r1 and write r2.
class Fetch : public DrawFixture {
 public:
  explicit Fetch(const std::string& instruction, const Options& options = {})
      : DrawFixture("exec\n max r1, c0, c0\n" + instruction + "\n exece\n max oC0, r2, r2",
                    options) {}

  // Each texel holds its own position.
  void SetTexture(u32 width, u32 height, u32 depth, bool is_3d = false) {
    // Replaces the whole texture, so a mip count must be set after this call.
    texture = {width, height, depth, {}};
    for (u32 i = 0; i < width * height * depth; ++i) {
      texture.texels.push_back(
          {float(i % width), float(i / width % height), float(i / width / height), 1});
    }
    if (is_3d) {
      fetch_constant.dimension = xenos::DataDimension::k3D;
      fetch_constant.size_3d = {width - 1, height - 1, depth - 1};
    } else {
      fetch_constant.dimension = xenos::DataDimension::k2DOrStacked;
      fetch_constant.size_2d = {width - 1, height - 1, depth - 1};
    }
  }

  Float4 At(float x, float y, float z = 0) {
    constants[0] = {x, y, z, 0};
    Draw();
    return colors[0];
  }
};

TEST_CASE("Coordinates and offsets select the texel") {
  // 0.25 * 8 + 1 = 3 and 0.75 * 4 - 1 = 2; the destination swizzle yx1z then puts y first.
  Fetch normalized("tfetch2D r2.yx1z, r1.xy, tf0, OffsetX=1, OffsetY=-1");
  normalized.SetTexture(8, 4, 1);
  // Exactly on the border of a texel.
  CHECK(normalized.At(0.25f, 0.75f) == Float4{2, 3, 1, 0});

  Fetch unnormalized("tfetch2D r2, r1.xy, tf0, UnnormalizedTextureCoords=true, OffsetX=0.5");
  unnormalized.SetTexture(8, 4, 1);
  CHECK(unnormalized.At(4.5f, 2) == Float4{5, 2, 0, 1});

  Fetch line("tfetch1D r2, r1.y, tf0, OffsetX=-2");
  line.SetTexture(8, 1, 1);
  CHECK(line.At(0, 0.75f)[0] == 4);
}

TEST_CASE("An offset into a resolution-scaled texture is in host texels") {
  Fetch fetch("tfetch2D r2, r1.xy, tf0, OffsetX=2", {.scale = 2});
  fetch.SetTexture(8, 2, 1);
  // The guest sees a 4 x 1 texture, the host 8 x 2. Unscaled, an offset of 2 is half the guest
  // width, host texel 4; scaled, it is host texel 2.
  fetch.fetch_constant.size_2d = {3, 0, 0};
  CHECK(fetch.At(0, 0)[0] == 4);
  fetch.system.textures_resolution_scaled = 1;
  CHECK(fetch.At(0, 0)[0] == 2);
}

TEST_CASE("Each component follows its own sign mode, then the exponent bias") {
  Fetch fetch("tfetch2D r2, r1.xy, tf23");
  fetch.fetch_constant_index = 23;
  fetch.texture.texels = {{0.25f, 0.25f, 0.25f, 192.0f / 255}};
  // Fetch constant 23 has byte 23 % 4 = 3 of word 23 / 4 = 5, with two bits for each component, x
  // lowest. Mode 2 maps 0.25 to 2 * 0.25 - 1, and the exponent bias of -1 halves that to -0.25.
  fetch.system.texture_swizzled_signs[5] = 0b11'10'00'01u << 24;
  fetch.fetch_constant.exp_adjust = -1;
  const Float4 color = fetch.At(0, 0);
  CHECK(color == Float4{-0.125f, 0.125f, -0.25f, color[3]});
  CHECK(color[3] == Approx(516.0f / 1023 / 2));

  fetch.system.texture_swizzled_signs[5] = 0b01'01'01'01u << 24;
  CHECK(fetch.At(0, 0)[1] == -0.125f);
}

TEST_CASE("The fetch constant decides between a 3D texture and a stack of layers") {
  Fetch fetch("tfetch3D r2, r1.xyz, tf0");
  fetch.SetTexture(2, 2, 8, true);
  CHECK(fetch.At(0.5f, 0, 0.5f) == Float4{1, 0, 4, 1});
  fetch.SetTexture(2, 2, 8);
  CHECK(fetch.At(0, 0.5f, 0.5f) == Float4{0, 1, 4, 1});

  // Layer coordinate 2.25 is three quarters of the way from the middle of layer 1 to that of 2.
  fetch.fetch_constant.vol_mag_filter = 1;
  CHECK(fetch.At(0, 0, 2.25f / 8)[2] == Approx(1.75f + kRoundingOffset));
}

TEST_CASE("The layers of a stack are blended by the filter that the z gradient selects") {
  Fetch fetch(R"(max r3, c1, c1
                 setGradientH r3.xxx
                 setGradientV r3.xxy
                 tfetch3D r2, r1.xyz, tf0, UseRegisterGradients=true, VolMagFilter=point)");
  fetch.SetTexture(2, 2, 8);
  const auto layer = [&](float layers_per_pixel, bool is_min_linear) {
    // The gradient is in normalized coordinates, hence the division by the 8 layers. At 2 layers
    // per pixel the minification filter applies, at 0.5 the instruction's point filter for
    // magnification.
    fetch.constants[1] = {0, layers_per_pixel / 8};
    fetch.fetch_constant.vol_min_filter = is_min_linear;
    return fetch.At(0, 0, 2.25f / 8)[2];
  };
  CHECK(layer(0.5f, true) == 2);
  CHECK(layer(2, true) == Approx(1.75f + kRoundingOffset));
  CHECK(layer(2, false) == 2);
}

TEST_CASE("The mip level is the sum of the computed or given LOD and both biases") {
  // r0 crosses the 2 x 2 pixels once, so its computed LOD is 5. The fetch constant's bias is -1.
  const struct {
    const char* instructions;
    float mip;
  } cases[] = {
      {"tfetch2D r2, r0.xy, tf0, LODBias=-1", 3},
      {"setTexLOD r1.x\n tfetch2D r2, r0.xy, tf0, UseRegisterLOD=true, LODBias=-3", 5},
      {"setTexLOD r1.x\n tfetch2D r2, r0.xy, tf0, UseRegisterLOD=true, UseComputedLOD=false", 3},
      {"tfetch2D r2, r0.xy, tf0, UseComputedLOD=false, LODBias=3", 2},
      {"tfetch2D r2, r1.zz, tf0, MipFilter=basemap, LODBias=3", 0},
      {"tfetch3D r2, r0.xyz, tf0", 4},
      {"setGradientH r1.yzz\n tfetch2D r2, r0.xy, tf0, UseRegisterGradients=true", 2},
      {"setGradientV r1.xzz\n"
       "tfetch1D r2, r0.x, tf0, UseRegisterGradients=true, UnnormalizedTextureCoords=true",
       1},
  };
  for (const auto& [instructions, mip] : cases) {
    CAPTURE(instructions);
    Fetch fetch(instructions);
    fetch.SetTexture(64, std::string_view(instructions).contains("1D") ? 1 : 64, 1);
    fetch.texture.mip_count = 7;
    // The bias counts 32 steps to a level. The first case is 5 - 1 - 1 = 3; r1.x is 4, so the
    // second is 5 + 4 - 3 - 1 = 5. A gradient of 8 / 64 spans 8 texels, LOD 3 before the bias.
    fetch.fetch_constant.lod_bias = -32;
    CHECK(fetch.At(4, 8.0f / 64)[2] == mip);
  }
}

TEST_CASE("The z gradient of a 3D texture can be given in texels") {
  Fetch fetch(R"(setGradientH r1.yyx
                 tfetch3D r2, r1.yyy, tf0, UseRegisterGradients=true, UnnormalizedTextureCoords=true)");
  fetch.SetTexture(16, 16, 8, true);
  fetch.texture.mip_count = 4;
  // The gradient is 4 texels along z for each pixel, which is LOD 2; read as normalized it would
  // be 32 texels.
  CHECK(fetch.At(4, 0)[2] == 2);
}

TEST_CASE("Sampling a cube at the result of the cube instruction finds the direction's texel") {
  Fetch fetch(R"(cube r1, r1.zzxy, r1.yxzz
                 rcp r1.__z_, r_abs[1].z
                 mad r1.xy__, r1.yx, r1.z, c1
                 tfetchCube r2, r1.xyw, tf0)");
  fetch.SetTexture(2, 2, 6);
  // Dividing by the absolute third result leaves values within 0.5 of zero, and 1.5 moves them to
  // between 1 and 2. For (3, 1, 2) they are 1.5 - 2 / 6 and 1.5 - 1 / 6, both in the lower half:
  // texel (0, 0) of face 0.
  fetch.constants[1].fill(1.5f);
  // The direction, then the texel by Direct3D's layout of faces.
  CHECK(fetch.At(3, 1, 2) == Float4{0, 0, 0, 1});
  CHECK(fetch.At(-3, 1, 2) == Float4{1, 0, 1, 1});
  CHECK(fetch.At(1, 3, 2) == Float4{1, 1, 2, 1});
  CHECK(fetch.At(1, -3, 2) == Float4{1, 0, 3, 1});
  CHECK(fetch.At(1, -2, 3) == Float4{1, 1, 4, 1});
  CHECK(fetch.At(1, -2, -3) == Float4{0, 1, 5, 1});
}

TEST_CASE("Weights, gradients and the computed LOD") {
  Fetch weights("getWeights2D r2, r1.xy, tf0, OffsetY=0.5");
  weights.SetTexture(8, 4, 1);
  // Weights count from texel centers: 2.75 - 0.5 and 1.25 + 0.5 - 0.5 both have the fraction 0.25.
  CHECK(weights.At(2.75f / 8, 1.25f / 4) ==
        Float4{0.25f + kRoundingOffset, 0.25f + kRoundingOffset, 0, 0});

  // The interpolator in r0 crosses the 2 x 4 pixels once.
  Fetch gradients("getGradients r2, r0.xy, tf0", {.height = 4});
  CHECK(gradients.At(0, 0) == Float4{0.5f, 0, 0, 0.25f});

  Fetch lod("getCompTexLOD2D r2, r0.xy, tf0");
  lod.SetTexture(8, 8, 1);
  CHECK(lod.At(0, 0)[0] == Approx(2).margin(0.1));
}

}  // namespace
}  // namespace qel::graphics
