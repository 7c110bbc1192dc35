// What precedes the guest code of a pixel shader.

#include <bit>

#include "graphics/pipeline/shader/dxbc/emitters.h"
#include "graphics/pipeline/shader/dxbc/rov.h"

namespace qel::graphics::dxbc {
namespace {

void StartRov(TranslationContext& c) {
  EmitRovEdramAddresses(c);
  if (IsRovDepthStencilEarly(c)) {
    EmitRovDepthStencilTest(c);
  } else if (!c.shader.writes_depth()) {
    // Derivatives need the whole quad, which the guest code may break up.
    const Src z = c.Position(0b0100).Select(2);
    c.a.OpDerivRTXCoarse(c.depth_temp.x(), z);
    c.a.OpDerivRTYCoarse(c.depth_temp.y(), z);
  }
}

// xy is the pixel's position and zw the point sprite coordinates. The sign of x marks a back face,
// that of y a point and that of z a line.
void GenerateParameter(TranslationContext& c, u32 guest_register) {
  Assembler& a = c.a;
  const ScratchTemp parameter(c);

  a.OpRoundNI(parameter.xy(), c.Position(0b0011));
  if (const u32 scaled_axes = c.options.scaled_axes()) {
    a.OpMul(parameter.Mask(scaled_axes), parameter,
            Src::LF(1.0f / c.options.draw_resolution_scale_x,
                    1.0f / c.options.draw_resolution_scale_y, 1.0f, 1.0f));
  }
  a.OpMov(parameter.xy(), parameter.Abs());

  if (c.pixel_modification().param_gen_point) {
    a.OpMov(parameter.y(), -parameter.y());
    a.OpMov(parameter.zw(), Src::V(c.layout.in_point_coordinates, Swizzle("xxxy")), true);
  } else {
    c.IfSystemFlag(SystemFlagPrimitivePolygonal);
    a.OpMovC(parameter.x(), c.IsFrontFace(), parameter.x(), -parameter.x());
    a.OpEndIf();
    a.OpUBFE(parameter.z(), Src::LU(1), Src::LU(std::countr_zero<u32>(SystemFlagPrimitiveLine)),
             c.resources.SystemScalar(&SystemConstants::flags));
    a.OpIShL(parameter.z(), parameter.z(), Src::LU(31));
    a.OpMov(parameter.w(), kZero);
  }
  a.OpMov(c.GuestRegister(guest_register), parameter);
}

// Several host invocations can belong to one guest pixel, which must export only once.
void ElectMemoryExporter(TranslationContext& c) {
  Assembler& a = c.a;
  const TempComponent exports = c.memexport_state_temp.x();
  const ScratchTemp t(c);

  if (const u32 scaled_axes = c.options.scaled_axes()) {
    // The middle host pixel is the one most likely to be covered.
    const u32 scale_x = c.options.draw_resolution_scale_x;
    const u32 scale_y = c.options.draw_resolution_scale_y;
    const Temp axes = t.Mask(scaled_axes);
    a.OpFToU(axes, c.Position(scaled_axes));
    a.OpUDiv(Dest::Null(), axes, axes, Src::LU(scale_x, scale_y, 1, 1));
    a.OpIEq(axes, axes, Src::LU(scale_x / 2, scale_y / 2, 0, 0));
    ForEachBit(scaled_axes, [&](u32 axis) { a.OpAnd(exports, exports, t[axis]); });
  }
  if (c.is_sample_rate()) {
    a.OpFirstBitLo(t.x(), Src::VCoverage());
    a.OpIEq(t.x(), t.x(), Src::V(c.layout.in_face_and_sample, Src::kYYYY));
    a.OpAnd(exports, exports, t.x());
  }
}

}  // namespace

void EmitPixelShaderPrologue(TranslationContext& c) {
  if (c.uses_rov()) StartRov(c);

  const PixelShaderModification modification = c.pixel_modification();
  for (u32 i = 0; i < c.register_count; ++i) {
    if (modification.param_gen_enable && modification.param_gen_interpolator == i) {
      GenerateParameter(c, i);
    } else {
      const std::optional<u32> input = c.FindInterpolatorRegister(i);
      c.a.OpMov(c.GuestRegister(i), input ? Src::V(*input) : kZero);
    }
  }

  if (c.exports_memory()) ElectMemoryExporter(c);
}

}  // namespace qel::graphics::dxbc
