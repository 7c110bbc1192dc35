/*
 * Builds pipeline descriptions and shader modifications from registers and draw state, and
 * compares their packed bits with values put together by hand. Draw owns the inputs of a
 * description, and a test changes them before it calls Describe, which returns the second half of
 * the words. The modification tests set registers between calls of a compute lambda instead, so
 * later checks build on the earlier settings.
 */
#include "graphics/d3d12/pipeline/description.h"

#include <bit>
#include <catch2/catch_test_macros.hpp>
#include <set>

#include "graphics/d3d12/pipeline/modifications.h"
#include "graphics/primitive_processor.h"
#include "ucode/assembled.h"

// Descriptions and modifications are a file format, so these compare raw words.
namespace qel::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;
using Words = std::array<u32, 8>;  // from the depth bias on

struct Draw {
  Draw() {
    regs[reg::kRB_SURFACE_INFO] = 1 << 16;  // two samples
    primitives.host_primitive_type = PrimitiveType::kTriangleList;
  }
  // The cast compiles only while a description is exactly 16 words long.
  Words Describe(bool interlock = false) const {
    const auto words =
        std::bit_cast<std::array<u32, 16>>(BuildPipelineDescription(regs, state, interlock));
    Words tail;
    std::copy(words.begin() + 8, words.end(), tail.begin());
    return tail;
  }

  RegisterFile regs;
  Shader shader{xenos::ShaderType::kVertex, 1, nullptr, 0, false};
  PrimitiveProcessingResult primitives;
  // This points to the shader's translation and to the primitives, so it is declared after them,
  // and a copied Draw would still refer to the original's.
  PipelineDrawState state{shader.GetOrCreateTranslation(0), nullptr, &primitives, true, true};
};

constexpr u32 kTriangles = 2 << 2, kCounterClockwise = 1 << 9, kDepthClip = 1 << 10,
              kAlways = 7 << 14;

TEST_CASE("A description packs depth, two-sided stencil and blending") {
  Draw draw;
  // Bit 0 is depth and the bits above are color targets. Targets 0 and 2 are bound, and the gap at
  // target 1 gives a zero word.
  draw.state.bound_render_targets = 0b01011;
  draw.state.render_target_formats = {1, 3, 0, 15, 0};
  // Four bits per target: target 0 writes with mask 5, target 2 writes nothing.
  draw.state.normalized_color_mask = 0x0005;
  // Depth: less, written. Front: equal, with operations 1, 2, 3. Back: greater, with 5, 6, 7.
  draw.state.normalized_depth_control = {0b111'110'101'100'011'010'001'010'1'001'0'111};
  draw.regs[reg::kPA_SU_SC_MODE_CNTL] = 1 | 1 << 12;  // front faces culled, back faces offset
  // With front faces culled, the stencil masks come from this back face register: 0x5A for reading
  // and 0xC3 for writing.
  draw.regs[reg::kRB_STENCILREFMASK_BF] = 0xC35A00;
  draw.regs[reg::kPA_SU_POLY_OFFSET_BACK_SCALE] = std::bit_cast<u32>(4.0f);
  draw.regs[reg::kPA_SU_POLY_OFFSET_BACK_OFFSET] = std::bit_cast<u32>(-0.5f);
  draw.regs[reg::kRB_DEPTH_INFO] = 1 << 16;
  // Color: source color minus constant alpha. Alpha: the maximum of destination color and code 2.
  draw.state.blend_controls[0] =
      draw.state.blend_controls[2] = {4 | 1 << 5 | 14 << 8 | 8 << 16 | 3 << 21 | 2 << 24};

  // The depth bias is -0.5 * 2^24 = -8388608, and the slope scale is 4 / 16 = 0.25. The stencil
  // operations 1, 2, 3 are stored in the order 1, 3, 2, and likewise 5, 6, 7 as 5, 7, 6.
  CHECK(draw.Describe() ==
        Words{static_cast<u32>(-8388608), std::bit_cast<u32>(0.25f),
              kTriangles | 1 << 7 | kCounterClockwise | kDepthClip | 1 << 11 | 1 << 13 | 1 << 14 |
                  1 << 17 | 1 << 18 | 0x5A << 19,
              0xC3 | 1 << 8 | 3 << 11 | 2 << 14 | 2 << 17 | 5 << 20 | 7 << 23 | 6 << 26 | 4u << 29,
              1 | 3 << 1 | 2 << 5 | 13 << 9 | 1 << 13 | 8 << 16 | 0 << 20 | 3 << 24 | 5 << 27, 0,
              1 | 15 << 1 | 1 << 5 | 1 << 16,  // bound but not written
              0});
  // With interlock the shader does all that, and two samples are rasterized as four.
  CHECK(draw.Describe(true) ==
        Words{0, 0, kTriangles | 1 << 7 | kCounterClockwise | kDepthClip | 2 << 11});
}

TEST_CASE("State without an effect stays out of a description") {
  Draw draw;
  draw.state.bound_render_targets = 1;
  draw.state.render_target_formats[0] = 1;
  // Depth is bound, but nothing tests or writes it, so its format (bit 13 in the test above) stays
  // out and the comparison is "always".
  CHECK(draw.Describe() ==
        Words{0, 0, kTriangles | kCounterClockwise | kDepthClip | 1 << 11 | kAlways});

  draw.state.rasterizes = false;
  draw.primitives.host_primitive_type = PrimitiveType::kQuadList;
  draw.primitives.host_primitive_reset_enabled = true;
  // Without rasterization, the winding, depth clip, sample count and depth comparison are gone as
  // well.
  CHECK(draw.Describe() == Words{0, 0, 1 | 1 << 2 | 3 << 4 | 3 << 7});
}

TEST_CASE("A depth offset that a game varies a little needs few pipelines") {
  Draw draw;
  draw.state.bound_render_targets = 1;
  draw.state.render_target_formats = {1};            // float depth
  draw.state.normalized_depth_control = {0b1'0110};  // written if less
  draw.regs[reg::kPA_SU_SC_MODE_CNTL] = 1 << 11;     // front faces offset
  const auto describe = [&](float offset) {
    draw.regs[reg::kPA_SU_POLY_OFFSET_FRONT_OFFSET] = std::bit_cast<u32>(offset);
    return draw.Describe();
  };
  std::set<Words> descriptions;
  for (u32 i = 0; i < 1000; ++i) descriptions.insert(describe(0.0001f + i * 1e-8f));
  // The offsets span 1e-5, about 168 steps of 2^-24. Fewer than 100 descriptions means coarser
  // rounding than that, while more than 10 means that real differences survive.
  CHECK((descriptions.size() > 10 && descriptions.size() < 100));
  // Negative zero and the denormal below have other bits than 0 but must not lead to pipelines of
  // their own.
  CHECK(describe(-0.0f) == describe(0));
  CHECK(describe(1e-40f) == describe(0));
}

TEST_CASE("A vertex modification records clip planes, point size and vertex kill") {
  const auto shader = test::Analyzed("alloc position\nexece\nmax oPts.x_z_, r[2+aL], r9");
  RegisterFile regs;
  const auto compute = [&] {
    return ComputeVertexShaderModification(regs, *shader,
                                           HostVertexShaderType::kQuadDomainPatchIndexed, 0x8001)
        .value();
  };
  // The part that stays the same in both checks, with the 0x8001 argument in the low 16 bits.
  constexpr u64 kFixed = 0x8001 | u64{6} << 32;
  regs[reg::kPA_CL_CLIP_CNTL] = 0x3F | 2 << 14 | 1 << 17;
  CHECK(compute() == (kFixed | 6 << 16 | 1 << 19 | 1 << 20 | 10 << 22 | 2u << 30));

  // Bit 16 turns clipping off, so the count of 6 planes disappears although 0x3F is still set.
  regs[reg::kPA_CL_CLIP_CNTL] = 0x3F | 1 << 16 | 1 << 17 | 1 << 21;
  // The shader indexes registers dynamically, so their number is recorded. Its r9 required 10
  // above, and 19 here raises that to 20.
  regs[reg::kSQ_PROGRAM_CNTL] = 19;
  regs[reg::kVGT_DRAW_INITIATOR] = 1;
  CHECK(compute() == (kFixed | 1 << 21 | 20 << 22));
}

TEST_CASE("A pixel modification records centroids, the generated parameter and the depth mode") {
  const auto shader =
      test::Analyzed("alloc colors\nexece\nmax oC0, r0, r0", xenos::ShaderType::kPixel);
  RegisterFile regs;
  RenderTargetOptions options;
  const auto compute = [&](u32 param_gen) {
    return ComputePixelShaderModification(regs, *shader, 0x0F, param_gen, {2}, options).value();
  };
  constexpr u32 kNone = Shader::kNoParamGenInterpolator;
  CHECK(compute(kNone) == (0x0F | u64{1} << 46));

  regs[reg::kRB_SURFACE_INFO] = 2 << 16;
  regs[reg::kSQ_CONTEXT_MISC] = 2 << 2;
  regs[reg::kSQ_INTERPOLATOR_CNTL] = 0x05 << 16;
  regs[reg::kVGT_DRAW_INITIATOR] = 1;
  regs[reg::kRB_COLORCONTROL] = 1 << 4;  // alpha to mask rules out early depth
  // Interpolators whose bit is clear in 0x05 use centroids, which within the mask 0x0F leaves
  // 0x0A. The depth mode at bit 46 is now 0.
  CHECK(compute(9) == (0x0F | 0x0A << 16 | u64{1 | 9 << 1 | 1 << 5} << 32));

  regs[reg::kRB_DEPTH_INFO] = 1 << 16;
  options.use_depth_float24_convert_in_ps = options.use_depth_float24_round = true;
  // Converting float depth in the shader with rounding selects mode 3, even though alpha to mask
  // is still on.
  CHECK(compute(kNone) >> 46 == 3);
  options.path = RenderTargetPath::kRov;
  // On the rov path the depth mode stays 0, despite the same conversion options.
  CHECK(compute(kNone) >> 46 == 0);
}

}  // namespace
}  // namespace qel::graphics::d3d12
