// From the guest's texture coordinates and texel offsets to the host's.

#include "graphics/pipeline/shader/dxbc/flags.h"
#include "graphics/pipeline/shader/dxbc/guest_operands.h"
#include "graphics/pipeline/shader/dxbc/texture_fetch.h"

namespace qel::graphics::dxbc {
namespace {

using ucode::FetchDimension;

// Added to every offset. Coordinates are often exactly on the border between two texels, where the
// host's rounding would otherwise pick either one.
constexpr float kRoundingOffset = 3.0f / 2048;

constexpr u32 kSizeDword = 2;
constexpr FetchField kDataDimension = {5, 9, 2};

// The axes that are measured in texels. The third coordinate of a cube is its face.
u32 GetAxes(FetchDimension dimension) {
  switch (dimension) {
    case FetchDimension::k1D:
      return 0b001;
    case FetchDimension::k3D:
      return 0b111;
    default:
      return 0b011;
  }
}

std::array<float, 4> GetOffsets(const TextureFetch& f, float bias) {
  return {f.attributes.offset_x + kRoundingOffset + bias,
          f.attributes.offset_y + kRoundingOffset + bias,
          f.attributes.offset_z + kRoundingOffset + bias, 0};
}

Src Floats(const std::array<float, 4>& values) {
  return PerComponent([&](u32 i) { return values[i]; });
}

std::array<float, 4> GetScales(const TranslatorOptions& options) {
  return {static_cast<float>(options.draw_resolution_scale_x),
          static_cast<float>(options.draw_resolution_scale_y), 1, 1};
}

// The axes on which an offset is in host texels when the texture was rendered at a higher scale.
u32 GetScaledAxes(const TranslatorOptions& options) {
  return FLAGS_draw_resolution_scaled_texture_offsets_storage_() ? options.scaled_axes() : 0;
}

void LoadIsScaled(const TextureFetch& f, TempComponent target) {
  f.c.a.OpAnd(target, f.c.resources.SystemScalar(&SystemConstants::textures_resolution_scaled),
              Src::LU(1u << f.fetch_constant));
}

void LoadSize(const TextureFetch& f) {
  Assembler& a = f.c.a;
  const Temp size = f.size.Mask(GetAxes(f.dimension));
  const Src packed = f.c.resources.TextureFetchDword(f.fetch_constant, kSizeDword);
  const auto extract = [&](u32 x_bits, u32 y_bits, u32 z_bits) {
    a.OpUBFE(size, Src::LU(x_bits, y_bits, z_bits, 0), Src::LU(0, x_bits, x_bits + y_bits, 0),
             packed);
  };
  if (f.dimension == FetchDimension::k1D) {
    extract(24, 0, 0);
  } else if (!f.is_3d_or_stacked()) {
    extract(13, 13, 6);
  } else {
    f.LoadUnsigned(f.is_3d(), kDataDimension);
    a.OpIEq(f.is_3d(), f.is_3d(), Literal(xenos::DataDimension::k3D));
    a.OpIf(true, f.is_3d());
    extract(11, 11, 10);
    a.OpElse();
    extract(13, 13, 6);
    a.OpEndIf();
  }
  a.OpIAdd(size, size, Src::LU(1));
  a.OpUToF(size, size);
}

// Returns the offsets in guest texels. They may be in `scratch`.
Src LoadOffsets(const TextureFetch& f, Temp scratch) {
  const std::array<float, 4> offsets = GetOffsets(f, 0);
  const u32 axes = GetAxes(f.dimension);
  if (!(GetScaledAxes(f.c.options) & axes)) return Floats(offsets);

  const std::array<float, 4> scales = GetScales(f.c.options);
  LoadIsScaled(f, scratch.w());
  f.c.a.OpMovC(scratch.Mask(axes), scratch.w(),
               PerComponent([&](u32 i) { return offsets[i] / scales[i]; }), Floats(offsets));
  return scratch;
}

// Normalizes the coordinates, except that the z of a stack becomes the layer number.
void ApplyOffsetsAndNormalize(const TextureFetch& f, const Src& source, bool has_offsets) {
  Assembler& a = f.c.a;
  const Temp coordinates = f.coordinates.Mask(GetAxes(f.dimension));
  const ScratchTemp t(f.c);
  const Src offsets = has_offsets ? LoadOffsets(f, t) : kZero;
  const TempComponent layer = t.w();

  if (f.attributes.unnormalized_coordinates) {
    a.OpAdd(coordinates, source, offsets);
    if (f.is_3d_or_stacked()) a.OpMov(layer, coordinates.z());
    a.OpDiv(coordinates, coordinates, f.size);
  } else {
    a.OpDiv(coordinates, offsets, f.size);
    a.OpAdd(coordinates, source, coordinates);
    if (f.is_3d_or_stacked()) a.OpMAD(layer, source.Select(2), f.size.z(), offsets.Select(2));
  }
  if (f.is_3d_or_stacked()) a.OpMovC(coordinates.z(), f.is_3d(), coordinates.z(), layer);
}

// The guest passes a face and coordinates on it in [1, 2]; a cube view takes a direction.
void ConvertCubeToDirection(const TextureFetch& f, const Src& face, float face_offset) {
  Assembler& a = f.c.a;
  const Temp v = f.coordinates;
  const TempComponent major_axis = v.z();
  const TempComponent is_negative = v.w();

  a.OpMAD(v.xy(), v, Src::LF(2.0f), Src::LF(-3.0f));
  if (face_offset != 0) a.OpAdd(v.z(), face, Src::LF(face_offset));
  a.OpFToU(v.z(), face_offset != 0 ? v.z().src() : face);
  a.OpUMin(v.z(), v.z(), Src::LU(5));
  a.OpUBFE(v.zw(), Src::LU(0, 0, 2, 1), Src::LU(0, 0, 1, 0), v.z());

  a.OpSwitch(major_axis);
  a.OpCase(Src::LU(0));
  a.OpMov(v.y(), -v.y());
  a.OpMovC(v.z(), is_negative, v.x(), -v.x());
  a.OpMovC(v.x(), is_negative, -kOne, kOne);
  a.OpBreak();
  a.OpCase(Src::LU(1));
  a.OpMovC(v.z(), is_negative, -v.y(), v.y());
  a.OpMovC(v.y(), is_negative, -kOne, kOne);
  a.OpBreak();
  a.OpDefault();
  a.OpMovC(v.x(), is_negative, -v.x(), v.x());
  a.OpMov(v.y(), -v.y());
  a.OpMovC(v.z(), is_negative, -kOne, kOne);
  a.OpBreak();
  a.OpEndSwitch();
}

}  // namespace

// The position between the texels that a linear filter would blend.
void EmitTextureWeights(const TextureFetch& f) {
  Assembler& a = f.c.a;
  const bool is_normalized = !f.attributes.unnormalized_coordinates;
  const GuestOperand source(f.c, f.instruction.operands[0], f.result.mask);

  // `size` becomes the factor from the coordinates to host texels.
  if (is_normalized) {
    LoadSize(f);
  } else {
    a.OpMov(f.size.Mask(f.result.mask), kOne);
  }
  if (const u32 scaled_axes = GetScaledAxes(f.c.options) & f.result.mask) {
    LoadIsScaled(f, f.size.w());
    a.OpIf(true, f.size.w());
    a.OpMul(f.size.Mask(scaled_axes), f.size, Floats(GetScales(f.c.options)));
    a.OpEndIf();
  }
  a.OpMAD(f.result, source, f.size, Floats(GetOffsets(f, -0.5f)));
  a.OpFrc(f.result, f.result);
}

void EmitTextureCoordinates(const TextureFetch& f) {
  const bool is_cube = f.dimension == FetchDimension::kCube;
  const bool has_offsets = f.instruction.opcode == ucode::FetchOpcode::kTextureFetch;
  const u32 axes = GetAxes(f.dimension);
  const GuestOperand source(f.c, f.instruction.operands[0], is_cube ? 0b111 : axes);

  LoadSize(f);
  ApplyOffsetsAndNormalize(f, source, has_offsets);
  if (is_cube) {
    ConvertCubeToDirection(f, source.Select(2), has_offsets ? f.attributes.offset_z : 0);
  } else if (!f.is_3d_or_stacked()) {
    f.c.a.OpMov(f.coordinates.Mask(0b111 & ~axes), kZero);
  }
}

}  // namespace qel::graphics::dxbc
